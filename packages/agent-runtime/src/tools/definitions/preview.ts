import { flag, objectOf, text } from '@zolt/agent-protocol/tools/schema-parts';
import type { JsonSchema } from '@zolt/agent-protocol/tools/schema-validator';
import type { DesktopToolName, OwnTool } from '@zolt/agent-protocol/tools/tool-rules';

const lookTool = (name: DesktopToolName, description: string, inputSchema: JsonSchema): OwnTool => ({
  name,
  description,
  approvalPolicy: 'auto',
  sideEffect: 'none',
  inputSchema,
});

export const previewOpenToolDefinition = lookTool(
  'preview_open',
  "Opens a project file in the live preview (the right-pane embedded browser) by its workspace-relative path, e.g. \"card-news/index.html\". Use it right after building an HTML page that is not the project's root index.html (for example a skill's output in its own subfolder), so that the user sees it and you can then call preview_screenshot to verify it. The page is served over the app's local static server; while the project's own server runs on the project's port, index.html comes from there. Auto-approved.",
  objectOf({
    path: text(
      'Workspace-relative path of the HTML file to preview, e.g. "card-news/index.html" or "data-inquiry/poster.html".',
    ),
  }),
);

export const browserOpenToolDefinition = lookTool(
  'browser_open',
  "Opens a page on the web in the preview pane so that you can look at it: documentation, an API reference, how a real site does something. Then use preview_screenshot to see it and preview_console to read its errors. For the student's own build use preview_open instead; this one is for pages you did not write. http/https only. Auto-approved.",
  objectOf({
    url: text('Full http(s) URL, e.g. "https://developer.mozilla.org/en-US/docs/Web/CSS/CSS_grid_layout".'),
  }),
);

export const previewClickToolDefinition = lookTool(
  'preview_click',
  'Clicks a button, link or tab in the live preview of the project by CSS selector; then use preview_screenshot to see what happened and preview_console to catch errors. This is how you check that what you built works, not only that it renders. What you do there stays in the browser as if the student had done it, also from a test page of yours: leave their saved games and entries, and the place where the page keeps them, as they are, and tell them what you have added. Works on the project preview, not on a page opened with browser_open. Auto-approved.',
  objectOf({
    selector: text(
      'CSS selector of the element to click, e.g. "#submit", ".card button" or "[data-testid=save]".',
    ),
  }),
);

export const previewTypeToolDefinition = lookTool(
  'preview_type',
  'Types into a field of the project preview by CSS selector and fires the input and change events that a real keystroke would, so that an input controlled by a page framework updates its state too. Use it to fill a form before clicking submit with preview_click. Works on the project preview, not on a page opened with browser_open. Auto-approved.',
  objectOf({
    selector: text('CSS selector of the input or textarea, e.g. "#email".'),
    text: text('The text to put in the field, replacing what is there.'),
  }),
);

export const previewScreenshotToolDefinition = lookTool(
  'preview_screenshot',
  'Captures a PNG screenshot of the live preview and returns it as an image, so that you can see the rendered result. Use it after editing UI code, once the preview shows the app (a static page or a running dev server). Returns an error if nothing is rendered. Read-only, auto-approved.',
  objectOf({}),
);

export const previewConsoleToolDefinition = lookTool(
  'preview_console',
  "Reads the live preview's console (script console messages, uncaught errors, failed page or network loads, renderer crashes) captured since the current page loaded, to verify that the app runs without runtime errors. By default returns only errors and warnings; pass `all: true` for the full log. Read-only, auto-approved.",
  objectOf(
    {},
    { all: flag('When true, return every console message (log/info too), not just errors and warnings.') },
  ),
);
