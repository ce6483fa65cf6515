export interface SplitterOptions {
  splitter: HTMLElement;
  /** Where the line between the two columns stands in the window. */
  place(): number;
  /** Brings the line to that place, or as near to it as the columns allow. */
  move(clientX: number): void;
  onEnd(): void;
}

const KEY_STEPS_PX: Readonly<Record<string, number>> = { ArrowLeft: -16, ArrowRight: 16 };

/** Lets the student move the line between two columns, with the pointer or with the arrow keys. */
export function wireSplitter({ splitter, place, move, onEnd }: SplitterOptions): void {
  const showDragging = (on: boolean) => {
    splitter.classList.toggle('dragging', on);
    document.body.classList.toggle('resizing-columns', on);
  };
  const tellPlace = () => {
    splitter.ariaValueNow = String(Math.round((place() / innerWidth) * 100));
  };
  splitter.tabIndex = 0;
  tellPlace();
  splitter.addEventListener('focus', tellPlace);
  splitter.addEventListener('keydown', (event) => {
    const step = KEY_STEPS_PX[event.key];
    if (step === undefined) return;
    event.preventDefault();
    move(place() + step);
    tellPlace();
    onEnd();
  });
  splitter.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    splitter.setPointerCapture(event.pointerId); // also follows the pointer out of the window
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
