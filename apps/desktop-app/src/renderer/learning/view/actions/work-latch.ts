import { humanizeLearningError } from '../../learning-texts';
import type { LearningView } from '../learning-view';

/** Runs one job at a time, such as starting a mission or running its checks. */
export interface WorkLatch {
  /** Runs the job, or asks the student to wait if another one is running. Shows errors instead of throwing them. */
  runExclusive(job: () => Promise<void>): Promise<void>;
  /** Returns the answer. Throws if the student has signed out meanwhile, so that the job stops. */
  whileSignedIn<T>(answer: Promise<T>): Promise<T>;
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
    async runExclusive(job) {
      const locale = options.locale();
      if (state.busy) return view.showToast(STILL_WORKING[locale]);
      const { current: signal } = view.session;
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
    async whileSignedIn(answer) {
      const { current: signal } = view.session;
      const value = await answer;
      signal.throwIfAborted();
      return value;
    },
  };
}
