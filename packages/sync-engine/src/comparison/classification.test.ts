import { describe, expect, it } from 'vitest';
import type { FileSnapshot } from '../project/project-files';
import { classifyFile, classifyForPull } from './classification';
import { computeDelta } from './delta';

const text = (content: string, relPath = 'a'): FileSnapshot => ({
  relPath,
  content,
  sizeBytes: 0,
  mimeType: '',
});
const binary = (sizeBytes: number, relPath = 'a'): FileSnapshot => ({
  relPath,
  content: null,
  bytes: new Uint8Array(sizeBytes),
  sizeBytes,
  mimeType: '',
});

const OLD = '2026-01-01T00:00:00.000Z';
const NEW = '2026-01-02T00:00:00Z';

describe('classifyFile', () => {
  it.each([
    { local: text('mine'), verdict: 'push', when: 'the platform lost the file' },
    {
      local: text('same'),
      remote: text('same'),
      verdict: 'adopt',
      when: 'both copies are equal at the first sync',
    },
    {
      local: text('mine'),
      remote: text('other'),
      verdict: 'conflict',
      when: 'the copies differ at the first sync',
    },
    {
      local: binary(3),
      remote: binary(3),
      verdict: 'conflict',
      when: 'two new binary files have the same size',
    },
    { local: text(''), remote: binary(0), verdict: 'conflict', when: 'only one copy is text' },
    {
      local: text('old'),
      remote: text('new'),
      base: 'old',
      at: NEW,
      verdict: 'skip',
      when: 'only the platform changed',
    },
    {
      local: text('new'),
      remote: text('old'),
      base: 'old',
      at: OLD,
      verdict: 'push',
      when: 'only the folder changed',
    },
    {
      local: text('new'),
      remote: text('old'),
      base: 'old',
      at: '2026-01-01T00:00:00Z',
      verdict: 'push',
      when: 'the platform formats the same time differently',
    },
    {
      local: text('new'),
      remote: text('old'),
      base: 'old',
      at: 'someday',
      verdict: 'conflict',
      when: 'the time is unreadable',
    },
    {
      local: text('new'),
      remote: text('new'),
      base: 'old',
      at: NEW,
      verdict: 'adopt',
      when: 'both made the same change',
    },
    {
      local: text('mine'),
      remote: text('new'),
      base: 'old',
      at: NEW,
      verdict: 'conflict',
      when: 'both changed',
    },
    {
      local: binary(3),
      remote: binary(3),
      base: 'old',
      at: NEW,
      verdict: 'conflict',
      when: 'both changed a binary file',
    },
  ])('$verdict when $when', ({ local, remote, base, at = OLD, verdict }) => {
    const record = remote && { ...remote, path: 'a', updatedAt: at };
    const hash = local.content ?? 'bytes';
    expect(classifyFile(local, hash, record, base ? { hash: base, remoteUpdatedAt: OLD } : undefined)).toBe(
      verdict,
    );
  });
});

describe('classifyForPull', () => {
  const agreed = { hash: 'old', remoteUpdatedAt: OLD };

  it.each([
    { when: 'nothing changed', local: 'old', base: agreed, at: OLD, verdicts: ['keep', 'keep', 'keep'] },
    { when: 'the platform changed', local: 'old', base: agreed, at: NEW, verdicts: ['take', 'take', 'keep'] },
    { when: 'the folder changed', local: 'new', base: agreed, at: OLD, verdicts: ['take', 'keep', 'keep'] },
    { when: 'both changed', local: 'new', base: agreed, at: NEW, verdicts: ['take', 'keep', 'rebase'] },
    { when: 'both have a new file', local: 'new', at: NEW, verdicts: ['take', 'keep', 'rebase'] },
    { when: 'the platform has a new file', at: NEW, verdicts: ['take', 'take'] },
    { when: 'the folder lacks the file', base: agreed, at: OLD, verdicts: ['take', 'keep'] },
  ])('$verdicts when $when', ({ local, base, at, verdicts }) => {
    const [usual, sparing, onlyCopy] = verdicts;
    const classify = (isOnlyCopy: boolean, sparesEdits: boolean) =>
      classifyForPull(local, { updatedAt: at }, base, { isOnlyCopy, sparesEdits });
    expect(classify(false, false)).toBe(usual);
    expect(classify(false, true)).toBe(sparing);
    if (onlyCopy) expect(classify(true, false)).toBe(onlyCopy);
  });
});

it('lists the differences between the baseline and the current files', () => {
  const current = [
    text('x', 'new'),
    { ...text('same', 'same'), sizeBytes: 9 },
    binary(1, 'was-text'),
    { ...binary(2, 'painted'), hash: 'b' },
    { ...binary(2, 'same-picture'), hash: 'a' },
  ];
  const baseline = [
    text('x', 'gone'),
    text('same', 'same'),
    text('', 'was-text'),
    { ...binary(2, 'painted'), hash: 'a' },
    { ...binary(2, 'same-picture'), hash: 'a' },
  ];
  const inShort = (changes: ReturnType<typeof computeDelta>) =>
    changes.map(({ kind, relPath }) => `${kind} ${relPath}`);
  expect(inShort(computeDelta(current, baseline))).toEqual([
    'upsert new',
    'upsert was-text',
    'upsert painted',
    'delete gone',
  ]);
  expect(computeDelta(current)).toHaveLength(5);
});
