type Markdown = typeof import('./markdown');

/** Renders the agent's texts. Available once `markdownLoaded` has settled, which every history waits for. */
export let markdown: Markdown;

/** The Markdown libraries start slowly, so they load after the rest of the page is shown. */
export const markdownLoaded = new Promise((resolve) => requestIdleCallback(resolve, { timeout: 100 })).then(
  async () => {
    markdown = await import('./markdown');
  },
);
