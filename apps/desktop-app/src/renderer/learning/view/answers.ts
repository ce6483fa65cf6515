import { answerBoxOf } from '../pack-catalogue';
import type { CapabilityViewOptions } from './options';
import type { ViewState } from './view-state';

/** What the student writes into the running mission's answer box, and the file that it becomes. */
export interface Answers {
  take(text: string): void;
  /** Fills the box from its file; `onRead` hears when it has something to show. */
  read(onRead: () => void): Promise<void>;
  /** Writes what was typed and not saved yet. */
  flush(): Promise<void>;
  /** The file's name, or nothing when it could not be written. */
  save(text: string): Promise<string | undefined>;
  /** Somebody else may have written into the files: a text that is saved is read anew. */
  expectNewerFiles(): void;
}

/** How long the change of files that follows a write is taken for the write itself. */
const OWN_WRITE_MS = 1_500;

export function createAnswers(state: ViewState, options: CapabilityViewOptions): Answers {
  const { bridge } = options;

  function running() {
    const { mission, missionRunId } = state.active ?? {};
    const file = mission && answerBoxOf(mission.id)?.file;
    return missionRunId && file ? { missionRunId, file } : undefined;
  }

  async function save(text: string): Promise<string | undefined> {
    const run = running();
    if (!run) return undefined;
    const answer = { text, isUnsaved: true, isRead: true };
    state.answers.set(run.missionRunId, answer);
    options.onAnswerSaving?.();
    state.ownWriteUntil = performance.now() + OWN_WRITE_MS;
    try {
      await bridge.learningSaveAnswer(run.file, text, run.missionRunId);
      answer.isUnsaved = false;
      return run.file;
    } catch {
      return undefined; // it stays unsaved, and is written with the next checks
    }
  }

  return {
    take(text) {
      const run = running();
      if (run) state.answers.set(run.missionRunId, { text, isUnsaved: true, isRead: true });
    },
    async read(onRead) {
      const run = running();
      const known = run && state.answers.get(run.missionRunId);
      if (!run || known?.isRead) return;
      const asked = { text: known?.text ?? '', isUnsaved: false, isRead: true };
      state.answers.set(run.missionRunId, asked);
      const file = await bridge.readWorkspaceFile(run.file).catch(() => undefined); // there is none yet
      if (state.answers.get(run.missionRunId) !== asked) return; // the student has begun to write
      if (state.active?.missionRunId !== run.missionRunId) {
        asked.isRead = false; // the file may have been another project's
        return;
      }
      if (!file?.content.trim()) return;
      asked.text = file.content.replace(/\r?\n$/, '');
      onRead();
    },
    async flush() {
      const run = running();
      const answer = run && state.answers.get(run.missionRunId);
      if (answer?.isUnsaved) await save(answer.text);
    },
    save,
    expectNewerFiles() {
      for (const answer of state.answers.values()) answer.isRead = answer.isUnsaved;
    },
  };
}
