import { blockPicture } from '../shared/blocks.js';
import { both } from '../shared/lesson.js';
import { sentenceSwitches } from '../shared/sentences.js';
import {
  lookAt,
  makeFrame,
  makeMesh,
  makeProgram,
  makeTexture,
  multiply,
  normalize,
  orthographic,
  perspective,
  setUniforms,
} from './gl.js';
import { buildLand, KINDS, LAMP, LAND_PARTS, WATER_LEVEL } from './land.js';
import * as shaders from './shaders.js';

const WIDTH = 960;
const HEIGHT = 640;
const GLOW_WIDTH = WIDTH / 4;
const GLOW_HEIGHT = HEIGHT / 4;
const SHADOW_PIXELS = 1024;
/** How far from the middle shadows fall. */
const SHADOW_REACH = 16;
const VIEW_ANGLE = 0.85;
const DISTANCE = 21;
const MIDDLE = [0, 4.5, 0];
const SUN = normalize([-0.62, 0.42, 0.5]);
/** A switch takes this long, so that the eye can follow what changes. */
const FADE_MS = 250;

const SWITCHES = [
  {
    id: 'texturing',
    name: { ko: 'Texture (무늬)', en: 'Texture' },
    sentence: {
      ko: '잔디, 흙, 돌, 나무에 서로 다른 픽셀 무늬를 넣어 줘.',
      en: 'Give grass, dirt, stone and wood a pixel pattern each.',
    },
  },
  {
    id: 'lighting',
    name: { ko: 'Lighting (빛)', en: 'Lighting' },
    sentence: {
      ko: '해 질 녘처럼 낮은 데서 따뜻한 빛이 비치고, 빛을 등진 면은 어둡게 해 줘.',
      en: 'Let warm light come from low down, as in the evening, and keep the sides facing away dark.',
    },
  },
  {
    id: 'shadow',
    name: { ko: 'Shadow (그림자)', en: 'Shadow' },
    sentence: {
      ko: '나무와 블록의 그림자가 땅에 지게 해 줘.',
      en: 'Let trees and blocks cast shadows on the ground.',
    },
  },
  {
    id: 'fog',
    name: { ko: 'Fog (안개)', en: 'Fog' },
    sentence: {
      ko: '멀리 있는 것일수록 안개에 흐려지게 해 줘.',
      en: 'Let things fade into fog the farther away they are.',
    },
  },
  {
    id: 'sky',
    name: { ko: 'Sky (하늘)', en: 'Sky' },
    sentence: {
      ko: '하늘은 아래로 갈수록 노을빛이 되게 하고, 해와 네모난 구름을 띄워 줘.',
      en: 'Let the sky turn to sunset colours near the horizon, with a sun and square clouds.',
    },
  },
  {
    id: 'water',
    name: { ko: 'Water (물)', en: 'Water' },
    sentence: {
      ko: '물은 속이 비치고 하늘을 담으면서 잔잔하게 일렁이게 해 줘.',
      en: 'Make the water see-through, gently moving, and reflecting the sky.',
    },
  },
  {
    id: 'wind',
    name: { ko: 'Wind (바람)', en: 'Wind' },
    sentence: {
      ko: '나뭇잎이 바람에 살랑거리고 구름이 천천히 흘러가게 해 줘.',
      en: 'Let the leaves sway in the wind and the clouds drift slowly.',
    },
  },
  {
    id: 'bloom',
    name: { ko: 'Bloom (빛 번짐)', en: 'Bloom' },
    sentence: {
      ko: '마지막에 화면 전체를 후처리해서, 등불처럼 밝은 것이 부드럽게 번져 보이게 해 줘.',
      en: 'Add post-processing at the end, so that bright things like lamps get a soft glow.',
    },
  },
];

const canvas = document.getElementById('world');
const isOn = sentenceSwitches(SWITCHES);
const gl = Object.assign(canvas, { width: WIDTH, height: HEIGHT }).getContext('webgl2');
if (gl) showWorld();
else {
  const notice = Object.assign(document.createElement('p'), { className: 'card' });
  notice.append(
    both({
      ko: '이 컴퓨터에서는 3D 세상이 열리지 않아요. 스위치의 문장은 그대로 쓸 수 있어요.',
      en: 'The 3D world won’t open on this computer. You can still use the sentences of the switches.',
    }),
  );
  canvas.replaceWith(notice);
}

function showWorld() {
  const programs = {
    land: makeProgram(gl, shaders.LAND_VERTEX, shaders.LAND_FRAGMENT),
    shadow: makeProgram(gl, shaders.SHADOW_VERTEX, shaders.SHADOW_FRAGMENT),
    sky: makeProgram(gl, shaders.SKY_VERTEX, shaders.SKY_FRAGMENT),
    water: makeProgram(gl, shaders.WATER_VERTEX, shaders.WATER_FRAGMENT),
    glow: makeProgram(gl, shaders.PICTURE_VERTEX, shaders.GLOW_FRAGMENT),
    final: makeProgram(gl, shaders.PICTURE_VERTEX, shaders.FINAL_FRAGMENT),
  };
  const numbers = buildLand();
  const land = makeMesh(gl, programs.land, numbers, LAND_PARTS);
  const landInShadow = makeMesh(gl, programs.shadow, numbers, LAND_PARTS);
  const nothing = gl.createVertexArray();

  const inColours = [gl.RGBA8, gl.RGBA, gl.UNSIGNED_BYTE];
  const picture = makeTexture(gl, WIDTH, HEIGHT, inColours, gl.LINEAR);
  const pictureFrame = makeFrame(gl, gl.COLOR_ATTACHMENT0, picture);
  const glows = [0, 1].map(() => makeTexture(gl, GLOW_WIDTH, GLOW_HEIGHT, inColours, gl.LINEAR));
  const glowFrames = glows.map((texture) => makeFrame(gl, gl.COLOR_ATTACHMENT0, texture));
  const inDepth = [gl.DEPTH_COMPONENT24, gl.DEPTH_COMPONENT, gl.UNSIGNED_INT];
  const shadows = makeTexture(gl, SHADOW_PIXELS, SHADOW_PIXELS, inDepth, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_COMPARE_MODE, gl.COMPARE_REF_TO_TEXTURE);
  const shadowFrame = makeFrame(gl, gl.DEPTH_ATTACHMENT, shadows);
  const sceneFrame = makeSmoothFrame();
  const blocks = makeBlockPictures();

  const toLight = multiply(
    orthographic(SHADOW_REACH),
    lookAt(
      MIDDLE.map((part, axis) => part + SUN[axis] * SHADOW_REACH),
      MIDDLE,
    ),
  );
  const strength = Object.fromEntries(SWITCHES.map(({ id }) => [id, 0]));
  const view = watchView();
  let before = performance.now();

  function frame(now) {
    const step = (now - before) / FADE_MS;
    before = now;
    for (const { id } of SWITCHES) {
      strength[id] = Math.min(1, Math.max(0, strength[id] + (isOn[id] ? step : -step)));
    }
    draw(now / 1000);
    requestAnimationFrame(frame);
  }

  function draw(time) {
    const eye = view.eyeAt(time);
    const fromEye = lookAt(eye, MIDDLE);
    const toScreen = multiply(perspective(VIEW_ANGLE, WIDTH / HEIGHT, 0.5, 120), fromEye);
    const everywhere = { ...strength, time, eye, toScreen, toLight, sunDirection: SUN };
    const use = (program, frameToFill, width, height, values) => {
      gl.bindFramebuffer(gl.FRAMEBUFFER, frameToFill);
      gl.viewport(0, 0, width, height);
      gl.useProgram(program);
      setUniforms(gl, program, values);
    };
    const bind = (unit, texture, target = gl.TEXTURE_2D) => {
      gl.activeTexture(gl.TEXTURE0 + unit);
      gl.bindTexture(target, texture);
      return { unit };
    };

    gl.enable(gl.DEPTH_TEST);
    gl.enable(gl.CULL_FACE);
    use(programs.shadow, shadowFrame, SHADOW_PIXELS, SHADOW_PIXELS, { time, wind: strength.wind, toLight });
    gl.clear(gl.DEPTH_BUFFER_BIT);
    gl.bindVertexArray(landInShadow.array);
    gl.drawArrays(gl.TRIANGLES, 0, landInShadow.count);

    use(programs.land, sceneFrame, WIDTH, HEIGHT, {
      ...everywhere,
      blocks: bind(0, blocks, gl.TEXTURE_2D_ARRAY),
      shadows: bind(1, shadows),
      lamp: LAMP,
      lampLayer: KINDS.indexOf('lamp'),
    });
    gl.clear(gl.DEPTH_BUFFER_BIT);
    gl.bindVertexArray(land.array);
    gl.drawArrays(gl.TRIANGLES, 0, land.count);

    gl.disable(gl.CULL_FACE);
    gl.bindVertexArray(nothing);
    gl.depthFunc(gl.LEQUAL);
    use(programs.sky, sceneFrame, WIDTH, HEIGHT, { ...everywhere, ...raysOf(fromEye) });
    gl.drawArrays(gl.TRIANGLES, 0, 3);
    gl.enable(gl.BLEND);
    gl.blendFunc(gl.SRC_ALPHA, gl.ONE_MINUS_SRC_ALPHA);
    use(programs.water, sceneFrame, WIDTH, HEIGHT, { ...everywhere, level: WATER_LEVEL });
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    gl.disable(gl.BLEND);
    gl.disable(gl.DEPTH_TEST);

    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, sceneFrame);
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, pictureFrame);
    gl.blitFramebuffer(0, 0, WIDTH, HEIGHT, 0, 0, WIDTH, HEIGHT, gl.COLOR_BUFFER_BIT, gl.NEAREST);

    for (const [index, source, spread, threshold] of [
      [0, picture, [1 / GLOW_WIDTH, 0], 0.78],
      [1, glows[0], [0, 1 / GLOW_HEIGHT], 0],
    ]) {
      use(programs.glow, glowFrames[index], GLOW_WIDTH, GLOW_HEIGHT, {
        picture: bind(0, source),
        spread,
        threshold,
      });
      gl.drawArrays(gl.TRIANGLES, 0, 3);
    }
    use(programs.final, null, WIDTH, HEIGHT, {
      picture: bind(0, picture),
      glow: bind(1, glows[1]),
      bloom: strength.bloom,
    });
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  requestAnimationFrame(frame);
}

/** Its edges are smooth, which only a buffer can be that is no texture. */
function makeSmoothFrame() {
  const frame = gl.createFramebuffer();
  gl.bindFramebuffer(gl.FRAMEBUFFER, frame);
  for (const [attachment, format] of [
    [gl.COLOR_ATTACHMENT0, gl.RGBA8],
    [gl.DEPTH_ATTACHMENT, gl.DEPTH_COMPONENT24],
  ]) {
    const buffer = gl.createRenderbuffer();
    gl.bindRenderbuffer(gl.RENDERBUFFER, buffer);
    gl.renderbufferStorageMultisample(gl.RENDERBUFFER, 4, format, WIDTH, HEIGHT);
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, attachment, gl.RENDERBUFFER, buffer);
  }
  return frame;
}

/** One layer for each kind of block. The smallest size of a layer is its colour without the pattern. */
function makeBlockPictures() {
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D_ARRAY, texture);
  gl.texStorage3D(gl.TEXTURE_2D_ARRAY, 5, gl.RGBA8, 16, 16, KINDS.length);
  for (const [layer, kind] of KINDS.entries()) {
    const picture = blockPicture(kind);
    gl.texSubImage3D(gl.TEXTURE_2D_ARRAY, 0, 0, 0, layer, 16, 16, 1, gl.RGBA, gl.UNSIGNED_BYTE, picture);
  }
  gl.generateMipmap(gl.TEXTURE_2D_ARRAY);
  gl.texParameteri(gl.TEXTURE_2D_ARRAY, gl.TEXTURE_MAG_FILTER, gl.NEAREST);
  gl.texParameteri(gl.TEXTURE_2D_ARRAY, gl.TEXTURE_MIN_FILTER, gl.NEAREST_MIPMAP_LINEAR);
  return texture;
}

/** Where the middle of the picture looks, and how far its right and upper edge lie from there. */
function raysOf(fromEye) {
  const up = Math.tan(VIEW_ANGLE / 2);
  const row = (index, length) => [0, 4, 8].map((column) => fromEye[column + index] * length);
  return { across: row(0, (up * WIDTH) / HEIGHT), upward: row(1, up), forward: row(2, -1) };
}

/** Walks around the island by itself until the student takes over with the mouse or the arrow keys. */
function watchView() {
  let turn = 0.5;
  let height = 0.24;
  let isFree = true;

  function look(across, down) {
    isFree = false;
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
      const angle = turn + (isFree ? Math.sin(time * 0.15) * 0.4 : 0);
      const distance = DISTANCE * Math.cos(height);
      return [
        Math.sin(angle) * distance,
        MIDDLE[1] + DISTANCE * Math.sin(height),
        Math.cos(angle) * distance,
      ];
    },
  };
}
