/*
 * Checks the lookup of a pack's folder and the handling of game covers against real files in a
 * temporary projects folder. Helpers create the markers, claims and waiting missions that the
 * lookup weighs against each other. The lookup and cover tests build up their state step by step,
 * so each expectation depends on the lines before it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LocalProjectSummary } from '@zolt/agent-runtime/sync/records';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, it, test } from 'vitest';
import type { Account } from '../../accounts/session-state';
import { openStores, type Stores } from '../../accounts/stores';
import type { HostManager } from '../../hosts/host-manager';
import type { PreviewView } from '../../preview/preview-view';
import { sampleMission } from '../../testing/sample-mission';
import { COVER_MAX_BYTES, collectWorldCovers, readCoverDataUrl, saveGameCover, writeCover } from '../covers';
import { createMissionRuntime } from '../mission-runtime';
import { findPackFolder } from './pack-folders';

let base: string;
let stores: Stores;
beforeEach(() => {
  installNodeRunnerPlatform();
  base = mkdtempSync(join(tmpdir(), 'zolt-packs-'));
  // The stores lie inside the temporary folder, so removing it after a test also drops that test's
  // claims and missions.
  stores = openStores(join(base, '.data'));
});
afterEach(() => rmSync(base, { recursive: true }));

function makeFolder(name: string, packId?: string): string {
  const folder = join(base, name);
  mkdirSync(folder);
  // With no downloaded packs, packOf returns the marker's text as the pack id, so the folder's own
  // name does not matter.
  if (packId) writeFileSync(join(folder, '.zolt-template'), packId);
  return folder;
}
function playIn(folder: string, packId: string): void {
  const run = createMissionRuntime(() => 'mrun_1').start(sampleMission, null, packId);
  stores.missions.writeMission(folder, run);
}
const at = (workspaceRoot = '') => ({ account: { projectsBase: base } as Account, workspaceRoot });
/**
 * The eight signature bytes mark the data as PNG, and the name after them tells one cover from
 * another.
 */
const png = (name: string) => Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from(name)]);
const meta = { missionId: 'm', capturedAt: '' };

it('finds the folder of a pack by its starter, by its claim and by the mission that waits there', async () => {
  const listed = (...folders: string[]): LocalProjectSummary[] =>
    folders.map((folderPath) => ({ folderPath, slug: 's', name: 'n', projectId: 'p' }));
  const find = async (workspaceRoot: string, projects: LocalProjectSummary[] | Error) => {
    const listProjects = async () => {
      if (projects instanceof Error) throw projects;
      return projects;
    };
    const found = await findPackFolder(at(workspaceRoot), 'game', stores, { listProjects });
    return found.status === 'elsewhere' ? found.project.folderPath : found.status;
  };

  // Carries the right marker, yet must not be found: the first lookup below expects the other
  // folder.
  makeFolder('default', 'game');
  const begun = makeFolder('game'); // left by an interrupted start
  mkdirSync(join(begun, '.zolt'));
  expect(await find('', listed(begun))).toBe(begun);
  // One file beside ".zolt" is enough to make the project the student's own, so it no longer
  // counts as an interrupted start.
  writeFileSync(join(begun, 'mine.txt'), '');
  expect(await find('', listed(begun))).toBe('none');
  // A claim on a folder that does not exist yields "none" before the project list is requested,
  // which is why the empty list does not lead to "unknown".
  stores.scopes.markMissionFolder(join(base, 'deleted'), 'game');
  expect(await find('', [])).toBe('none');
  const claimed = makeFolder('claimed');
  stores.scopes.markMissionFolder(claimed, 'game');
  expect(await find('', listed(claimed))).toBe(claimed);
  const first = makeFolder('first', 'game');
  const second = makeFolder('second', 'game');
  // Folders with a marker come before folders that only have a claim.
  expect(await find('', listed(claimed, first, second))).toBe(first);
  playIn(second, 'game');
  expect(await find('', listed(claimed, first, second))).toBe(second);
  // The open folder wins although the mission waits in another one, and the project list is not
  // needed.
  expect(await find(claimed, [])).toBe('here');
  // The target is still the second folder. A list that has entries but lacks it means "none",
  // while an empty or failed list means "unknown".
  expect(await find('', listed(first))).toBe('none');
  expect(await find('', [])).toBe('unknown');
  expect(await find('', new Error('offline'))).toBe('unknown');
});

it('shows a pack’s cover from the open folder, or else from the folder with its mission', async () => {
  const folders = ['default', 'a', 'b', 'c'].map((name) => makeFolder(name, 'game'));
  for (const folder of folders) await writeCover(folder, png(folder), meta);
  const [, a = '', b = '', c = ''] = folders;
  const shown = async (workspaceRoot?: string) => {
    const { game = '' } = await collectWorldCovers(at(workspaceRoot), stores);
    // Decodes the part after the comma of the data URL and cuts off the eight signature bytes,
    // which leaves the folder path written by png.
    return Buffer.from(game.split(',')[1] ?? '', 'base64')
      .toString('latin1')
      .slice(8);
  };
  expect(await shown()).toBe(a);
  playIn(b, 'game');
  expect(await shown()).toBe(b);
  expect(await shown(c)).toBe(c);
});

// Each row breaks one rule: the large cover has a valid signature, and the one in another format
// is neither empty nor a PNG.
test.each([
  ['empty', 0, ''],
  ['too large', COVER_MAX_BYTES + 1, png('')],
  ['in another format', 100, 'JFIF'],
])('ignores a cover that is %s', async (_case, size, start) => {
  const folder = makeFolder('game');
  await writeCover(folder, Buffer.concat([Buffer.from(start), Buffer.alloc(size)]), meta);
  expect(await readCoverDataUrl(folder)).toBeNull();
});

it('saves a cover of the finished game, unless the student has opened another folder meanwhile', async () => {
  const coverAfter = async (folder: string, folderAtCapture: string) => {
    const hosts = { currentWorkspaceRoot: folder } as HostManager;
    const preview = {
      async captureGameCover() {
        // Switches the folder while the capture is running, so only a check made after the capture
        // can notice it.
        Object.assign(hosts, { currentWorkspaceRoot: folderAtCapture });
        return png('');
      },
    } as Partial<PreviewView> as PreviewView;
    await saveGameCover(folder, 'm', hosts, preview);
    return readCoverDataUrl(folder);
  };
  const [game, left] = [makeFolder('game'), makeFolder('left')];
  expect([await coverAfter(game, game), await coverAfter(left, game)]).toEqual([expect.any(String), null]);
});
