import { spawn } from 'node:child_process';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { readProjectEnv } from '../project-env';
import { readPackageManifest } from '../project-manifest';

export interface BuildStepResult {
  didInstall: boolean;
  didBuild: boolean;
}

export interface BuildStepOptions {
  folderPath: string;
  onProgress?(stage: 'install' | 'build'): void;
}

/** Builds a project that has a build script, with its packages installed; leaves any other as it is. */
export async function ensureBuilt({ folderPath, onProgress }: BuildStepOptions): Promise<BuildStepResult> {
  if (!(await needsBuild(folderPath))) return { didInstall: false, didBuild: false };
  const hasPackages = await lstat(join(folderPath, 'node_modules')).then(
    () => true,
    () => false,
  );
  if (!hasPackages) {
    onProgress?.('install');
    await runCommand({ cwd: folderPath, cmd: 'npm', args: ['install', '--no-audit', '--no-fund'] });
  }
  onProgress?.('build');
  await runCommand({ cwd: folderPath, cmd: 'npm', args: ['run', 'build'] });
  return { didInstall: !hasPackages, didBuild: true };
}

export async function needsBuild(folderPath: string): Promise<boolean> {
  const { scripts } = await readPackageManifest(folderPath);
  return isRecord(scripts) && typeof scripts.build === 'string' && scripts.build.trim() !== '';
}

/** Runs a command to its end, with its output where the app's own goes. Fails unless it ends with 0. */
export function runCommand({ cwd, cmd, args }: { cwd: string; cmd: string; args: string[] }): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(cmd, args, {
      cwd,
      env: readProjectEnv(),
      stdio: 'inherit',
      shell: process.platform === 'win32',
    });
    const end = () => child.kill();
    process.once('exit', end); // a build that watches its files would go on without the app
    child.on('error', reject);
    child.on('exit', (code) => {
      process.off('exit', end);
      if (code === 0) resolve();
      else reject(new Error(`${cmd} ${args.join(' ')} exit ${code}`));
    });
  });
}
