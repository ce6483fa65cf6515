/** Defined by the bundler. Tests run without it. */
declare const BUILD_ID: string;

/** The build time in ISO 8601 format. */
export const buildId = typeof BUILD_ID === 'undefined' ? 'from source' : BUILD_ID;
