import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { projectFiles } from '@zolt/agent-runtime/project/project-files';
import { isExplorerHiddenPath } from '@zolt/agent-runtime/tools/portable/workspace-policy';

const MAX_BYTES = 1_048_576;
const TIME_LIMIT_MS = 5_000;

/** A pattern can take for ever, so it works on a thread of its own that can be ended. */
const PROBE = `
const { parentPort, workerData: { text, pattern } } = require('node:worker_threads');
parentPort.postMessage(new RegExp(pattern, 'm').test(text));
`;

/** Whether the start of a project's file matches a pattern; undefined when that cannot be found out. */
export async function fileMatches(
  workspaceRoot: string,
  path: string,
  pattern: string,
): Promise<boolean | undefined> {
  let text: string;
  try {
    text = new TextDecoder().decode(await readStart(workspaceRoot, path)); // leaves out an editor's byte-order mark
  } catch {
    return false; // it is no file, or nobody can read it
  }
  const limit = new Promise<undefined>((resolve) => {
    setTimeout(resolve, TIME_LIMIT_MS, undefined).unref();
  });
  let worker: Worker | undefined;
  try {
    worker = new Worker(PROBE, { eval: true, workerData: { text, pattern } });
    return await Promise.race([once(worker, 'message').then(([matches]) => matches === true), limit]);
  } catch (error) {
    // Anything else, such as too little memory, says nothing about the student's work.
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
