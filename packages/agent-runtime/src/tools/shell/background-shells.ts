import { randomBytes } from 'node:crypto';
import { stripVTControlCharacters } from 'node:util';
import { trimBareAddress } from '@zolt/agent-protocol/bare-address';
import { portsOf } from '../../preview/project-ports';
import type { BackgroundShellSummary } from '../../protocol/app';
import { type OutputStream, type RunningCommand, stopEveryCommand } from './command-process';

/** A command that runs in the background, such as a development server. */
export interface BackgroundShell {
  readonly id: string;
  /** As the model wrote it. */
  readonly command: string;
  readonly child: RunningCommand;
  readonly cwdLabel: string;
  /** Workspace root of the project that the command belongs to. */
  readonly owner: string;
  readonly startedAt: number;
  status: BackgroundShellSummary['status'];
  /** Set only if the command ended by itself. */
  exitCode: number | null;
  /** The first local URL that the command printed. */
  previewUrl?: string;
  readonly output: Record<OutputStream, RetainedOutput>;
}

interface RetainedOutput {
  text: string;
  /** Number of characters in `text` that the model has already received. */
  cursor: number;
}

export const PREVIEW_URL_RE = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0)(?::\d+)?(?:\/\S*)?/i;

/** Limit for each of `stdout` and `stderr` in one tool result. */
export const MAX_OUTPUT_CHARS = 60_000;
const BG_MAX_BUFFER = 200_000;
const ADDRESS_PAUSE_MS = 300;
/** Limit for a URL with its colour codes. Removing colour codes from a long text can take half a minute. */
const MAX_ADDRESS_CHARS = 2_000;

/**
 * Background shells by ID, in the order in which they started. They outlive the turn, the conversation and the agent
 * host that started them.
 */
const backgroundShells = new Map<string, BackgroundShell>();
const listeners = new Set<() => void>();

export function listBackgroundShells(owner?: string): BackgroundShellSummary[] {
  return shellsOf(owner).map(
    ({ id, command, child: { pid }, status, previewUrl, startedAt, owner: workspaceRoot }) => ({
      id,
      command,
      ...(pid !== undefined && { pid }),
      status,
      ...(previewUrl !== undefined && { previewUrl }),
      ...(previewUrl?.includes(`:${portsOf(workspaceRoot).dev}`) && { serves: 'page' }),
      ...((previewUrl ?? command).includes(`${portsOf(workspaceRoot).data}`) && { serves: 'data' }),
      startedAt,
      workspaceRoot,
    }),
  );
}

/** Stops a shell. Returns false if it was not running. */
export function killBackgroundShell(id: string, owner?: string): boolean {
  const shell = findBackgroundShell(id, owner);
  if (shell?.status !== 'running') return false;
  killShell(shell);
  notifyListeners();
  return true;
}

/** Stops the running shells and removes all shells from the list, including their output. */
export function killAllBackgroundShells(owner?: string): void {
  const shells = shellsOf(owner);
  const running = shells.filter(({ status }) => status === 'running');
  running.forEach(killShell);
  for (const { id } of shells) backgroundShells.delete(id);
  if (running.length > 0) notifyListeners();
}

/** Stops all commands, including those in the foreground, and waits until they have ended. */
export async function endAllCommands(): Promise<void> {
  const ends = shellsOf().map(({ child }) => child.ended);
  killAllBackgroundShells();
  await stopEveryCommand();
  // `ended` also waits for the check of git settings that the command may have left (see `startConfined`).
  await Promise.all(ends);
}

/**
 * Calls the listener when a shell starts, ends or prints its URL, but not for other output. Returns a function that
 * removes the listener.
 */
export function onBackgroundShellsChanged(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function findBackgroundShell(id: string, owner?: string): BackgroundShell | undefined {
  return shellsOf(owner).find((shell) => shell.id === id);
}

/** Registers a command that has just been started, and collects its output. */
export function addBackgroundShell(
  details: Pick<BackgroundShell, 'command' | 'child' | 'cwdLabel' | 'owner'>,
): BackgroundShell {
  const shell: BackgroundShell = {
    ...details,
    id: newShellId(),
    startedAt: Date.now(),
    status: 'running',
    exitCode: null,
    output: { stdout: { text: '', cursor: 0 }, stderr: { text: '', cursor: 0 } },
  };
  backgroundShells.set(shell.id, shell);
  notifyListeners();

  let pieces = 0;
  shell.child.onOutput((stream, text) => {
    appendToShell(shell.output[stream], text);
    const piece = ++pieces;
    lookForAddress(shell, false);
    if (shell.previewUrl !== undefined) return;
    // Checks again after a pause, when the URL must be complete. `setImmediate` first lets the app read output that is
    // already waiting.
    setTimeout(setImmediate, ADDRESS_PAUSE_MS, () => {
      if (piece === pieces) lookForAddress(shell, true);
    }).unref();
  });
  shell.child.ended.then((exitCode) => {
    if (shell.status === 'running') Object.assign(shell, { status: 'exited', exitCode });
    notifyListeners();
  });
  return shell;
}

/** Waits until the command prints a URL or ends, but no longer than `graceMs`. */
export function waitForAddressOrEnd(shell: BackgroundShell, graceMs: number): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      stopListening();
      resolve();
    };
    const timer = setTimeout(finish, graceMs);
    const stopListening = onBackgroundShellsChanged(() => {
      if (shell.previewUrl !== undefined || shell.status !== 'running') finish();
    });
  });
}

/** Returns the output since the last call. If it is too long, returns only its end. */
export function drainNewOutput({ output }: BackgroundShell): Record<OutputStream, string> {
  const drain = (retained: RetainedOutput) => {
    const fresh = retained.text.slice(retained.cursor);
    retained.cursor = retained.text.length;
    return capTail(fresh);
  };
  return { stdout: drain(output.stdout), stderr: drain(output.stderr) };
}

function shellsOf(owner?: string): BackgroundShell[] {
  return [...backgroundShells.values()].filter((shell) => owner === undefined || shell.owner === owner);
}

function killShell(shell: BackgroundShell): void {
  shell.status = 'killed';
  shell.child.stop();
}

function notifyListeners(): void {
  for (const listener of listeners) listener();
}

function newShellId(): string {
  const id = randomBytes(3).toString('hex');
  return backgroundShells.has(id) ? newShellId() : id;
}

function appendToShell(retained: RetainedOutput, text: string): void {
  const whole = retained.text + text;
  const excess = Math.max(0, whole.length - BG_MAX_BUFFER);
  retained.text = whole.slice(excess);
  retained.cursor = Math.max(0, retained.cursor - excess);
}

function lookForAddress(shell: BackgroundShell, isQuiet: boolean): void {
  if (shell.previewUrl !== undefined) return;
  const previewUrl = detectPreviewUrl(shell, isQuiet);
  if (previewUrl === undefined) return;
  shell.previewUrl = previewUrl;
  notifyListeners();
}

function detectPreviewUrl({ output }: BackgroundShell, isQuiet: boolean): string | undefined {
  for (const { text } of [output.stdout, output.stderr]) {
    const start = text.search(PREVIEW_URL_RE);
    if (start === -1) continue;
    // Some servers print the port in bold, so the URL may contain control characters.
    const printed = stripVTControlCharacters(text.slice(start, start + MAX_ADDRESS_CHARS));
    // Output arrives in pieces: the URL is complete only if white space or a pause follows. Some servers print the URL
    // in brackets or at the end of a sentence, so it is trimmed.
    if (isQuiet || /\s/.test(printed)) return trimBareAddress(PREVIEW_URL_RE.exec(printed)?.[0] ?? '');
  }
  return undefined;
}

function capTail(text: string): string {
  if (text.length <= MAX_OUTPUT_CHARS) return text;
  return `…[earlier output truncated]\n${text.slice(-MAX_OUTPUT_CHARS)}`;
}
