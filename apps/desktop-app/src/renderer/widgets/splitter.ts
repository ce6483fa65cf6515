export interface SplitterOptions {
  splitter: HTMLElement;
  /** Returns the splitter's horizontal position in the window. */
  place(): number;
  /** Moves the splitter to `clientX`, or as close as the columns allow. */
  move(clientX: number): void;
  onEnd(): void;
}

const KEY_STEPS_PX: Readonly<Record<string, number>> = { ArrowLeft: -16, ArrowRight: 16 };

/** Lets the student resize two columns with the pointer or the arrow keys. */
export function wireSplitter({ splitter, place, move, onEnd }: SplitterOptions): void {
  const showDragging = (on: boolean) => {
    splitter.classList.toggle('dragging', on);
    document.body.classList.toggle('resizing-columns', on);
  };
  const updateAriaValue = () => {
    splitter.ariaValueNow = String(Math.round((place() / innerWidth) * 100));
  };
  splitter.tabIndex = 0;
  updateAriaValue();
  splitter.addEventListener('focus', updateAriaValue);
  splitter.addEventListener('keydown', (event) => {
    const step = KEY_STEPS_PX[event.key];
    if (step === undefined) return;
    event.preventDefault();
    move(place() + step);
    updateAriaValue();
    onEnd();
  });
  splitter.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    splitter.setPointerCapture(event.pointerId); // keeps following the pointer outside the window
    showDragging(true);
  });
  splitter.addEventListener('pointermove', (event) => {
    if (splitter.hasPointerCapture(event.pointerId)) move(event.clientX);
  });
  splitter.addEventListener('lostpointercapture', () => {
    showDragging(false);
    onEnd();
  });
}
