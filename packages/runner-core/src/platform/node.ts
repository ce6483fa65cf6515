import { createHash, randomUUID } from 'node:crypto';
import * as callbacks from 'node:fs';
import { lstat, mkdir, readdir, realpath, rm } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { promisify } from 'node:util';
import { createFolderFiles } from './folder-files';
import { type PlatformFs, type RunnerPlatform, setRunnerPlatform } from './index';

// A search opens thousands of files, and these functions take a third of the time of their counterparts in
// node:fs/promises.
const readFile = promisify(callbacks.readFile);
const stat = promisify(callbacks.stat);

const fs: PlatformFs = {
  async mkdir(path) {
    await mkdir(path, { recursive: true });
  },
  readFile: (path) => readFile(path, 'utf8'),
  writeFile: replaceFile,
  rm: (path) => rm(path),
  async isFile(path) {
    try {
      return (await stat(path)).isFile();
    } catch {
      return false; // a path that can't be examined can't be used as a file either
    }
  },
  async isLink(path) {
    try {
      return (await lstat(path)).isSymbolicLink();
    } catch {
      return false; // missing or not accessible
    }
  },
  async readDir(path) {
    const entries = await readdir(path, { withFileTypes: true });
    return entries.map((entry) => ({
      name: entry.name,
      isDirectory: entry.isDirectory(),
      isFile: entry.isFile(),
    }));
  },
  async stat(path) {
    const status = await stat(path);
    return {
      size: status.size,
      isFile: status.isFile(),
      isDirectory: status.isDirectory(),
      mtimeMs: status.mtimeMs,
    };
  },
  realpath: (path) => realpath(path),
  readBytes: (path) => readFile(path),
  writeBytes: replaceFile,
  filesOf: createFolderFiles,
};

export const nodeRunnerPlatform: RunnerPlatform = {
  fs,
  path: { sep, dirname, isAbsolute, join, relative, resolve },
  randomUUID: () => randomUUID(),
  sha256Hex: async (data) => createHash('sha256').update(data).digest('hex'),
};

export function installNodeRunnerPlatform(): void {
  setRunnerPlatform(nodeRunnerPlatform);
}

async function replaceFile(path: string, data: string | Uint8Array): Promise<void> {
  const target = await realpath(path).catch(() => path); // the file does not exist yet
  await createFolderFiles(dirname(target)).replace(target, data);
}
