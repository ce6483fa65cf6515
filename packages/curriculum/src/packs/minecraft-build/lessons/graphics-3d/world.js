import { both } from '../shared/lesson.js';
import { sentenceSwitches } from '../shared/sentences.js';
import { createDrawing } from './drawing.js';
import { SWITCHES } from './switches.js';
import { watchView } from './view.js';

/** How long an effect takes to fade in or out, so that the eye can follow. */
const FADE_MS = 250;
/** If frames take longer than this, the page draws fewer pixels from then on. */
const SLOW_FRAME_MS = 50;
const FRAMES_TO_JUDGE = 5;

const canvas = document.getElementById('world');
const isOn = sentenceSwitches(SWITCHES);
const gl = canvas.getContext('webgl2');

if (gl) showWorld();
else {
  const notice = Object.assign(document.createElement('p'), { className: 'card' });
  notice.append(
    both({
      ko: '이 컴퓨터에서는 3D 세상이 열리지 않아요. 스위치의 문장은 그대로 쓸 수 있어요.',
      en: 'The 3D world won’t open on this computer. You can still use the sentences from the switches.',
    }),
  );
  canvas.replaceWith(notice);
}

function showWorld() {
  const drawing = createDrawing(gl);
  const view = watchView(canvas);
  const strength = Object.fromEntries(SWITCHES.map(({ id }) => [id, 0]));
  let before = performance.now();
  let slowFrames = 0;

  function frame(now) {
    const passed = now - before;
    before = now;
    for (const { id } of SWITCHES) {
      const step = (isOn[id] ? passed : -passed) / FADE_MS;
      strength[id] = Math.min(1, Math.max(0, strength[id] + step));
    }
    drawing.draw(view.eyeAt(now / 1000), now / 1000, strength);

    slowFrames = passed > SLOW_FRAME_MS ? slowFrames + 1 : 0;
    if (slowFrames === FRAMES_TO_JUDGE) drawing.drawFewerPixels();
    requestAnimationFrame(frame);
  }

  requestAnimationFrame(frame);
}
