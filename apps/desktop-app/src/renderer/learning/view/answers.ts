import { openStoredDrafts } from '../../page-storage';
import { answerBoxOf } from '../pack-catalogue';
import type { CapabilityViewOptions } from './options';
import type { ViewState } from './view-state';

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

/** How long the change of files that follows a write is taken for the write itself. */
const OWN_WRITE_MS = 1_500;

export function createAnswers(state: ViewState, options: CapabilityViewOptions): Answers {
  const { bridge } = options;
  /** What is in no file yet, by run. */
  const unsaved = openStoredDrafts('zolt-answer-drafts', (value) => typeof value === 'string');

  function running() {
    const { mission, missionRunId } = state.active ?? {};
    const file = mission && answerBoxOf(mission.id)?.file;
    return missionRunId && file ? { missionRunId, file } : undefined;
  }

  function keep(missionRunId: string, text: string): void {
    state.answers.set(missionRunId, { text, isRead: true });
    unsaved.set(missionRunId, text);
  }

  async function save(text: string): Promise<string | undefined> {
    const run = running();
    if (!run) return undefined;
    keep(run.missionRunId, text);
    options.onAnswerSaving?.();
    state.ownWriteUntil = performance.now() + OWN_WRITE_MS;
    try {
      await bridge.learningSaveAnswer(run.file, text, run.missionRunId);
      if (unsaved.get(run.missionRunId) === text) unsaved.delete(run.missionRunId);
      return run.file;
    } catch {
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
      const typed = unsaved.get(run.missionRunId);
      if (typed !== undefined) {
        keep(run.missionRunId, typed);
        onRead();
        return;
      }
      const asked = { text: known?.text ?? '', isRead: true };
      state.answers.set(run.missionRunId, asked);
      const file = await bridge.readWorkspaceFile(run.file).catch(() => undefined); // there is none yet
      if (state.answers.get(run.missionRunId) !== asked) return; // the student has begun to write
      if (state.active?.missionRunId !== run.missionRunId) return; // the file may have been another project's
      if (!file?.content.trim() || file.truncated) return; // the rest would be lost with the next letter
      asked.text = file.content.replace(/\r?\n$/, '');
      onRead();
    },
    async flush() {
      const run = running();
      const text = run && unsaved.get(run.missionRunId);
      return text === undefined || (await save(text)) !== undefined;
    },
    save,
    expectNewerFiles() {
      for (const answer of state.answers.values()) answer.isRead = false;
    },
  };
}
