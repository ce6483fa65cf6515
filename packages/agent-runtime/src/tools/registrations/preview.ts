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
  type PreviewCapture,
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
  capturePreview?: (signal: AbortSignal) => Promise<PreviewCapture | null>;
  readPreviewConsole?: (signal: AbortSignal) => Promise<PreviewConsoleSnapshot>;
}

/** The tools with which the agent looks at the page beside the chat and tries it out. */
export function previewRegistrations(options: PreviewToolsOptions): ToolRegistration[] {
  const { workspaceRoot, openPreviewPath, openWebPage, interactWithPreview } = options;
  const { capturePreview, readPreviewConsole } = options;
  /** The calls of one answer start together, but a picture shows what the click before it has done. */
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
        return raceAbort(execute(request, signal), signal, STOPPED); // a page may be silent
      });
      return raceAbort(acting, signal, STOPPED);
    },
  }));
}
