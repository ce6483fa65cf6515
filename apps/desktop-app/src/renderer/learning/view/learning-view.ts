import type { PageElements } from '../../elements';
import type { RenewableSignal } from '../../renewable-signal';
import type { Answers } from './answers';
import type { Drawing } from './drawing';
import type { MissionProgress } from './mission-progress';
import type { CapabilityViewOptions } from './options';
import type { StateLoader } from './state-loader';
import type { Toast } from './toast';
import type { ViewState } from './view-state';

/** The state of the course's views, and the functions that change and draw it. */
export interface LearningView extends Drawing, MissionProgress, StateLoader, Toast {
  state: ViewState;
  options: CapabilityViewOptions;
  el: PageElements;
  answers: Answers;
  /** Its signal aborts on sign-out, so that unfinished jobs do not continue for the next student. */
  session: RenewableSignal;
}
