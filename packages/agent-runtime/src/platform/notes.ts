import { mergeTexts } from '@zolt/agent-protocol/merge-texts';
import { READ_TIMEOUT_MS } from '../service-client';
import type { SyncCore } from '../sync/core';
import type { ProjectNote, ProjectNoteSaveResult } from '../sync/records';
import { askPlatform, captureSession, type PlatformQuestion, textOr } from './ask-platform';

/** Each project on the platform has one note. A folder without a project has none. */
export interface ProjectNotes {
  agentGetProjectNote(projectId: string | null): Promise<ProjectNote>;
  /**
   * Saves the note, and merges the text with changes since `base`, such as from another computer. Without `base`, the
   * text replaces the note.
   */
  agentSaveProjectNote(
    projectId: string | null,
    content: string,
    base?: string,
  ): Promise<ProjectNoteSaveResult>;
}

const NOT_SIGNED_IN = 'ZOLT에 로그인되어 있지 않아 노트를 사용할 수 없어요.';
const READ = { method: 'GET', action: '노트 불러오기' } as const;

export function createProjectNotes(core: SyncCore): ProjectNotes {
  /**
   * For each project, the last text from the page (`sent`) and the merged text on the platform (`stored`). If the page
   * saves again before it has received the merged text, its new text is still based on `sent`.
   */
  const lastSaves = new Map<string, { sent: string; stored: string }>();

  function askFor(projectId: string) {
    const path = `/api/zolt-agent/projects/${encodeURIComponent(projectId)}/notes`;
    const session = captureSession(core, NOT_SIGNED_IN);
    return (question: Omit<PlatformQuestion, 'path' | 'server'>) =>
      askPlatform(core, session, { ...question, path, server: '노트', silenceMs: READ_TIMEOUT_MS });
  }

  return {
    async agentGetProjectNote(projectId) {
      if (!projectId) return { available: false, content: '', updatedAt: null };
      const note = await askFor(projectId)({ ...READ, isRead: true });
      return { available: true, content: textOr(note.content, ''), updatedAt: textOr(note.updatedAt, null) };
    },
    async agentSaveProjectNote(projectId, text, base) {
      if (!projectId) return { available: false, updatedAt: null };
      const ask = askFor(projectId);
      return core.enqueueCriticalMutation('notes', async () => {
        let content = text;
        if (base !== undefined) {
          const stored = textOr((await ask(READ)).content, '');
          const last = lastSaves.get(projectId);
          const commonBase = stored !== base && stored === last?.stored ? last.sent : base;
          content = mergeTexts(commonBase, stored, text);
        }
        lastSaves.set(projectId, { sent: text, stored: content });
        const saved = await ask({ method: 'PUT', body: { content }, action: '노트 저장' });
        const updatedAt = textOr(saved.updatedAt, null);
        return { available: true, updatedAt, ...(content !== text && { merged: content }) };
      });
    },
  };
}
