const WISHES_LINE = /const WISHES = '([a-z ]*)';/;

/** Returns the line of the game's script that lists its extra features. */
export function wishesLine(wishes: string[]): string {
  return `const WISHES = '${wishes.join(' ')}';`;
}

/** Returns the game's extra features, or undefined if `makeWorld` did not make the page. */
export function readWishes(page: string): string[] | undefined {
  return WISHES_LINE.exec(page)?.[1]?.split(' ').filter(Boolean);
}

/** Returns a 3D block game as a single page that works offline. */
export function makeWorld(wishes: string[], help: string): string {
  return `<!doctype html>
<meta charset="utf-8">
<title>Block world</title>
<style>
  body { margin: 0; height: 100vh; overflow: hidden; background: #171717; color: #fff; font: 15px/1.5 sans-serif; text-shadow: 0 1px 2px #000; }
  canvas { width: 100%; height: 100%; image-rendering: pixelated; }
  #aim, #help, #blocks { position: fixed; pointer-events: none; }
  #aim { left: 50%; top: 50%; translate: -50% -50%; font-size: 24px; }
  #help { left: 16px; top: 12px; margin: 0; max-width: 32em; }
  #blocks { left: 50%; bottom: 16px; translate: -50%; display: flex; gap: 6px; }
  #blocks span { width: 36px; height: 36px; border: 3px solid #0008; padding-left: 4px; }
  #blocks .chosen { border-color: #fff; }
</style>
<canvas></canvas>
<span id="aim">+</span>
<p id="help">${help}</p>
<div id="blocks"></div>
<script>
  ${wishesLine(wishes)}
  const COLOURS = {
    grass: [93, 166, 70], dirt: [138, 90, 59], stone: [140, 140, 140], wood: [120, 84, 46], leaves: [50, 120, 52],
    sand: [222, 204, 140], brick: [170, 74, 60], snow: [238, 243, 248], gold: [240, 196, 60],
  };
  const KINDS = [null, ...Object.keys(COLOURS)];
  const has = (wish) => WISHES.split(' ').includes(wish);
  const CHOICE = ['grass', 'dirt', 'stone', ...KINDS.slice(4).filter(has)];
  const SKY = has('night') ? [16, 20, 46] : [138, 184, 255];
  const LIGHT = has('night') ? 0.45 : 1;
  const SIZE = 32;
  const HEIGHT = 20;
  const SIGHT = 28;
  const REACH = 8;

  const world = new Uint8Array(SIZE * SIZE * HEIGHT);
  const indexOf = (x, y, z) =>
    x < 0 || y < 0 || z < 0 || x >= SIZE || y >= HEIGHT || z >= SIZE ? -1 : (y * SIZE + z) * SIZE + x;
  const blockAt = (x, y, z) => world[indexOf(Math.floor(x), Math.floor(y), Math.floor(z))] ?? 0;
  for (let x = 0; x < SIZE; x += 1) {
    for (let z = 0; z < SIZE; z += 1) {
      const top = Math.round(7 + 1.5 * Math.sin(x / 5) + 1.5 * Math.cos(z / 6));
      for (let y = 0; y <= top; y += 1) {
        world[indexOf(x, y, z)] = KINDS.indexOf(y === top ? 'grass' : y > top - 3 ? 'dirt' : 'stone');
      }
    }
  }

  const player = { x: 16.5, y: 11, z: 16.5, fall: 0, turn: 3.9, tilt: -0.35 };
  const keys = new Set();
  let chosen = 0;

  const isStuck = (x, y, z) =>
    [-0.3, 0.3].some((dx) => [-0.3, 0.3].some((dz) => [0, 0.9, 1.7].some((dy) => blockAt(x + dx, y + dy, z + dz))));

  function walk(seconds) {
    const ahead = keys.has('KeyW') - keys.has('KeyS');
    const aside = keys.has('KeyD') - keys.has('KeyA');
    const pace = (has('faster') ? 8 : 4.5) * seconds;
    const x = player.x + (Math.sin(player.turn) * ahead + Math.cos(player.turn) * aside) * pace;
    const z = player.z + (Math.cos(player.turn) * ahead - Math.sin(player.turn) * aside) * pace;
    if (x > 0.5 && x < SIZE - 0.5 && !isStuck(x, player.y, player.z)) player.x = x;
    if (z > 0.5 && z < SIZE - 0.5 && !isStuck(player.x, player.y, z)) player.z = z;

    player.fall += 22 * seconds;
    if (isStuck(player.x, player.y - player.fall * seconds, player.z)) {
      const isStanding = player.fall > 0;
      player.fall = isStanding && keys.has('Space') ? (has('higher') ? -11 : -7.5) : 0;
    }
    player.y -= player.fall * seconds;
    if (player.y < -9) player.y = HEIGHT;
  }

  /** Follows a line of sight from block to block. \`seen\` then holds what it met, and the free place before it. */
  const seen = { kind: 0, distance: 0, side: 0, at: -1, before: -1 };
  function look(dx, dy, dz, reach) {
    const from = { x: player.x, y: player.y + 1.6, z: player.z };
    let [x, y, z] = [Math.floor(from.x), Math.floor(from.y), Math.floor(from.z)];
    const [perX, perY, perZ] = [Math.abs(1 / dx), Math.abs(1 / dy), Math.abs(1 / dz)];
    let nextX = (dx > 0 ? x + 1 - from.x : from.x - x) * perX;
    let nextY = (dy > 0 ? y + 1 - from.y : from.y - y) * perY;
    let nextZ = (dz > 0 ? z + 1 - from.z : from.z - z) * perZ;
    seen.at = indexOf(x, y, z);
    for (;;) {
      seen.before = seen.at;
      if (nextX < nextY && nextX < nextZ) {
        [seen.distance, seen.side] = [nextX, 0];
        x += Math.sign(dx);
        nextX += perX;
      } else if (nextY < nextZ) {
        [seen.distance, seen.side] = [nextY, 1];
        y += Math.sign(dy);
        nextY += perY;
      } else {
        [seen.distance, seen.side] = [nextZ, 2];
        z += Math.sign(dz);
        nextZ += perZ;
      }
      if (seen.distance > reach) return false;
      seen.at = indexOf(x, y, z);
      seen.kind = world[seen.at] ?? 0;
      if (seen.kind) return true;
    }
  }

  const canvas = document.querySelector('canvas');
  const pen = canvas.getContext('2d');
  const PIXELS = 36000;
  let picture;
  function fitWindow() {
    canvas.width = Math.round(Math.sqrt((PIXELS * innerWidth) / innerHeight)) || 1;
    canvas.height = Math.round(PIXELS / canvas.width);
    picture = pen.createImageData(canvas.width, canvas.height);
  }
  const SHADES = [0.8, 1, 0.65];

  /** Spots that always look the same at the same place. */
  function grainAt(x, y, z) {
    const spot =
      Math.imul(Math.floor(x * 8), 374761393) ^ Math.imul(Math.floor(y * 8), 668265263) ^ Math.imul(Math.floor(z * 8), 951274213);
    return Math.imul(spot ^ (spot >>> 13), 1274126177) >>> 28;
  }

  function draw() {
    const { width, height } = canvas;
    const zoom = 1.8 / Math.max(width, height);
    const [sinTurn, cosTurn] = [Math.sin(player.turn), Math.cos(player.turn)];
    const [sinTilt, cosTilt] = [Math.sin(player.tilt), Math.cos(player.tilt)];
    for (let pixel = 0; pixel < width * height; pixel += 1) {
      const right = ((pixel % width) - width / 2) * zoom;
      const up = (height / 2 - Math.floor(pixel / width)) * zoom;
      const ahead = cosTilt - up * sinTilt;
      const dx = sinTurn * ahead + cosTurn * right;
      const dy = sinTilt + up * cosTilt;
      const dz = cosTurn * ahead - sinTurn * right;
      let colour = SKY;
      let light = 1;
      let fog = 0;
      if (look(dx, dy, dz, SIGHT)) {
        const far = seen.distance + 0.001;
        const grain = grainAt(player.x + dx * far, player.y + 1.6 + dy * far, player.z + dz * far);
        colour = COLOURS[KINDS[seen.kind]];
        light = SHADES[seen.side] * LIGHT * (0.84 + grain / 50);
        fog = (seen.distance / SIGHT) ** 2;
      }
      for (let part = 0; part < 3; part += 1) {
        picture.data[pixel * 4 + part] = colour[part] * light * (1 - fog) + SKY[part] * fog;
      }
      picture.data[pixel * 4 + 3] = 255;
    }
    pen.putImageData(picture, 0, 0);
  }

  function choose(number) {
    if (!CHOICE[number]) return;
    chosen = number;
    document.querySelector('#blocks').replaceChildren(
      ...CHOICE.map((block, index) => {
        const slot = document.createElement('span');
        slot.textContent = index + 1;
        slot.style.background = \`rgb(\${COLOURS[block]})\`;
        slot.classList.toggle('chosen', index === chosen);
        return slot;
      }),
    );
  }

  addEventListener('keydown', (event) => {
    keys.add(event.code);
    if (event.code === 'Space') event.preventDefault();
    if (event.code.startsWith('Digit')) choose(Number(event.key) - 1);
  });
  addEventListener('keyup', (event) => keys.delete(event.code));
  addEventListener('blur', () => keys.clear());
  canvas.addEventListener('mousemove', (event) => {
    player.turn += event.movementX / 300;
    player.tilt = Math.max(-1.5, Math.min(1.5, player.tilt - event.movementY / 300));
  });
  canvas.addEventListener('contextmenu', (event) => event.preventDefault());
  canvas.addEventListener('mousedown', (event) => {
    // Where the mouse cannot be held, the game is played with a free one.
    Promise.resolve(canvas.requestPointerLock?.()).catch(() => {});
    const level = Math.cos(player.tilt);
    if (!look(Math.sin(player.turn) * level, Math.sin(player.tilt), Math.cos(player.turn) * level, REACH)) return;
    if (event.button === 0) world[seen.at] = 0;
    if (event.button !== 2 || seen.before < 0) return;
    const { before } = seen;
    world[before] = KINDS.indexOf(CHOICE[chosen]);
    if (isStuck(player.x, player.y, player.z)) world[before] = 0;
  });

  addEventListener('resize', fitWindow);
  fitWindow();
  choose(0);
  let last = performance.now();
  requestAnimationFrame(function frame(now) {
    walk(Math.min((now - last) / 1000, 0.05));
    last = now;
    draw();
    requestAnimationFrame(frame);
  });
</script>
`;
}
