import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { projectFiles } from '@zolt/agent-runtime/project/project-files';
import { isExplorerHiddenPath } from '@zolt/agent-runtime/tools/portable/workspace-policy';

const MAX_BYTES = 1_048_576;
const TIME_LIMIT_MS = 5_000;

/** Runs in a worker thread, which can be terminated if the pattern takes forever. */
const PROBE = `
const { parentPort, workerData: { text, pattern } } = require('node:worker_threads');
parentPort.postMessage(new RegExp(pattern, 'm').test(text));
`;

/** Whether the start of a project file matches a pattern. Undefined if that cannot be determined. */
export async function fileMatches(
  workspaceRoot: string,
  path: string,
  pattern: string,
): Promise<boolean | undefined> {
  let text: string;
  try {
    text = new TextDecoder().decode(await readStart(workspaceRoot, path)); // also removes a byte order mark
  } catch {
    return false; // not a readable file
  }
  const limit = new Promise<undefined>((resolve) => {
    setTimeout(resolve, TIME_LIMIT_MS, undefined).unref();
  });
  let worker: Worker | undefined;
  try {
    worker = new Worker(PROBE, { eval: true, workerData: { text, pattern } });
    return await Promise.race([once(worker, 'message').then(([matches]) => matches === true), limit]);
  } catch (error) {
    // An invalid pattern fails the check. Other errors, such as too little memory, say nothing about the work.
    return error instanceof Error && error.name === 'SyntaxError' ? false : undefined;
  } finally {
    void worker?.terminate();
  }
}

async function readStart(workspaceRoot: string, path: string): Promise<Uint8Array> {
  const { bytes } = await projectFiles(workspaceRoot, isExplorerHiddenPath).stream(path);
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of bytes) {
    pieces.push(piece);
    size += piece.length;
    if (size >= MAX_BYTES) break;
  }
  return Buffer.concat(pieces).subarray(0, MAX_BYTES);
}
