import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type Computer, type Files, type SharedProject, startSharedProject } from './testing/shared-project';

const KILLS = 20;
const FILE_COUNT = 12;
/** Requests of an undisturbed sync: one for the list, one for each picture and, in a push, one for each file. */
const REQUESTS = { push: 17, pull: 5 };
const LONGEST_LIFE_MS = 10;

let cloud: SharedProject;
beforeEach(async () => {
  cloud = await startSharedProject();
});
afterEach(() => cloud.close());

it('a killed sync loses no file, and the next sync finishes it', async () => {
  const school = await cloud.openComputer();
  const home = await cloud.openComputer(() => 'keep_local');
  const script = await bundleSync(home);

  for (let kill = 1; kill <= KILLS; kill += 1) {
    const old = home.files();
    if (kill % 2 === 0) {
      home.write(filesOf(`home ${kill}`));
      const mine = home.files();
      await killWhile('push', script);
      expect(home.files()).toEqual(mine);
      await home.push();
      expect(cloud.files()).toEqual(mine);
      await school.pull();
    } else {
      school.write(filesOf(`school ${kill}`));
      await school.push();
      const theirs = school.files();
      await killWhile('pull', script);
      for (const [path, content] of Object.entries(home.files())) {
        expect(content === old[path] || content === theirs[path], `${path} is whole`).toBe(true);
      }
      await home.push();
      expect(home.files()).toEqual(theirs);
      expect(cloud.files()).toEqual(theirs);
    }
  }
});

/** Returns long texts and pictures, so that a kill often interrupts a transfer. */
function filesOf(author: string): Files {
  const names = Array.from({ length: FILE_COUNT }, (_, index) =>
    index % 3 ? `${index}.txt` : `${index}.png`,
  );
  return Object.fromEntries(names.map((name) => [name, `${author} ${name}\n`.repeat(5000)]));
}

async function bundleSync({ workspaceRoot, folder }: Computer): Promise<string> {
  const { project, services } = cloud;
  const contents = `
    import { holdFolder } from '@zolt/runner-core/platform/folder-files';
    import { ZoltIgnorer } from './project/ignorer';
    import { createQarnApiClient } from './platform/platform-client';
    import { SyncEngine } from './sync-engine';
    const apiClient = createQarnApiClient(${JSON.stringify({ baseUrl: services.webUrl, token: services.token })});
    const engine = new SyncEngine({
      workspaceRoot: ${JSON.stringify(workspaceRoot)},
      apiClient,
      ignorer: new ZoltIgnorer(),
      holdFolder,
      conflictPolicy: async () => 'keep_local',
    });
    engine.attach('${project.id}', '${project.slug}');
    await engine[process.argv[2]]('${project.id}');
    process.exit();`;
  const outfile = join(folder, '../sync.mjs');
  const stdin = { contents, resolveDir: import.meta.dirname };
  await build({ stdin, outfile, bundle: true, platform: 'node', format: 'esm' });
  return outfile;
}

/** Kills the process shortly after a random request. */
async function killWhile(operation: 'push' | 'pull', script: string): Promise<void> {
  const child = spawn(process.execPath, [script, operation], { stdio: 'inherit' });
  const exit = once(child, 'exit');
  const { requests, disturb } = cloud.services;
  const lastRequest = requests.length + Math.ceil(Math.random() * REQUESTS[operation]);
  disturb(() => {
    if (requests.length === lastRequest)
      setTimeout(() => child.kill('SIGKILL'), Math.random() * LONGEST_LIFE_MS);
    return undefined;
  });
  await exit;
  disturb(() => undefined);
}
