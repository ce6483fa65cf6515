import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openJsonFile } from './json-store';

const scanner = vi.hoisted(() => ({ readsRefused: 0 }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const readFileSync = (...call: Parameters<typeof fs.readFileSync>) => {
    if (scanner.readsRefused-- > 0) throw Object.assign(new Error(), { code: 'EBUSY' });
    return fs.readFileSync(...call);
  };
  return { ...fs, readFileSync };
});

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-json-store-'));
  path = join(folder, 'notes.json');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const open = (file = path) =>
  openJsonFile(file, (content) => ((content as { version: number }).version === 1 ? content : undefined));

test('a missing file has no content, and the first write creates its folder', () => {
  const file = open(join(folder, 'new', 'notes.json'));
  expect(file.read()).toBeUndefined();
  file.write('{"version":1}');
  expect(file.read()).toEqual({ version: 1 });
  expect(readdirSync(join(folder, 'new'))).toEqual(['notes.json']);
});

test.each([
  ['damaged', '{"version":1,"no'],
  ['of a newer app', '{"version":2}'],
])('a file that is %s is copied aside once, before the first write', (_, content) => {
  writeFileSync(path, content);
  const file = open(); // `write` must copy the content aside even without an earlier `read`
  mkdirSync(`${path}.tmp`);
  for (const _ of [1, 2]) expect(() => file.write('{"version":1}')).toThrow();
  rmSync(`${path}.tmp`, { recursive: true });
  file.write('{"version":1,"a":1}');
  file.write('{"version":1,"a":2}');
  const [copy, ...others] = readdirSync(folder).filter((name) => name.includes('.json.unreadable'));
  expect(others).toEqual([]);
  expect(readFileSync(join(folder, copy as string), 'utf8')).toBe(content);
  expect(file.read()).toEqual({ version: 1, a: 2 });
});

test('a file that a virus scanner holds for a moment on Windows does not count as damaged', () => {
  open().write('{"version":1}');
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  scanner.readsRefused = 2;
  expect(open().read()).toEqual({ version: 1 });
  Object.defineProperty(process, 'platform', { value: platform });
});

test('nothing is written when the content cannot be copied aside', () => {
  mkdirSync(path); // a folder can be neither read nor copied as a file, even by root
  const file = open();
  expect(file.read()).toBeUndefined();
  expect(() => file.write('{"version":1}')).toThrow();
  expect(readdirSync(folder)).toEqual(['notes.json']);
});

test('a background write replaces the file unless newer content was written meanwhile', async () => {
  const file = open();
  const write = (a: number) =>
    file.writeInBackground([`{"version":1,`, `"a":${a}}`].map((part) => Buffer.from(part)));
  await write(1);
  expect(open().read()).toEqual({ version: 1, a: 1 });
  const running = write(2);
  file.write('{"version":1,"a":3}');
  await running;
  expect(open().read()).toEqual({ version: 1, a: 3 });
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual(['notes.json']));
});

test('an old copy left by an earlier run is deleted, so that a power cut cannot bring it back', async () => {
  const leaveOld = () => writeFileSync(`${path}.last`, '{"version":1,"a":1}');
  const expectGone = () => vi.waitFor(() => expect(existsSync(`${path}.last`)).toBe(false));
  writeFileSync(path, '{"version":1,"a":2}');
  leaveOld();
  const file = open();
  expect(file.read()).toEqual({ version: 1, a: 2 });
  await expectGone();
  leaveOld();
  await file.writeInBackground([Buffer.from('{"version":1,"a":3}')]);
  await expectGone();
});

test.each(['', '\0\0\0'])(
  'a power cut that leaves %j in the file costs no more than the last save',
  async (left) => {
    open().write('{"version":1,"a":1}');
    open().write('{"version":1,"a":2}');
    writeFileSync(path, left); // as if the power failed before the second text reached the disk
    const file = open();
    expect(file.read()).toEqual({ version: 1, a: 1 });
    file.write('{"version":1,"a":3}');
    expect(open().read()).toEqual({ version: 1, a: 3 });
    await vi.waitFor(() => expect(existsSync(`${path}.last`)).toBe(false));
  },
);
