import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { ValidatorRunReport } from './learning-cloud';
import {
  clearPendingReports,
  queuePendingReports,
  readDemoCompletions,
  readPendingReports,
  recordDemoCompletion,
} from './learning-offline';

let userDataDir: string;
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'learning-'));
});
afterEach(() => rmSync(userDataDir, { recursive: true }));

it('keeps the newest reports of each person, oldest first', () => {
  const reports = Array.from({ length: 250 }, (_, index) => ({ reportId: `${index}` }) as ValidatorRunReport);
  queuePendingReports(userDataDir, 'mina', reports.slice(0, 100));
  queuePendingReports(userDataDir, 'mina', reports.slice(100));
  expect(readPendingReports(userDataDir, 'mina')).toEqual(reports.slice(50));
  expect(readPendingReports(userDataDir, 'joon')).toEqual([]);
  clearPendingReports(userDataDir, 'mina');
  expect(readPendingReports(userDataDir, 'mina')).toEqual([]);
});

it('remembers each mission from the demo mode once', () => {
  for (const id of ['b', 'a', 'b']) recordDemoCompletion(userDataDir, id);
  expect(readDemoCompletions(userDataDir)).toEqual(['b', 'a']);
});
