type Markdown = typeof import('./markdown');

/** Renders the agent's texts. Available once `markdownLoaded` has settled, which the first history waits for. */
export let markdown: Markdown;

/** The Markdown libraries start slowly, so this part of the page's script runs only after the page has started. */
export const markdownLoaded = new Promise((resolve) => requestIdleCallback(resolve, { timeout: 100 })).then(
  async () => {
    markdown = await import('./markdown');
  },
);
