import type { Translate } from '../page';

/** The line above the composer with the agent's current step, the elapsed time and a Stop button. */
export interface ActivityLine {
  readonly visible: boolean;
  readonly label: string;
  readonly elapsedText: string;
  /** Shows the line and starts its clock. Does nothing if the line is already visible. */
  show(): void;
  hide(): void;
  /** Ignored while the line is hidden. */
  setLabel(label: string): void;
  setRevealable(on: boolean): void;
}

export interface ActivityLineOptions {
  root: HTMLElement;
  text: HTMLElement;
  elapsed: HTMLElement;
  details: HTMLElement;
  stop: HTMLElement;
  t: Translate;
  now?: () => number;
  onStop: () => void;
  onReveal: () => void;
  onTick: () => void;
}

const TICK_MS = 250;

export function createActivityLine(options: ActivityLineOptions): ActivityLine {
  const { root, text, elapsed, details, stop, t, now = Date.now, onStop, onReveal, onTick } = options;
  let startedAt: number | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;

  const elapsedText = () => formatElapsed(t, startedAt === undefined ? 0 : now() - startedAt);

  function tick() {
    elapsed.textContent = elapsedText();
    onTick();
  }

  details.addEventListener('click', onReveal);
  stop.addEventListener('click', onStop);

  return {
    get visible() {
      return !root.hidden;
    },
    get label() {
      return text.textContent;
    },
    get elapsedText() {
      return elapsedText();
    },
    show() {
      if (!root.hidden) return;
      root.hidden = false;
      details.hidden = true;
      text.textContent = t('turn.working');
      startedAt = now();
      elapsed.textContent = elapsedText();
      clearInterval(timer);
      timer = setInterval(tick, TICK_MS);
    },
    hide() {
      root.hidden = true;
      details.hidden = true;
      startedAt = undefined;
      clearInterval(timer);
    },
    setLabel(label) {
      // Each piece of a streamed answer sets the same label again. Only a change has to update the page.
      if (!root.hidden && text.textContent !== label) text.textContent = label;
    },
    setRevealable(on) {
      details.hidden = !on;
    },
  };
}

function formatElapsed(t: Translate, elapsedMs: number): string {
  const seconds = Math.floor(elapsedMs / 1000);
  if (seconds < 60) return t('time.seconds', { sec: seconds });
  return t('time.minutesSeconds', { min: Math.floor(seconds / 60), sec: seconds % 60 });
}
