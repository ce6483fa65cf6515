import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureOf } from '@zolt/agent-protocol/failures';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Translate } from './page';

const EXPLANATIONS: readonly [message: RegExp, key: CatalogueKey][] = [
  [/^Reached max iterations /, 'turn.truncatedCap'],
  [/^ZOLT Cloud v2 (fetch|stream) |\b(network|blob_upload)_unreachable\b/, 'error.unreachable'],
  [/^ZOLT Cloud v2 request failed: 401\b/, 'error.signInAgain'],
  [/^ZOLT Cloud v2 request failed: 429\b/, 'error.creditsUsedUp'],
  [/^ZOLT Cloud v2 request failed: 5\d\d\b/, 'error.serviceTrouble'],
  [/\bconversation_not_found$/, 'error.chatNotLoaded'],
  [/^첨부 파일 \d+개 중 \d+개만 /, 'error.attachmentsNotSaved'],
  [/\bempty_output\b/, 'error.nothingToPublish'],
  [/^output_too_large$/, 'error.siteTooLarge'],
  [
    /^파일이 너무 큽니다: (?<file>.+) — (?<size>[\d.]+)MB .*?(?<max>\d+)MB.* 그 밖의 큰 파일: (?<others>.+)/,
    'error.filesTooLargeToPublish',
  ],
  [/^파일이 너무 큽니다: (?<file>.+) — (?<size>[\d.]+)MB .*?(?<max>\d+)MB/, 'error.fileTooLargeToPublish'],
  [/^파일이 너무 커요\((?<max>\d+)MB/, 'attach.tooLarge'],
  [/\bENOSPC\b/, 'error.diskFull'],
  [/^http_404\b/, 'error.cloudCopyGone'],
  [/\bworkspace_meta_missing\b/, 'error.folderGone'],
  [/\bfolder_contains_projects$/, 'error.folderHoldsProjects'],
  [/\bfolder_contains_app$/, 'error.folderHoldsApp'],
  [/\bfolder_of_another_account$/, 'error.folderOfAnother'],
  [/\bpull_unfinished$/, 'error.finishedLater'],
  [/\bnot_signed_in$/, 'error.projectsLoading'],
  [/\bstale_active_project$/, 'error.projectLeft'],
  [/\b(EACCES|EPERM|EROFS): /, 'error.noRights'],
];

/** It has begun, and the main process brings the rest by itself. */
export function isFinishedLater(error: unknown): boolean {
  return /\bpull_unfinished$/.test(errorMessageOf(error));
}

/** What a failure means for the student; nothing when its message speaks for itself. */
export function explanationOf(errorMessage: string): CatalogueKey | undefined {
  return EXPLANATIONS.find(([message]) => message.test(errorMessage))?.[1];
}

/** Why something has not been done, to go into a sentence that says what. */
export function failureText(t: Translate, error: unknown): string {
  const failure = failureOf(error);
  if (failure) return t(`error.${failure.code}`, { ...failure });
  const message = errorMessageOf(error);
  const [pattern, key] = EXPLANATIONS.find(([candidate]) => candidate.test(message)) ?? [];
  return pattern && key ? t(key, pattern.exec(message)?.groups) : message;
}
