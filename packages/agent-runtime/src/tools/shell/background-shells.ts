import { randomBytes } from 'node:crypto';
import { stripVTControlCharacters } from 'node:util';
import { trimBareAddress } from '@zolt/agent-protocol/bare-address';
import { portsOf } from '../../preview/project-ports';
import type { BackgroundShellSummary } from '../../protocol/app';
import { type OutputStream, type RunningCommand, stopEveryCommand } from './command-process';

/** A command that runs on while the agent does other things, such as a development server. */
export interface BackgroundShell {
  readonly id: string;
  /** As the model wrote it. */
  readonly command: string;
  readonly child: RunningCommand;
  readonly cwdLabel: string;
  /** The workspace root of the host that started it. */
  readonly owner: string;
  readonly startedAt: number;
  status: BackgroundShellSummary['status'];
  /** Set only when the command ended by itself. */
  exitCode: number | null;
  /** The first local address that the command printed. */
  previewUrl?: string;
  readonly output: Record<OutputStream, RetainedOutput>;
}

interface RetainedOutput {
  text: string;
  /** Up to here the model has been given the text. */
  cursor: number;
}

export const PREVIEW_URL_RE = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0)(?::\d+)?(?:\/\S*)?/i;

/** For each stream of one result. */
export const MAX_OUTPUT_CHARS = 60_000;
const BG_MAX_BUFFER = 200_000;
const ADDRESS_PAUSE_MS = 300;
/** With its colours. Taking these out of a long text can need half a minute. */
const MAX_ADDRESS_CHARS = 2_000;

/** In the order of their start. Shells outlive the turn, the conversation and the host that started them. */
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

/** Answers whether a running shell was stopped. */
export function killBackgroundShell(id: string, owner?: string): boolean {
  const shell = findBackgroundShell(id, owner);
  if (shell?.status !== 'running') return false;
  killShell(shell);
  tellListeners();
  return true;
}

/** Stops the running shells and forgets them all, with their output. */
export function killAllBackgroundShells(owner?: string): void {
  const shells = shellsOf(owner);
  const running = shells.filter(({ status }) => status === 'running');
  running.forEach(killShell);
  for (const { id } of shells) backgroundShells.delete(id);
  if (running.length > 0) tellListeners();
}

/** For the end of the app: ends every command, those in the foreground too, and waits until they are gone. */
export async function endAllCommands(): Promise<void> {
  const ends = shellsOf().map(({ child }) => child.ended);
  killAllBackgroundShells();
  await stopEveryCommand();
  await Promise.all(ends); // what they leave in a project is looked at before the student's git meets it
}

/** The listener is told of changes in the list, not of new output. Returns a function that removes it. */
export function onBackgroundShellsChanged(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function findBackgroundShell(id: string, owner?: string): BackgroundShell | undefined {
  return shellsOf(owner).find((shell) => shell.id === id);
}

/** Takes charge of a command that has just been started. */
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
  tellListeners();

  let pieces = 0;
  shell.child.onOutput((stream, text) => {
    appendToShell(shell.output[stream], text);
    const piece = ++pieces;
    lookForAddress(shell, false);
    if (shell.previewUrl !== undefined) return;
    // What came while the app was busy is read before the second callback.
    setTimeout(setImmediate, ADDRESS_PAUSE_MS, () => {
      if (piece === pieces) lookForAddress(shell, true);
    }).unref();
  });
  shell.child.ended.then((exitCode) => {
    if (shell.status === 'running') Object.assign(shell, { status: 'exited', exitCode });
    tellListeners();
  });
  return shell;
}

/** Waits until the command shows what became of it: an address, or its end. */
export function waitForFirstSign(shell: BackgroundShell, graceMs: number): Promise<void> {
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

/** What the command has printed since the last time, at most its end. */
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

function tellListeners(): void {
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
  tellListeners();
}

function detectPreviewUrl({ output }: BackgroundShell, isQuiet: boolean): string | undefined {
  for (const { text } of [output.stdout, output.stderr]) {
    const start = text.search(PREVIEW_URL_RE);
    if (start === -1) continue;
    // Some servers set the port in bold, and some print their address in brackets or at the end of a sentence.
    const printed = stripVTControlCharacters(text.slice(start, start + MAX_ADDRESS_CHARS));
    // Output comes in pieces: before white space or a pause follows it, the address may still grow.
    if (isQuiet || /\s/.test(printed)) return trimBareAddress(PREVIEW_URL_RE.exec(printed)?.[0] ?? '');
  }
  return undefined;
}

function capTail(text: string): string {
  if (text.length <= MAX_OUTPUT_CHARS) return text;
  return `…[earlier output truncated]\n${text.slice(-MAX_OUTPUT_CHARS)}`;
}
