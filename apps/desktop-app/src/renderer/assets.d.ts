/** An imported icon is its SVG markup. */
declare module '*.svg' {
  const markup: string;
  export default markup;
}

/** The page's own markup, for its tests. */
declare module '*.html?raw' {
  const markup: string;
  export default markup;
}

/** The page's own styles, for its tests. */
declare module '*.css';
