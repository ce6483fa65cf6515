import { raceAbort } from '../../race-abort';
import { createSerialChain } from '../../serial-chain';
import {
  browserOpenToolDefinition,
  previewClickToolDefinition,
  previewConsoleToolDefinition,
  previewOpenToolDefinition,
  previewScreenshotToolDefinition,
  previewTypeToolDefinition,
} from '../definitions/preview';
import {
  executeBrowserOpen,
  executePreviewClick,
  executePreviewConsole,
  executePreviewOpen,
  executePreviewScreenshot,
  executePreviewType,
  type PreviewAction,
  type PreviewActionOutcome,
  type PreviewCaptureResult,
  type PreviewConsoleSnapshot,
  type WebPageOpenResult,
} from '../preview-tools';
import { STOPPED } from '../results';
import type { ToolRegistration } from '../types';

export interface PreviewToolsOptions {
  workspaceRoot: string;
  openPreviewPath?: (path: string) => Promise<WebPageOpenResult>;
  openWebPage?: (url: string, signal: AbortSignal) => Promise<WebPageOpenResult>;
  interactWithPreview?: (action: PreviewAction, signal: AbortSignal) => Promise<PreviewActionOutcome>;
  capturePreview?: (signal: AbortSignal) => Promise<PreviewCaptureResult>;
  readPreviewConsole?: (signal: AbortSignal) => Promise<PreviewConsoleSnapshot>;
}

/** Tools that let the agent see and use the page in the preview. */
export function previewRegistrations(options: PreviewToolsOptions): ToolRegistration[] {
  const { workspaceRoot, openPreviewPath, openWebPage, interactWithPreview } = options;
  const { capturePreview, readPreviewConsole } = options;
  /**
   * Runs the calls one after another. The model may send a click and a screenshot together, and the screenshot must
   * show the result of the click.
   */
  const actions = createSerialChain();
  const registrations: ToolRegistration[] = [];
  if (openPreviewPath) {
    registrations.push({
      definition: previewOpenToolDefinition,
      execute: ({ input }) => executePreviewOpen(input, workspaceRoot, openPreviewPath),
    });
  }
  if (openWebPage) {
    registrations.push({
      definition: browserOpenToolDefinition,
      execute: ({ input }, signal) => executeBrowserOpen(input, openWebPage, signal),
    });
  }
  if (interactWithPreview) {
    registrations.push(
      {
        definition: previewClickToolDefinition,
        execute: ({ input }, signal) => executePreviewClick(input, interactWithPreview, signal),
      },
      {
        definition: previewTypeToolDefinition,
        execute: ({ input }, signal) => executePreviewType(input, interactWithPreview, signal),
      },
    );
  }
  if (capturePreview) {
    registrations.push({
      definition: previewScreenshotToolDefinition,
      execute: (_, signal) => executePreviewScreenshot(capturePreview, signal),
    });
  }
  if (readPreviewConsole) {
    registrations.push({
      definition: previewConsoleToolDefinition,
      execute: ({ input }, signal) => executePreviewConsole(input, readPreviewConsole, signal),
    });
  }
  return registrations.map(({ definition, execute }) => ({
    definition,
    execute: (request, signal) => {
      const acting = actions.run(async () => {
        signal.throwIfAborted();
        // Without this `raceAbort`, a page that never responds would block later calls even after the turn is
        // cancelled.
        return raceAbort(execute(request, signal), signal, STOPPED);
      });
      return raceAbort(acting, signal, STOPPED);
    },
  }));
}
