import type { CatalogueKey } from '@zolt/agent-runtime/i18n-catalog';

const EXPLANATIONS: readonly [message: RegExp, key: CatalogueKey][] = [
  [/^Reached max iterations /, 'turn.truncatedCap'],
  [/^ZOLT Cloud v2 (fetch|stream) |\bnetwork_unreachable: /, 'error.unreachable'],
  [/^ZOLT Cloud v2 request failed: 401\b/, 'turn.signInAgain'],
  [/^ZOLT Cloud v2 request failed: 5\d\d\b/, 'turn.serviceTrouble'],
  [/\bconversation_not_found$/, 'error.chatNotLoaded'],
  [/^첨부 파일 \d+개 중 \d+개만 /, 'attach.notSaved'],
  [/\bempty_output$/, 'error.nothingToPublish'],
  [/\bENOSPC: /, 'error.diskFull'],
  [/\bfolder_contains_projects$/, 'error.folderHoldsProjects'],
  [/\bnot_signed_in$/, 'error.projectsLoading'],
  [/\bstale_active_project$/, 'error.projectLeft'],
  [/\b(EACCES|EPERM|EROFS): /, 'error.noRights'],
];

/** What a failure means for the student; nothing when its message speaks for itself. */
export function explanationOf(errorMessage: string): CatalogueKey | undefined {
  return EXPLANATIONS.find(([message]) => message.test(errorMessage))?.[1];
}
