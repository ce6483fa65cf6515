import type { PageElements } from '../../elements';
import type { RenewableSignal } from '../../renewable-signal';
import type { Answers } from './answers';
import type { Drawing } from './drawing';
import type { MissionProgress } from './mission-progress';
import type { CapabilityViewOptions } from './options';
import type { Sync } from './sync';
import type { Toast } from './toast';
import type { ViewState } from './view-state';

/** The one record of the learning side, and all that can be done with it. */
export interface LearningView extends Drawing, MissionProgress, Sync, Toast {
  state: ViewState;
  options: CapabilityViewOptions;
  el: PageElements;
  answers: Answers;
  /** Its signal ends when the person signs out: what was begun for them does not go on for the next. */
  presence: RenewableSignal;
}
