import { makeBlockPictures, makeFrames, makeShadows } from './frames.js';
import {
  lookAt,
  makeMesh,
  makeProgram,
  multiply,
  normalize,
  orthographic,
  perspective,
  setUniforms,
} from './gl.js';
import { buildLand, KINDS, LAMP, LAND_PARTS, WATER_LEVEL } from './land.js';
import * as shaders from './shaders.js';
import { MIDDLE } from './view.js';

const WIDTH = 960;
const HEIGHT = 640;
const VIEW_ANGLE = 0.85;
const SUN = normalize([-0.62, 0.42, 0.5]);
const SHADOW_PIXELS = 1024;
/** Shadows are drawn up to this distance from the middle. */
const SHADOW_REACH = 16;
/** Everything brighter than this glows. */
const BRIGHT = 0.78;

/** Draws the island in four steps: the shadow map, the scene, its glow, and the final picture on the screen. */
export function createDrawing(gl) {
  const programs = {
    shadow: makeProgram(gl, shaders.SHADOW_VERTEX, shaders.SHADOW_FRAGMENT),
    land: makeProgram(gl, shaders.LAND_VERTEX, shaders.LAND_FRAGMENT),
    sky: makeProgram(gl, shaders.SKY_VERTEX, shaders.SKY_FRAGMENT),
    water: makeProgram(gl, shaders.WATER_VERTEX, shaders.WATER_FRAGMENT),
    glow: makeProgram(gl, shaders.PICTURE_VERTEX, shaders.GLOW_FRAGMENT),
    final: makeProgram(gl, shaders.PICTURE_VERTEX, shaders.FINAL_FRAGMENT),
  };
  const numbers = buildLand();
  const land = makeMesh(gl, programs.land, numbers, LAND_PARTS);
  const landForSun = makeMesh(gl, programs.shadow, numbers, LAND_PARTS);
  /** Has no vertex data. Used for shapes whose corners the shader computes. */
  const noMesh = gl.createVertexArray();
  const blocks = makeBlockPictures(gl);
  const shadows = makeShadows(gl, SHADOW_PIXELS);
  const sunAt = MIDDLE.map((part, axis) => part + SUN[axis] * SHADOW_REACH);
  const toLight = multiply(orthographic(SHADOW_REACH), lookAt(sunAt, MIDDLE));
  let frames;
  setPixels(WIDTH, HEIGHT);

  function setPixels(width, height) {
    Object.assign(gl.canvas, { width, height });
    frames = { ...makeFrames(gl, width, height), screen: { width, height, frame: null } };
  }

  function drawInto({ frame, width, height }, program, values) {
    gl.bindFramebuffer(gl.FRAMEBUFFER, frame);
    gl.viewport(0, 0, width, height);
    gl.useProgram(program);
    setUniforms(gl, program, values);
  }

  function bind(unit, texture, target = gl.TEXTURE_2D) {
    gl.activeTexture(gl.TEXTURE0 + unit);
    gl.bindTexture(target, texture);
    return { unit };
  }

  function drawMesh({ array, count }) {
    gl.bindVertexArray(array);
    gl.drawArrays(gl.TRIANGLES, 0, count);
  }

  function drawScene(everywhere, fromEye) {
    drawInto(frames.scene, programs.land, {
      ...everywhere,
      blocks: bind(0, blocks, gl.TEXTURE_2D_ARRAY),
      shadows: bind(1, shadows.picture),
      lamp: LAMP,
      lampLayer: KINDS.indexOf('lamp'),
    });
    gl.clear(gl.DEPTH_BUFFER_BIT);
    drawMesh(land);
    gl.disable(gl.CULL_FACE);
    gl.bindVertexArray(noMesh);
    drawInto(frames.scene, programs.sky, { ...everywhere, ...raysOf(fromEye) });
    gl.drawArrays(gl.TRIANGLES, 0, 3);
    gl.enable(gl.BLEND);
    drawInto(frames.scene, programs.water, { ...everywhere, level: WATER_LEVEL });
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    gl.disable(gl.BLEND);
  }

  /** Antialiasing needs a renderbuffer, but the next steps can read only a texture. */
  function copySceneToPicture() {
    const { scene, flat } = frames;
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, scene.frame);
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, flat.frame);
    const whole = [0, 0, scene.width, scene.height];
    gl.blitFramebuffer(...whole, ...whole, gl.COLOR_BUFFER_BIT, gl.NEAREST);
  }

  function drawGlow([across, down]) {
    for (const [target, source, spread, threshold] of [
      [across, frames.flat, [1 / across.width, 0], BRIGHT],
      [down, across, [0, 1 / down.height], 0],
    ]) {
      drawInto(target, programs.glow, { picture: bind(0, source.picture), spread, threshold });
      gl.drawArrays(gl.TRIANGLES, 0, 3);
    }
  }

  return {
    /** `strength` maps each switch to a number from 0 (off) to 1 (on). */
    draw(eye, time, strength) {
      const fromEye = lookAt(eye, MIDDLE);
      const toScreen = multiply(perspective(VIEW_ANGLE, WIDTH / HEIGHT, 0.5, 120), fromEye);
      gl.enable(gl.DEPTH_TEST);
      gl.enable(gl.CULL_FACE);
      gl.depthFunc(gl.LEQUAL);
      gl.blendFunc(gl.SRC_ALPHA, gl.ONE_MINUS_SRC_ALPHA);

      if (strength.shadow > 0) {
        drawInto(shadows, programs.shadow, { time, wind: strength.wind, toLight });
        gl.clear(gl.DEPTH_BUFFER_BIT);
        drawMesh(landForSun);
      }
      drawScene({ ...strength, time, eye, toScreen, toLight, sunDirection: SUN }, fromEye);
      copySceneToPicture();

      gl.disable(gl.DEPTH_TEST);
      if (strength.bloom > 0) drawGlow(frames.glows);
      drawInto(frames.screen, programs.final, {
        picture: bind(0, frames.flat.picture),
        glow: bind(1, frames.glows[1].picture),
        bloom: strength.bloom,
      });
      gl.drawArrays(gl.TRIANGLES, 0, 3);
    },
    drawFewerPixels: () => setPixels(WIDTH / 2, HEIGHT / 2),
  };
}

/** Returns the camera's direction, and the vectors from the middle of the view to its right and upper edge. */
function raysOf(fromEye) {
  const up = Math.tan(VIEW_ANGLE / 2);
  const row = (index, length) => [0, 4, 8].map((column) => fromEye[column + index] * length);
  return { across: row(0, (up * WIDTH) / HEIGHT), upward: row(1, up), forward: row(2, -1) };
}
