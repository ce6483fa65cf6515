/** Draws the blocks of the building lessons as small pictures, so that the lessons need no image files. */

const PIXELS = 16;
const SOIL = [134, 96, 67];
const GRASS = [96, 158, 58];

const COLOUR_AT = {
  grass: (x, y) => (y < 4 + ((x * 5) % 3) ? GRASS : SOIL),
  dirt: () => SOIL,
  stone: (x, y) => ((x + 3 * y) % 11 < 2 ? [104, 106, 110] : [134, 136, 140]),
  wood: (x) => (x % 4 === 0 ? [92, 66, 38] : [128, 96, 58]),
  leaves: (x, y) => ((x * y) % 7 === 3 ? [40, 84, 34] : [62, 122, 48]),
  lawn: () => GRASS,
  sand: () => [214, 196, 138],
  lamp: (x, y) => (Math.min(x, y, 15 - x, 15 - y) < 1 ? [120, 84, 40] : [255, 214, 120]),
};

/** The blocks in the hotbar, from slot 1 to 5. */
export const BLOCKS = [
  { kind: 'grass', name: { ko: '잔디', en: 'Grass' } },
  { kind: 'dirt', name: { ko: '흙', en: 'Dirt' } },
  { kind: 'stone', name: { ko: '돌', en: 'Stone' } },
  { kind: 'wood', name: { ko: '나무', en: 'Wood' } },
  { kind: 'leaves', name: { ko: '나뭇잎', en: 'Leaves' } },
];

export function blockPicture(kind) {
  const canvas = Object.assign(document.createElement('canvas'), { width: PIXELS, height: PIXELS });
  const context = canvas.getContext('2d');
  for (let pixel = 0; pixel < PIXELS * PIXELS; pixel += 1) {
    const [x, y] = [pixel % PIXELS, Math.floor(pixel / PIXELS)];
    const light = 0.86 + 0.28 * grain(x, y);
    context.fillStyle = `rgb(${COLOUR_AT[kind](x, y).map((part) => part * light)})`;
    context.fillRect(x, y, 1, 1);
  }
  return canvas;
}

/** Returns a number from 0 to 1, always the same for a pixel, so that redrawn blocks don't flicker. */
function grain(x, y) {
  const wave = Math.sin(x * 12.9898 + y * 78.233) * 43758.5453;
  return wave - Math.floor(wave);
}
