import { blockPicture } from '../shared/blocks.js';
import { makeFrame, makeTexture } from './gl.js';
import { KINDS } from './land.js';

/** Creates the buffers for the steps before the screen: the scene, its copy as a texture, and two for the glow. */
export function makeFrames(gl, width, height) {
  const inColours = [gl.RGBA8, gl.RGBA, gl.UNSIGNED_BYTE];
  const asPicture = (across, down) => {
    const picture = makeTexture(gl, across, down, inColours, gl.LINEAR);
    return { width: across, height: down, picture, frame: makeFrame(gl, gl.COLOR_ATTACHMENT0, picture) };
  };
  return {
    scene: { width, height, frame: makeSmoothFrame(gl, width, height) },
    flat: asPicture(width, height),
    glows: [asPicture(width / 4, height / 4), asPicture(width / 4, height / 4)],
  };
}

/** Creates the shadow map, which stores the distance from the sun to the nearest surfaces. */
export function makeShadows(gl, pixels) {
  const inDepth = [gl.DEPTH_COMPONENT24, gl.DEPTH_COMPONENT, gl.UNSIGNED_INT];
  const picture = makeTexture(gl, pixels, pixels, inDepth, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_COMPARE_MODE, gl.COMPARE_REF_TO_TEXTURE);
  return { width: pixels, height: pixels, picture, frame: makeFrame(gl, gl.DEPTH_ATTACHMENT, picture) };
}

/** Creates an antialiased framebuffer. WebGL supports this only for renderbuffers, not for textures. */
function makeSmoothFrame(gl, width, height) {
  const frame = gl.createFramebuffer();
  gl.bindFramebuffer(gl.FRAMEBUFFER, frame);
  for (const [attachment, format] of [
    [gl.COLOR_ATTACHMENT0, gl.RGBA8],
    [gl.DEPTH_ATTACHMENT, gl.DEPTH_COMPONENT24],
  ]) {
    const buffer = gl.createRenderbuffer();
    gl.bindRenderbuffer(gl.RENDERBUFFER, buffer);
    gl.renderbufferStorageMultisample(gl.RENDERBUFFER, 4, format, width, height);
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, attachment, gl.RENDERBUFFER, buffer);
  }
  return frame;
}

/** Creates a texture with a layer for each kind of block. The smallest mipmap is the plain colour of the block. */
export function makeBlockPictures(gl) {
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
