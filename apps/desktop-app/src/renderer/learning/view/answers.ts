import { isRecord } from '@zolt/agent-protocol/records';
import { openStoredDrafts } from '../../page-storage';
import { answerBoxOf } from '../pack-catalogue';
import type { CapabilityViewOptions } from './options';
import type { TypedAnswer, ViewState } from './view-state';

/** Loads the running mission's answer from its file, and saves what the student types. */
export interface Answers {
  setText(text: string): void;
  /** Loads the answer, unless that was done before. Calls `onRead` if the answer box has to be redrawn. */
  read(onRead: () => void): Promise<void>;
  /** Saves typed text that is not in the file yet. Returns false if that fails. */
  flush(): Promise<boolean>;
  /** Returns the file's name, or undefined if saving failed. */
  save(text: string): Promise<string | undefined>;
  /** Makes the next `read` load the file again, because the file may have changed. */
  invalidate(): void;
}

/** Typed text, and the text that was in the file at that time. Older versions of the app stored only the typed text. */
type Draft = Pick<TypedAnswer, 'text' | 'saved'> | string;

/** For this long after a save, file changes are ignored: the save itself causes one. */
const OWN_WRITE_MS = 1_500;

export function createAnswers(state: ViewState, options: CapabilityViewOptions): Answers {
  const { bridge } = options;
  /** Typed text that is not in the file yet, keyed by run ID. Survives a reload of the page. */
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

  /** Whether the answer box shows the draft. After a reload, `read` has to compare the draft with the file first. */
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
      const typed = draftOf(run.missionRunId)?.text ?? text; // the student may have typed more meanwhile
      keep(run.missionRunId, typed, withoutLineEnd(text));
      if (typed === text) unsaved.delete(run.missionRunId);
      return run.file;
    } catch {
      state.ownWriteUntil = 0; // nothing was written, so the next file change must not be ignored
      return undefined; // the draft is kept for the next attempt
    }
  }

  return {
    setText(text) {
      const run = running();
      if (run) keep(run.missionRunId, text);
    },
    async read(onRead) {
      const run = running();
      const known = run && state.answers.get(run.missionRunId);
      if (!run || known?.isRead) return;
      const pending: TypedAnswer = { text: known?.text ?? '', isRead: true };
      state.answers.set(run.missionRunId, pending);
      const file = await bridge.readWorkspaceFile(run.file).catch(() => undefined); // fails if there is no file yet
      // If the student has switched missions meanwhile, the file may come from another project.
      if (state.active?.missionRunId !== run.missionRunId) return;
      // A truncated text must not get into the box: saving it would cut off the rest of the answer.
      const saved = file && !file.truncated ? withoutLineEnd(file.content) : '';
      const draft = draftOf(run.missionRunId);
      // The browser writes its storage with a delay, so after a crash, the draft may be older than the file.
      const isOutdated = draft?.saved !== undefined && saved !== '' && saved !== draft.saved;
      if (draft && (isInBox(run.missionRunId, draft) || !isOutdated)) {
        keep(run.missionRunId, draft.text, saved);
        // Save a draft from before a reload at once. Otherwise, sync would not notice a conflict with an answer from
        // another computer.
        if (draft.text !== known?.text) void save(draft.text);
        onRead();
        return;
      }
      if (state.answers.get(run.missionRunId) !== pending) return; // a newer answer was typed and saved meanwhile
      unsaved.delete(run.missionRunId);
      pending.saved = saved;
      if (!saved.trim()) return;
      pending.text = saved;
      onRead();
    },
    async flush() {
      const run = running();
      const draft = run && draftOf(run.missionRunId);
      return !draft || !isInBox(run.missionRunId, draft) || (await save(draft.text)) !== undefined;
    },
    save,
    invalidate() {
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
