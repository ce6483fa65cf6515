/** Helpers for drawing with WebGL. Matrices are lists of 16 numbers, column by column. */

export function makeProgram(gl, vertexCode, fragmentCode) {
  const program = gl.createProgram();
  for (const [type, code] of [
    [gl.VERTEX_SHADER, vertexCode],
    [gl.FRAGMENT_SHADER, fragmentCode],
  ]) {
    const shader = gl.createShader(type);
    gl.shaderSource(
      shader,
      `#version 300 es\nprecision highp float;\nprecision highp sampler2DArray;\nprecision highp sampler2DShadow;\n${code}`,
    );
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
    const shaders = gl.getAttachedShaders(program).map((shader) => gl.getShaderInfoLog(shader));
    throw new Error(`${gl.getProgramInfoLog(program)}\n${shaders.join('\n')}`);
  }
  return program;
}

/** Passes values to the shaders: numbers, vectors and matrices as arrays, and textures as `{ unit }`. */
export function setUniforms(gl, program, values) {
  for (const [name, value] of Object.entries(values)) {
    const location = gl.getUniformLocation(program, name);
    if (value.unit !== undefined) gl.uniform1i(location, value.unit);
    else if (value.length === 16) gl.uniformMatrix4fv(location, false, value);
    else if (value.length === 3) gl.uniform3fv(location, value);
    else if (value.length === 2) gl.uniform2fv(location, value);
    else gl.uniform1f(location, value);
  }
}

/** Creates a mesh. `numbers` has the attributes of one corner after another, `parts` the size of each attribute. */
export function makeMesh(gl, program, numbers, parts) {
  const array = gl.createVertexArray();
  gl.bindVertexArray(array);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array(numbers), gl.STATIC_DRAW);
  const stride = Object.values(parts).reduce((sum, size) => sum + size, 0);
  let offset = 0;
  for (const [name, size] of Object.entries(parts)) {
    const location = gl.getAttribLocation(program, name);
    if (location >= 0) {
      gl.enableVertexAttribArray(location);
      gl.vertexAttribPointer(location, size, gl.FLOAT, false, stride * 4, offset * 4);
    }
    offset += size;
  }
  return { array, count: numbers.length / stride };
}

export function makeTexture(gl, width, height, [inner, format, type], filter) {
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texImage2D(gl.TEXTURE_2D, 0, inner, width, height, 0, format, type, null);
  for (const side of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, side, filter);
  for (const side of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) {
    gl.texParameteri(gl.TEXTURE_2D, side, gl.CLAMP_TO_EDGE);
  }
  return texture;
}

export function makeFrame(gl, attachment, texture) {
  const frame = gl.createFramebuffer();
  gl.bindFramebuffer(gl.FRAMEBUFFER, frame);
  gl.framebufferTexture2D(gl.FRAMEBUFFER, attachment, gl.TEXTURE_2D, texture, 0);
  return frame;
}

export function multiply(a, b) {
  return Array.from({ length: 16 }, (_, index) => {
    const [column, row] = [index & ~3, index & 3];
    return [0, 1, 2, 3].reduce((sum, step) => sum + a[step * 4 + row] * b[column + step], 0);
  });
}

export function perspective(angle, aspect, near, far) {
  const scale = 1 / Math.tan(angle / 2);
  const depth = 1 / (near - far);
  return [
    scale / aspect,
    0,
    0,
    0,
    0,
    scale,
    0,
    0,
    0,
    0,
    (far + near) * depth,
    -1,
    0,
    0,
    2 * far * near * depth,
    0,
  ];
}

/** Returns a projection without perspective, for sunlight. `half` is half the width of the visible area. */
export function orthographic(half) {
  return [1 / half, 0, 0, 0, 0, 1 / half, 0, 0, 0, 0, -1 / (2 * half), 0, 0, 0, -1, 1];
}

export function lookAt(eye, target) {
  const back = normalize(eye.map((part, axis) => part - target[axis]));
  const right = normalize(cross([0, 1, 0], back));
  const up = cross(back, right);
  const rows = [right, up, back];
  const turned = [0, 1, 2].flatMap((axis) => [...rows.map((row) => row[axis]), 0]);
  return [...turned, ...rows.map((row) => -dot(row, eye)), 1];
}

export const normalize = (vector) => vector.map((part) => part / Math.hypot(...vector));
const dot = (a, b) => a.reduce((sum, part, axis) => sum + part * b[axis], 0);
const cross = (a, b) => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
