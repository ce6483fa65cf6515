/*
 * Builds a hint request from the active run, the renderer's check results and a few project files,
 * and passes it to the learning service. `checks` and `attempt` arrive as `unknown`, so each goes
 * through its own accept function, which drops or limits bad input instead of throwing. The file
 * excerpts share one character budget, spent in the order of `FILES`.
 */
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { getMainLocale } from '@zolt/agent-runtime/i18n/main-texts';
import { decodeText, projectFiles } from '@zolt/agent-runtime/project/project-files';
import type { HintCheck, HintResult } from '@zolt/agent-runtime/protocol/learning';
import type { AppConfig } from '../config';
import type { CapturedRun } from './learning';
import { type HintRequest, learningCloudFor } from './service/learning-cloud';

const MAX_CHECKS = 20;
const MAX_NAME_CHARS = 120;
const MAX_ATTEMPT = 5;
/** Files that are sent with a request for a hint: the rules of the starter's game, then its code. */
const FILES = ['game-spec.json', 'src/game.js', 'src/main.js', 'src/render.js'];
const MAX_FILE_CHARS = 4_000;
const MAX_CHARS = 16_000;
const MAX_FILE_BYTES = 4 * 1024 * 1024;
const CUT_MARK = '\n… (생략)';

/** Asks the learning service for a hint, given the state of the checks. */
export async function fetchHint(
  { account, run, workspaceRoot }: CapturedRun,
  config: AppConfig,
  checks: unknown,
  attempt: unknown,
): Promise<HintResult> {
  const locale = getMainLocale();
  const { title, brief, hintPolicy = 'guarded' } = run.spec;
  const hint = await learningCloudFor(account, config).hint({
    missionTitle: title[locale],
    missionBrief: brief?.[locale] ?? '',
    policy: hintPolicy,
    scaffoldLevel: run.scaffoldLevel,
    checks: acceptChecks(checks),
    files: await collectHintFiles(workspaceRoot),
    locale,
    ...acceptAttempt(attempt),
  });
  return hint === null ? { status: 'unavailable' } : { hint };
}

export async function collectHintFiles(workspaceRoot: string): Promise<HintRequest['files']> {
  const project = projectFiles(workspaceRoot);
  const files: HintRequest['files'] = [];
  let left = MAX_CHARS;
  for (const path of FILES) {
    // A file that cannot be read becomes undefined and is skipped, so a missing file does not cost
    // the student the hint.
    const bytes = await project.read(join(workspaceRoot, path), MAX_FILE_BYTES).catch(() => undefined);
    if (!bytes || left <= 0) continue;
    const text = decodeText(bytes);
    const cap = Math.min(MAX_FILE_CHARS, left);
    const excerpt = text.length > cap ? cutText(text, cap) + CUT_MARK : text;
    files.push({ path, excerpt });
    // The mark counts too. Three cut files of 4,000 characters plus the 7 of `CUT_MARK` leave
    // 3,979, which becomes the cap of the fourth.
    left -= excerpt.length;
  }
  return files;
}

function acceptChecks(value: unknown): HintCheck[] {
  // Filtering comes before the limit, so malformed entries do not use up the 20 places.
  return (Array.isArray(value) ? value : [])
    .filter((check) => isRecord(check) && typeof check.name === 'string' && typeof check.state === 'string')
    .slice(0, MAX_CHECKS)
    .map(({ name, state }) => ({ name: cutText(name, MAX_NAME_CHARS), state }));
}

/** Omits the number of the first attempt. */
function acceptAttempt(value: unknown): { attempt?: number } {
  // 9 becomes 5 and 1.4 becomes 1. A value that is no number gives NaN, which fails the comparison
  // below and is omitted.
  const attempt = Math.min(Math.round(Number(value)), MAX_ATTEMPT);
  return attempt > 1 ? { attempt } : {};
}
