import { isRecord } from '@zolt/agent-protocol/records';
import { openStoredDrafts } from '../../page-storage';
import { answerBoxOf } from '../pack-catalogue';
import type { CapabilityViewOptions } from './options';
import type { TypedAnswer, ViewState } from './view-state';

/** What the student writes into the running mission's answer box, and the file that it becomes. */
export interface Answers {
  take(text: string): void;
  /** Fills the box from its file; `onRead` hears when it has something to show. */
  read(onRead: () => void): Promise<void>;
  /** Writes what was typed and not saved yet; false when it could not be written. */
  flush(): Promise<boolean>;
  /** The file's name, or nothing when it could not be written. */
  save(text: string): Promise<string | undefined>;
  /** Somebody else may have written into the files: what is saved is read anew. */
  expectNewerFiles(): void;
}

/** With the saved text from which it was typed; older versions of the app have stored the text alone. */
type Draft = Pick<TypedAnswer, 'text' | 'saved'> | string;

/** How long the change of files that follows a write is taken for the write itself. */
const OWN_WRITE_MS = 1_500;

export function createAnswers(state: ViewState, options: CapabilityViewOptions): Answers {
  const { bridge } = options;
  /** What is in no file yet, by run. */
  const unsaved = openStoredDrafts('zolt-answer-drafts', isDraft);

  function draftOf(missionRunId: string) {
    const draft = unsaved.get(missionRunId);
    return typeof draft === 'string' ? { text: draft } : draft;
  }

  function running() {
    const { mission, missionRunId } = state.active ?? {};
    const file = mission && answerBoxOf(mission.id)?.file;
    return missionRunId && file ? { missionRunId, file } : undefined;
  }

  /** Until its file is read, one that an earlier page has kept is not. */
  function isInBox(missionRunId: string, { text }: Pick<TypedAnswer, 'text'>): boolean {
    return state.answers.get(missionRunId)?.text === text;
  }

  function keep(missionRunId: string, text: string, saved = state.answers.get(missionRunId)?.saved): void {
    state.answers.set(missionRunId, { text, saved, isRead: true });
    unsaved.set(missionRunId, { text, saved });
  }

  async function save(text: string): Promise<string | undefined> {
    const run = running();
    if (!run) return undefined;
    keep(run.missionRunId, text);
    options.onAnswerSaving?.();
    state.ownWriteUntil = performance.now() + OWN_WRITE_MS;
    try {
      await bridge.learningSaveAnswer(run.file, text, run.missionRunId);
      const typed = draftOf(run.missionRunId)?.text ?? text; // the student may have written on
      keep(run.missionRunId, typed, withoutLineEnd(text));
      if (typed === text) unsaved.delete(run.missionRunId);
      return run.file;
    } catch {
      state.ownWriteUntil = 0; // a change of files is somebody else's
      return undefined; // it stays unsaved, and is tried again before the next checks
    }
  }

  return {
    take(text) {
      const run = running();
      if (run) keep(run.missionRunId, text);
    },
    async read(onRead) {
      const run = running();
      const known = run && state.answers.get(run.missionRunId);
      if (!run || known?.isRead) return;
      const asked: TypedAnswer = { text: known?.text ?? '', isRead: true };
      state.answers.set(run.missionRunId, asked);
      const file = await bridge.readWorkspaceFile(run.file).catch(() => undefined); // there is none yet
      if (state.active?.missionRunId !== run.missionRunId) return; // the file may have been another project's
      const saved = file && !file.truncated ? withoutLineEnd(file.content) : ''; // the rest would be lost with the next letter
      const draft = draftOf(run.missionRunId);
      // The browser stores late what the page tells it, and may have missed what was typed and saved last.
      const isOutdated = draft?.saved !== undefined && saved !== '' && saved !== draft.saved;
      if (draft && (isInBox(run.missionRunId, draft) || !isOutdated)) {
        keep(run.missionRunId, draft.text, saved);
        // An earlier page has kept it, in no file: sync could not ask before it brings a newer answer.
        if (draft.text !== known?.text) void save(draft.text);
        onRead();
        return;
      }
      if (state.answers.get(run.missionRunId) !== asked) return; // what was typed meanwhile is saved
      unsaved.delete(run.missionRunId);
      asked.saved = saved;
      if (!saved.trim()) return;
      asked.text = saved;
      onRead();
    },
    async flush() {
      const run = running();
      const draft = run && draftOf(run.missionRunId);
      return !draft || !isInBox(run.missionRunId, draft) || (await save(draft.text)) !== undefined;
    },
    save,
    expectNewerFiles() {
      for (const answer of state.answers.values()) answer.isRead = false;
    },
  };
}

function isDraft(value: unknown): value is Draft {
  if (!isRecord(value)) return typeof value === 'string';
  return typeof value.text === 'string' && typeof (value.saved ?? '') === 'string';
}

function withoutLineEnd(text: string): string {
  return text.replace(/\r?\n$/, '');
}
