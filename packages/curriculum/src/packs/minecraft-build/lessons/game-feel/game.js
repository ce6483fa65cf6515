import { BLOCKS, blockPicture } from '../shared/blocks.js';
import { sentenceSwitches } from '../shared/sentences.js';
import { play } from './sounds.js';

const CELL = 80;
const COLUMNS = 12;
const ROWS = 8;
/** Each digit is the hotbar slot of a block, each space is air. */
const LAND = [
  '            ',
  '            ',
  '         555',
  '          4 ',
  '  33      4 ',
  '111111111111',
  '222222223222',
  '333333333333',
];
const PLAYER_COLUMN = 5;
const GRAVITY = 40;
const JUMP_SPEED = 13;
const PIECES = 18;

const isOn = sentenceSwitches([
  {
    id: 'animation',
    name: { ko: 'Animation: 블록과 칸이 움직여요', en: 'Animation: blocks and slots move' },
    sentence: {
      ko: '블록을 놓으면 톡 커지면서 나타나고, 부수면 짧게 흔들리고, 고른 칸은 살짝 올라오게 해 줘.',
      en: 'Make placed blocks pop in, breaking blocks shake briefly, and the selected slot lift a little.',
    },
  },
  {
    id: 'particle',
    name: { ko: 'Particle: 조각이 튀어요', en: 'Particle: pieces fly out' },
    sentence: {
      ko: '블록을 부수면 작은 픽셀 조각이 튀었다가 0.5초쯤 뒤에 사라지게 해 줘.',
      en: 'When a block breaks, throw out small pixel pieces that vanish after about 0.5 seconds.',
    },
  },
  {
    id: 'sound',
    name: { ko: 'Sound: 소리가 나요', en: 'Sound: you can hear it' },
    sentence: {
      ko: '부술 때, 놓을 때, 점프할 때, 땅에 닿을 때 서로 다른 짧은 소리가 나게 해 줘.',
      en: 'Make a different short sound for breaking, placing, jumping and landing.',
    },
  },
  {
    id: 'camera',
    name: { ko: 'Camera: 땅에 닿으면 화면이 출렁여요', en: 'Camera: the view dips when you land' },
    sentence: {
      ko: '점프했다가 땅에 닿으면 화면이 살짝 내려갔다가 돌아오게 해 줘.',
      en: 'When I land after a jump, make the view dip slightly and come back.',
    },
  },
]);

const canvas = document.getElementById('game');
const context = canvas.getContext('2d');
context.imageSmoothingEnabled = false;
const pictures = BLOCKS.map(({ kind }) => blockPicture(kind));

const world = LAND.map((row) => [...row].map((sign) => Number(sign) - 1));
const player = { y: 5, speed: 0, landedAt: 0 };
const cursor = { x: 3, y: 5 };
let selected = 2;
let selectedAt = 0;
let dipAt = 0;
/** Placed and broken blocks that are still being animated. */
let changes = [];
let pieces = [];
let now = performance.now();

function breakBlock({ x, y }) {
  const block = world[y]?.[x] ?? -1;
  if (block < 0) return;
  world[y][x] = -1;
  if (isOn.animation) changes.push({ x, y, block, isNew: false, at: now });
  if (isOn.particle) pieces.push(...Array.from({ length: PIECES }, () => newPiece(x, y, block)));
  if (isOn.sound) play('break');
}

/** Places the selected block. If there is a block already, the new one goes on top. */
function placeBlock({ x, y }) {
  let free = y;
  while (world[free]?.[x] >= 0) free -= 1;
  if (free < 0 || isPlayer({ x, y: free })) return;
  world[free][x] = selected;
  if (isOn.animation) changes.push({ x, y: free, block: selected, isNew: true, at: now });
  if (isOn.sound) play('place');
}

function isPlayer({ x, y }) {
  return x === PLAYER_COLUMN && y < player.y && y >= player.y - 2;
}

function jump() {
  if (player.speed !== 0 || player.y !== groundBelow()) return;
  player.speed = -JUMP_SPEED;
  if (isOn.sound) play('jump');
}

function select(block) {
  selected = block;
  selectedAt = now;
  if (isOn.sound) play('pick');
}

function groundBelow() {
  const below = world.findIndex((row, y) => y >= Math.ceil(player.y - 0.01) && row[PLAYER_COLUMN] >= 0);
  return below < 0 ? ROWS : below;
}

function movePlayer(seconds) {
  const ground = groundBelow();
  player.speed += GRAVITY * seconds;
  player.y += player.speed * seconds;
  if (player.y < ground) return;
  if (player.speed > GRAVITY * seconds * 2) land();
  player.y = ground;
  player.speed = 0;
}

function land() {
  player.landedAt = now;
  if (isOn.camera) dipAt = now;
  if (isOn.sound) play('land');
}

function newPiece(x, y, block) {
  return {
    x: x + Math.random(),
    y: y + Math.random(),
    acrossSpeed: (Math.random() - 0.5) * 9,
    downSpeed: -Math.random() * 8,
    from: Math.floor(Math.random() * 12),
    block,
    at: now,
  };
}

function movePieces(seconds) {
  pieces = pieces.filter(({ at }) => now - at < 500);
  for (const piece of pieces) {
    piece.downSpeed += GRAVITY * 0.6 * seconds;
    piece.x += piece.acrossSpeed * seconds;
    piece.y += piece.downSpeed * seconds;
  }
}

function drawBlock(block, x, y, size = 1) {
  const edge = CELL * size;
  context.drawImage(pictures[block], (x + 0.5) * CELL - edge / 2, (y + 0.5) * CELL - edge / 2, edge, edge);
}

function drawWorld() {
  changes = changes.filter(({ at }) => now - at < 180);
  const arriving = new Set(changes.filter(({ isNew }) => isNew).map(({ x, y }) => `${x},${y}`));
  world.forEach((row, y) => {
    row.forEach((block, x) => {
      if (block >= 0 && !arriving.has(`${x},${y}`)) drawBlock(block, x, y);
    });
  });
  for (const { x, y, block, isNew, at } of changes) {
    const progress = (now - at) / 180;
    if (isNew) drawBlock(block, x, y, 0.3 + 0.7 * progress + 0.35 * Math.sin(progress * Math.PI));
    else drawBlock(block, x + Math.sin(progress * 20) * 0.1, y, 1 - progress * 0.4);
  }
  for (const { x, y, from, block } of pieces) {
    context.drawImage(pictures[block], from, from, 3, 3, x * CELL, y * CELL, 14, 14);
  }
}

/** Draws the player as three boxes, which get squashed on landing when Animation is on. */
function drawPlayer() {
  const sinceLanding = Math.min(1, (now - player.landedAt) / 180);
  const squash = isOn.animation ? 1 - 0.25 * Math.sin(sinceLanding * Math.PI) : 1;
  const stretch = isOn.animation && player.speed < 0 ? 1.12 : 1;
  context.save();
  context.translate((PLAYER_COLUMN + 0.5) * CELL, player.y * CELL);
  context.scale(1 / (squash * stretch), squash * stretch);
  for (const [colour, left, top, width, height] of [
    ['#2f4fa8', -20, -56, 40, 56],
    ['#2a9d9d', -24, -106, 48, 54],
    ['#c98f6b', -22, -148, 44, 44],
    ['#4a2f1d', -22, -148, 44, 14],
    ['#ffffff', 4, -126, 14, 8],
    ['#3b3b9a', 11, -126, 7, 8],
  ]) {
    context.fillStyle = colour;
    context.fillRect(left, top, width, height);
  }
  context.restore();
}

function drawCursor() {
  context.strokeStyle = '#1a1c1f';
  context.lineWidth = 4;
  context.strokeRect(cursor.x * CELL + 2, cursor.y * CELL + 2, CELL - 4, CELL - 4);
}

function drawHotbar() {
  const size = 64;
  const left = (canvas.width - size * BLOCKS.length) / 2;
  BLOCKS.forEach((_, block) => {
    const isSelected = block === selected;
    const lift = isOn.animation && isSelected ? 16 * Math.min(1, (now - selectedAt) / 100) : 0;
    const [x, y] = [left + block * size, canvas.height - size - 12 - lift];
    context.drawImage(pictures[block], x + 4, y + 4, size - 8, size - 8);
    context.strokeStyle = isSelected ? '#ffffff' : '#1a1c1f';
    context.lineWidth = isSelected ? 6 : 4;
    context.strokeRect(x + 4, y + 4, size - 8, size - 8);
  });
}

function draw() {
  const sinceDip = (now - dipAt) / 260;
  const dip = sinceDip < 1 ? Math.sin(sinceDip * Math.PI) * 22 : 0;
  const sky = context.createLinearGradient(0, 0, 0, canvas.height);
  sky.addColorStop(0, '#8cc4f0');
  sky.addColorStop(1, '#dff0fa');
  context.fillStyle = sky;
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.save();
  context.translate(0, -dip);
  drawWorld();
  drawPlayer();
  drawCursor();
  context.restore();
  drawHotbar();
}

function frame(time) {
  const seconds = Math.min(0.05, Math.max(0, time - now) / 1000);
  now = time;
  movePlayer(seconds);
  movePieces(seconds);
  draw();
  requestAnimationFrame(frame);
}

function pointAt({ offsetX, offsetY }) {
  const scale = canvas.width / canvas.clientWidth / CELL;
  cursor.x = Math.min(COLUMNS - 1, Math.max(0, Math.floor(offsetX * scale)));
  cursor.y = Math.min(ROWS - 1, Math.max(0, Math.floor(offsetY * scale)));
}

canvas.addEventListener('pointermove', pointAt);
canvas.addEventListener('click', (event) => {
  pointAt(event);
  if (isPlayer(cursor)) jump();
  else breakBlock(cursor);
});
canvas.addEventListener('contextmenu', (event) => {
  event.preventDefault();
  pointAt(event);
  placeBlock(cursor);
});

const STEPS = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] };

canvas.addEventListener('keydown', (event) => {
  const step = STEPS[event.key];
  if (step) {
    event.preventDefault();
    cursor.x = Math.min(COLUMNS - 1, Math.max(0, cursor.x + step[0]));
    cursor.y = Math.min(ROWS - 1, Math.max(0, cursor.y + step[1]));
  } else if (event.key === 'Enter') (event.shiftKey ? placeBlock : breakBlock)(cursor);
});

document.addEventListener('keydown', (event) => {
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  if (BLOCKS[Number(event.key) - 1]) select(Number(event.key) - 1);
  // If a switch or a button has the focus, space presses it instead of jumping.
  if (event.key !== ' ' || event.target.closest('input, button')) return;
  event.preventDefault();
  jump();
});

requestAnimationFrame(frame);
