import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isFolder } from '@zolt/sandbox/preparation';
import { RE2JS } from 're2js';
import { makeWayFor } from '../../preview/dev-preview';
import { assertAffordable } from '../portable/patterns';
import { resolveWithinWorkspace } from '../portable/workspace-policy';
import { errorResult, STOPPED_COMMAND, textResult } from '../results';
import {
  addBackgroundShell,
  type BackgroundShell,
  drainNewOutput,
  findBackgroundShell,
  killBackgroundShell,
  MAX_OUTPUT_CHARS,
  waitForAddressOrEnd,
} from './background-shells';
import type { OutputStream } from './command-process';
import { findDenial } from './denied-commands';
import { type ShellSandboxOptions, startConfined, stopOnAbort } from './shell-sandbox';

interface TerminalRunInput {
  command: string;
  cwd?: string;
  timeoutMs?: number;
  background?: boolean;
}

export interface TerminalRunOptions extends ShellSandboxOptions {
  toolUseId: string;
  /** Aborts when the turn is cancelled, which stops a foreground command. */
  signal?: AbortSignal;
  /** How long to wait until a background command prints a URL or ends. */
  backgroundGraceMs?: number;
}

interface CommandFolder {
  cwd: string;
  /** The folder as shown in the tool result. */
  cwdLabel: string;
}

type Output = Record<OutputStream, string>;

const DEFAULT_TIMEOUT_MS = 120_000;
const MIN_TIMEOUT_MS = 100;
const MAX_TIMEOUT_MS = 600_000;
const BG_DEFAULT_GRACE_MS = 2_500;

export async function executeTerminalRun(
  input: unknown,
  options: TerminalRunOptions,
): Promise<ToolContentItem[]> {
  const call = input as TerminalRunInput;
  const folder = preflight(call, options.workspaceRoot);
  if ('refusal' in folder) return errorResult(folder.refusal);
  return call.background ? runInBackground(call, folder, options) : runToEnd(call, folder, options);
}

export async function executeTerminalOutput(
  input: unknown,
  { workspaceRoot }: { workspaceRoot: string },
): Promise<ToolContentItem[]> {
  const { shellId, filter } = input as { shellId: string; filter?: string };
  const shell = findBackgroundShell(shellId, workspaceRoot);
  if (!shell) {
    return errorResult(
      `No background shell with id '${shellId}'. Check the id, or it may have already finished and been cleared.`,
    );
  }
  let keep = (text: string) => text;
  if (filter !== undefined) {
    try {
      const pattern = RE2JS.compile(RE2JS.translateRegExp(filter));
      assertAffordable(pattern, MAX_OUTPUT_CHARS);
      keep = (text) => filterLines(text, pattern);
    } catch (error) {
      return errorResult(`Invalid filter regex: ${errorMessageOf(error)}`);
    }
  }
  const { stdout, stderr } = drainNewOutput(shell);
  const body = renderBody({ stdout: keep(stdout), stderr: keep(stderr) }) || '(no new output)';
  return textResult(`(shell ${shellId}: ${describeStatus(shell)})\n${body}`.trimEnd());
}

export async function executeTerminalKill(
  input: unknown,
  { workspaceRoot }: { workspaceRoot: string },
): Promise<ToolContentItem[]> {
  const { shellId } = input as { shellId: string };
  const shell = findBackgroundShell(shellId, workspaceRoot);
  if (!shell) return errorResult(`No background shell with id '${shellId}'.`);
  return killBackgroundShell(shellId)
    ? textResult(`Shell ${shellId} terminated (SIGTERM; SIGKILL follows if it doesn't exit).`)
    : textResult(`Shell ${shellId} is already ${describeStatus(shell)}.`);
}

function preflight(
  { command, cwd }: TerminalRunInput,
  workspaceRoot: string,
): CommandFolder | { refusal: string } {
  const denial = findDenial(command);
  if (denial) return { refusal: `Blocked by command policy: ${denial} (command was: ${command})` };
  if (!cwd || cwd === '.') return { cwd: workspaceRoot, cwdLabel: '.' };

  const resolved = resolveWithinWorkspace(workspaceRoot, cwd);
  if (!resolved.ok) return { refusal: resolved.reason };
  const { absolute, relative } = resolved.path;
  if (!isFolder(absolute)) return { refusal: `cwd '${relative}' does not exist or is not a directory.` };
  return { cwd: absolute, cwdLabel: relative === '' ? '.' : cwd };
}

async function runToEnd(
  { command, timeoutMs = DEFAULT_TIMEOUT_MS }: TerminalRunInput,
  { cwd, cwdLabel }: CommandFolder,
  options: TerminalRunOptions,
): Promise<ToolContentItem[]> {
  const limitMs = Math.min(Math.max(timeoutMs, MIN_TIMEOUT_MS), MAX_TIMEOUT_MS);
  const { child, annotateFailure } = await startConfined(command, cwd, { ...options, isByAgent: true });
  stopOnAbort(options.signal, child);
  const startedAt = performance.now();

  const output: Output = { stdout: '', stderr: '' };
  let truncated = false;
  child.onOutput((stream, text) => {
    const room = MAX_OUTPUT_CHARS - output[stream].length;
    output[stream] += text.slice(0, room);
    truncated ||= text.length > room;
  });
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    child.stop();
  }, limitMs);
  child.exited.then(() => clearTimeout(timer));
  const exitCode = await child.ended;

  const notes = [
    `cwd=${cwdLabel}`,
    `exit=${exitCode}`,
    `${Math.round(performance.now() - startedAt)} ms`,
    ...(timedOut ? [`TIMED OUT at ${limitMs}ms`] : []),
    ...(options.signal?.aborted ? [STOPPED_COMMAND] : []),
    ...(truncated ? ['output truncated'] : []),
  ];
  const failed = timedOut || exitCode !== 0;
  if (failed) output.stderr = annotateFailure(output.stderr);
  const text = `$ ${command}\n(${notes.join(', ')})\n${renderBody(output)}`.trim();
  return failed ? errorResult(text) : textResult(text);
}

async function runInBackground(
  { command }: TerminalRunInput,
  { cwd, cwdLabel }: CommandFolder,
  options: TerminalRunOptions,
): Promise<ToolContentItem[]> {
  await makeWayFor(command, options.workspaceRoot);
  const { child } = await startConfined(command, cwd, { ...options, isByAgent: true, isInBackground: true });
  const shell = addBackgroundShell({ command, child, cwdLabel, owner: options.workspaceRoot });
  await waitForAddressOrEnd(shell, options.backgroundGraceMs ?? BG_DEFAULT_GRACE_MS);

  const { id, status, exitCode, previewUrl } = shell;
  const body = renderBody(drainNewOutput(shell));
  if (status !== 'running') {
    const summary = `(background shell ${id} exited immediately — exit=${exitCode}, cwd=${cwdLabel})`;
    const text = `$ ${command}\n${summary}\n${body}`.trim();
    return exitCode === 0 ? textResult(text) : errorResult(text);
  }
  const started = [
    `$ ${command}`,
    `(background shell ${id} started — pid ${child.pid ?? '?'}, stillRunning: true, cwd=${cwdLabel})`,
    ...(previewUrl === undefined ? [] : [`preview URL: ${previewUrl}`]),
    body,
  ].join('\n');
  return textResult(
    `${started.trimEnd()}\nThe process keeps running in the background. Read its later output with terminal_output (shellId "${id}"), and stop it with terminal_kill when done.`,
  );
}

function renderBody({ stdout, stderr }: Output): string {
  const section = (name: string, text: string) => (text === '' ? '' : `--- ${name} ---\n${text}\n`);
  return section('stdout', stdout) + section('stderr', stderr);
}

function filterLines(text: string, pattern: RE2JS): string {
  const lines = text.split('\n');
  return lines.filter((line) => pattern.test(line)).join('\n');
}

function describeStatus({ status, exitCode }: BackgroundShell): string {
  return status === 'exited' ? `exited with code ${exitCode}` : status;
}
