/*
 * Keeps one text for each project in a record of `Memory`, by project id. Both routes open the
 * project first, so an id outside the account is refused before a note is read or written.
 */
import { isRecord } from '@zolt/agent-protocol/records';
import { Refusal, type Route } from '../http';
import type { Memory } from '../memory';
import { nextTimestamp, PROJECT_PATH, type ProjectStore } from './projects';

const NOTES = new RegExp(`^${PROJECT_PATH}/notes$`);

/** Routes for the notes. Each project has a single note. */
export function noteRoutes(store: ProjectStore, memory: Memory): Route[] {
  const notes = memory.record<Record<string, { content: string; updatedAt: string }>>('notes', () => ({}));
  return [
    {
      method: 'GET',
      path: NOTES,
      answer(request, _response, id = '') {
        store.open(request, id);
        // A project without a note gets an empty object, not a refusal.
        return notes.value[id] ?? {};
      },
    },
    {
      method: 'PUT',
      path: NOTES,
      answer(request, _response, id = '') {
        store.open(request, id);
        const content = isRecord(request.body) ? request.body.content : undefined;
        // An empty text passes, so a note can be cleared.
        if (typeof content !== 'string') throw new Refusal(400, 'invalid_content', 'A note is a text.');
        const updatedAt = nextTimestamp();
        notes.value[id] = { content, updatedAt };
        notes.changed();
        return { updatedAt };
      },
    },
  ];
}
