/** The middle of the island, at which the camera looks. */
export const MIDDLE = [0, 4.5, 0];

const DISTANCE = 21;

/** Moves the camera by itself until the student takes over with the mouse or the arrow keys. */
export function watchView(canvas) {
  let turn = 0.5;
  let height = 0.24;
  let movesByItself = true;

  function look(across, down) {
    movesByItself = false;
    turn += across;
    height = Math.min(1.2, Math.max(0.12, height + down));
  }

  canvas.addEventListener('pointerdown', ({ pointerId }) => canvas.setPointerCapture(pointerId));
  canvas.addEventListener('pointermove', ({ buttons, movementX, movementY }) => {
    if (buttons > 0) look(movementX * 0.008, movementY * 0.006);
  });
  canvas.addEventListener('keydown', (event) => {
    const step = { ArrowLeft: [0.1, 0], ArrowRight: [-0.1, 0], ArrowUp: [0, 0.08], ArrowDown: [0, -0.08] }[
      event.key
    ];
    if (!step) return;
    event.preventDefault();
    look(...step);
  });

  return {
    eyeAt(time) {
      const angle = turn + (movesByItself ? Math.sin(time * 0.15) * 0.4 : 0);
      const distance = DISTANCE * Math.cos(height);
      return [
        Math.sin(angle) * distance,
        MIDDLE[1] + DISTANCE * Math.sin(height),
        Math.cos(angle) * distance,
      ];
    },
  };
}
