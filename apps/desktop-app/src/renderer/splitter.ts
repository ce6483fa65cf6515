/** Lets the student drag the line between two columns; `onMove` gets the pointer's place in the window. */
export function wireSplitter(
  splitter: HTMLElement,
  onMove: (clientX: number) => void,
  onEnd: () => void,
): void {
  const showDragging = (on: boolean) => {
    splitter.classList.toggle('dragging', on);
    document.body.classList.toggle('resizing-columns', on);
  };
  splitter.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    splitter.setPointerCapture(event.pointerId); // also follows the pointer out of the window
    showDragging(true);
  });
  splitter.addEventListener('pointermove', (event) => {
    if (splitter.hasPointerCapture(event.pointerId)) onMove(event.clientX);
  });
  splitter.addEventListener('lostpointercapture', () => {
    showDragging(false);
    onEnd();
  });
}
