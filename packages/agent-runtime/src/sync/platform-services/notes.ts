import { READ_TIMEOUT_MS } from '../../service-client';
import type { SyncCore } from '../core';
import type { ProjectNote, ProjectNoteSaveResult } from '../records';
import { askPlatform, captureSession, type PlatformQuestion, textOr } from './ask-platform';

/** One note for each project of the platform; a folder without a project has none. */
export interface ProjectNotes {
  agentGetProjectNote(projectId: string | null): Promise<ProjectNote>;
  agentSaveProjectNote(projectId: string | null, content: string): Promise<ProjectNoteSaveResult>;
}

const NOT_SIGNED_IN = 'ZOLT에 로그인되어 있지 않아 노트를 사용할 수 없어요.';

export function createProjectNotes(core: SyncCore): ProjectNotes {
  const ask = (projectId: string, question: Omit<PlatformQuestion, 'path' | 'server'>) => {
    const path = `/api/zolt-agent/projects/${encodeURIComponent(projectId)}/notes`;
    const session = captureSession(core, NOT_SIGNED_IN);
    const send = () =>
      askPlatform(core, session, { ...question, path, server: '노트', silenceMs: READ_TIMEOUT_MS });
    return question.isRead ? send() : core.enqueueCriticalMutation('notes', send);
  };

  return {
    async agentGetProjectNote(projectId) {
      if (!projectId) return { available: false, content: '', updatedAt: null };
      const note = await ask(projectId, { method: 'GET', action: '노트 불러오기', isRead: true });
      return { available: true, content: textOr(note.content, ''), updatedAt: textOr(note.updatedAt, null) };
    },
    async agentSaveProjectNote(projectId, content) {
      if (!projectId) return { available: false, updatedAt: null };
      const saved = await ask(projectId, { method: 'PUT', body: { content }, action: '노트 저장' });
      return { available: true, updatedAt: textOr(saved.updatedAt, null) };
    },
  };
}
