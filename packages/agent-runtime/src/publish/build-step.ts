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
  /** Ends a build that runs, and all that it started. */
  signal?: AbortSignal;
  onProgress?(stage: 'install' | 'build'): void;
}

const MAX_LAST_WORDS = 4_000;
const SHOWN_LINES = 12;

/** Builds a project that has a build script, with its packages installed; leaves any other as it is. */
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

/** Runs a command of the project to its end, confined as the agent's are. Fails unless it ends with 0. */
async function runCommand(line: string, options: BuildStepOptions): Promise<void> {
  const { folderPath: workspaceRoot, userDataDir, signal } = options;
  const { child } = await startConfined(line, workspaceRoot, {
    workspaceRoot,
    ...(userDataDir !== undefined && { userDataDir }),
    ...(signal && { signal }),
  });
  stopOnAbort(signal, child);
  let lastWords = '';
  child.onOutput((_stream, text) => {
    lastWords = (lastWords + text).slice(-MAX_LAST_WORDS);
  });
  const code = await child.ended;
  signal?.throwIfAborted();
  if (code !== 0) throw failureError(`${line} exit ${code}\n${lastLines(lastWords)}`.trim(), 'buildFailed');
}

/** What went wrong mostly stands at the end. */
function lastLines(output: string): string {
  return stripVTControlCharacters(output).trim().split('\n').slice(-SHOWN_LINES).join('\n');
}
