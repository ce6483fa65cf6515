import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { readPackageManifest } from '../project/project-manifest';
import { startConfined, stopOnAbort } from '../tools/shell/shell-sandbox';

export interface BuildStepResult {
  didInstall: boolean;
  didBuild: boolean;
}

export interface BuildStepOptions {
  folderPath: string;
  /** The app's own data, which the build may not read. */
  userDataDir?: string;
  /** Stops a running build with all its processes. */
  signal?: AbortSignal;
  onProgress?(stage: 'install' | 'build'): void;
}

const OUTPUT_TAIL_CHARS = 4_000;
const SHOWN_LINES = 12;

/** Runs the build script of a project that has one. Installs the packages first if `node_modules` is missing. */
export async function ensureBuilt(options: BuildStepOptions): Promise<BuildStepResult> {
  const { folderPath, onProgress } = options;
  if (!(await needsBuild(folderPath))) return { didInstall: false, didBuild: false };
  const hasPackages = await lstat(join(folderPath, 'node_modules')).then(
    () => true,
    () => false,
  );
  if (!hasPackages) {
    onProgress?.('install');
    await runCommand('npm install --no-audit --no-fund', options);
  }
  onProgress?.('build');
  await runCommand('npm run build', options);
  return { didInstall: !hasPackages, didBuild: true };
}

export async function needsBuild(folderPath: string): Promise<boolean> {
  const { scripts } = await readPackageManifest(folderPath);
  return isRecord(scripts) && typeof scripts.build === 'string' && scripts.build.trim() !== '';
}

/** Runs a command in the project, sandboxed like a command of the agent. Throws unless the exit code is 0. */
async function runCommand(line: string, options: BuildStepOptions): Promise<void> {
  const { folderPath: workspaceRoot, userDataDir, signal } = options;
  const { child } = await startConfined(line, workspaceRoot, {
    workspaceRoot,
    ...(userDataDir !== undefined && { userDataDir }),
    ...(signal && { signal }),
  });
  stopOnAbort(signal, child);
  let outputTail = '';
  child.onOutput((_stream, text) => {
    outputTail = (outputTail + text).slice(-OUTPUT_TAIL_CHARS);
  });
  const code = await child.ended;
  signal?.throwIfAborted();
  if (code !== 0) throw failureError(`${line} exit ${code}\n${lastLines(outputTail)}`.trim(), 'buildFailed');
}

/** Returns the end of the output, where the error usually is. */
function lastLines(output: string): string {
  return stripVTControlCharacters(output).trim().split('\n').slice(-SHOWN_LINES).join('\n');
}
