type Markdown = typeof import('./markdown');

/** Draws the agent's texts. It is there once `markdownLoaded` has settled, and so for every history. */
export let markdown: Markdown;

/** Its libraries take longer to start than the rest of the page, which is shown before. */
export const markdownLoaded = new Promise((resolve) => requestIdleCallback(resolve, { timeout: 100 })).then(
  async () => {
    markdown = await import('./markdown');
  },
);
