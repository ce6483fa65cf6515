import { humanizeLearningError } from '../../learning-texts';
import type { LearningView } from '../learning-view';

/** One job of the learning side at a time. */
export interface WorkLatch {
  /** Does the job, or says that another one is still running. */
  guarded(job: () => Promise<void>): Promise<void>;
  /** Waits for a job's answer; the job ends there when whoever has begun it is gone. */
  stillHere<T>(answer: Promise<T>): Promise<T>;
}

const STILL_WORKING = { ko: '잠시만요, 처리 중이에요.', en: 'One moment — still working.' };

export function createWorkLatch(view: LearningView): WorkLatch {
  const { state, options } = view;

  function setBusy(busy: boolean): void {
    state.busy = busy;
    view.showBusy();
    if (!busy && state.pendingTrigger) state.pendingTrigger.ariaBusy = null;
  }

  return {
    async guarded(job) {
      const locale = options.locale();
      if (state.busy) return view.showToast(STILL_WORKING[locale]);
      const { current: signal } = view.presence;
      setBusy(true);
      try {
        await job();
      } catch (error) {
        if (signal.aborted) return;
        const { text, resync } = humanizeLearningError(error, locale);
        view.showToast(text);
        if (!resync) return;
        await view.syncActive();
        if (state.active) view.showScreen('chat');
      } finally {
        if (!signal.aborted) setBusy(false);
      }
    },
    async stillHere(answer) {
      const { current: signal } = view.presence;
      const value = await answer;
      signal.throwIfAborted();
      return value;
    },
  };
}
