/** A small island of blocks in a lake, with mountains around it, as triangles. */

export const KINDS = ['grass', 'lawn', 'dirt', 'stone', 'wood', 'leaves', 'sand', 'lamp'];
export const LAMP = [3.5, 6.5, 3.5];
export const WATER_LEVEL = 1.7;

/** How far the land reaches from the middle, in blocks. */
const REACH = 34;

const SIDES = [
  {
    normal: [0, 1, 0],
    corners: [
      [0, 1, 1],
      [1, 1, 1],
      [1, 1, 0],
      [0, 1, 0],
    ],
  },
  {
    normal: [0, -1, 0],
    corners: [
      [0, 0, 0],
      [1, 0, 0],
      [1, 0, 1],
      [0, 0, 1],
    ],
  },
  {
    normal: [1, 0, 0],
    corners: [
      [1, 0, 1],
      [1, 0, 0],
      [1, 1, 0],
      [1, 1, 1],
    ],
  },
  {
    normal: [-1, 0, 0],
    corners: [
      [0, 0, 0],
      [0, 0, 1],
      [0, 1, 1],
      [0, 1, 0],
    ],
  },
  {
    normal: [0, 0, 1],
    corners: [
      [0, 0, 1],
      [1, 0, 1],
      [1, 1, 1],
      [0, 1, 1],
    ],
  },
  {
    normal: [0, 0, -1],
    corners: [
      [1, 0, 0],
      [0, 0, 0],
      [0, 1, 0],
      [1, 1, 0],
    ],
  },
];
const PICTURE_CORNERS = [
  [0, 1],
  [1, 1],
  [1, 0],
  [0, 0],
];
const TWO_TRIANGLES = [0, 1, 2, 0, 2, 3];

export const LAND_PARTS = { position: 3, normal: 3, picture: 3, sway: 1 };

/** Returns the attributes in `LAND_PARTS` for each corner of each visible face, as one list of numbers. */
export function buildLand() {
  const blocks = layBlocks();
  const numbers = [];
  for (const [key, kind] of blocks) {
    const place = key.split(',').map(Number);
    for (const { normal, corners } of SIDES) {
      const isHidden = blocks.has(place.map((part, axis) => part + normal[axis]).join());
      if (isHidden || place[1] + normal[1] < 0) continue;
      const layer = KINDS.indexOf(kind === 'grass' && normal[1] > 0 ? 'lawn' : kind);
      for (const corner of TWO_TRIANGLES) {
        const position = corners[corner].map((part, axis) => part + place[axis]);
        numbers.push(...position, ...normal, ...PICTURE_CORNERS[corner], layer, kind === 'leaves' ? 1 : 0);
      }
    }
  }
  return numbers;
}

function layBlocks() {
  const blocks = new Map();
  const put = (x, y, z, kind) => blocks.set(`${x},${y},${z}`, kind);

  for (let x = -REACH; x < REACH; x += 1) {
    for (let z = -REACH; z < REACH; z += 1) {
      const top = heightAt(x, z);
      for (let y = 0; y <= top; y += 1) put(x, y, z, kindAt(y, top));
    }
  }
  for (const [x, z, trunk] of [
    [-4, -2, 4],
    [1, -5, 3],
    [-2, 5, 3],
    [6, -1, 3],
  ]) {
    const ground = heightAt(x, z);
    for (let y = 1; y <= trunk; y += 1) put(x, ground + y, z, 'wood');
    for (let across = -2; across <= 2; across += 1) {
      for (let along = -2; along <= 2; along += 1) {
        const isCorner = Math.abs(across * along) === 4;
        if (!isCorner) put(x + across, ground + trunk + 1, z + along, 'leaves');
        if (Math.abs(across) + Math.abs(along) < 2) put(x + across, ground + trunk + 2, z + along, 'leaves');
      }
    }
  }
  const [x, y, z] = LAMP.map(Math.floor);
  for (let post = heightAt(x, z) + 1; post < y; post += 1) put(x, post, z, 'wood');
  put(x, y, z, 'lamp');
  return blocks;
}

function heightAt(x, z) {
  const distance = Math.hypot(x, z);
  const bumps = Math.sin(x * 0.55) * Math.cos(z * 0.45) + 0.6 * Math.sin(x * 0.21 + z * 0.33);
  const island = 5 - distance * 0.42 + bumps * 0.9;
  const mountains = (distance - 24) * 0.6 + bumps * 2.2;
  return Math.max(0, Math.min(9, Math.floor(Math.max(island, mountains))));
}

function kindAt(y, top) {
  if (top > 5) return 'stone';
  if (top < 2) return 'sand';
  if (y === top) return 'grass';
  return y < top - 2 ? 'stone' : 'dirt';
}
