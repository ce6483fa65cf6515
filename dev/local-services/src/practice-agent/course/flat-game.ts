/** The game that a one-sentence request yields: it works, but leaves much to be desired. */
export const FLAT_GAME = `<!doctype html>
<meta charset="utf-8">
<title>Blocks</title>
<style>
  body { margin: 0; height: 100vh; display: grid; place-items: center; background: #171717; }
  canvas { width: min(100vw, 170vh); image-rendering: pixelated; }
</style>
<canvas width="480" height="280"></canvas>
<script>
  const SIZE = 20;
  const COLUMNS = 24;
  const ROWS = 14;
  const COLOURS = { grass: '#5da646', dirt: '#8a5a3b', stone: '#8c8c8c' };
  const canvas = document.querySelector('canvas');
  const pen = canvas.getContext('2d');

  const groundAt = (column) => Math.round(8 + Math.sin(column / 3) * 1.6);
  const world = Array.from({ length: ROWS }, (_, row) =>
    Array.from({ length: COLUMNS }, (_, column) => {
      const depth = row - groundAt(column);
      return depth < 0 ? null : depth === 0 ? 'grass' : depth < 3 ? 'dirt' : 'stone';
    }),
  );
  const player = { x: 3.2, y: 3, fall: 0 };
  const keys = new Set();

  const isSolid = (x, y) => x < 0 || x >= COLUMNS || y >= ROWS || Boolean(world[Math.floor(y)]?.[Math.floor(x)]);
  const isStuck = (x, y) => [0, 0.7].some((right) => [0, 0.8].some((down) => isSolid(x + right, y + down)));

  function step() {
    const x = player.x + ((keys.has('ArrowRight') || keys.has('KeyD')) - (keys.has('ArrowLeft') || keys.has('KeyA'))) * 0.09;
    if (!isStuck(x, player.y)) player.x = x;
    player.fall = Math.min(player.fall + 0.012, 0.4);
    if (isStuck(player.x, player.y + player.fall)) {
      const isStanding = player.fall > 0;
      player.fall = isStanding && (keys.has('Space') || keys.has('ArrowUp') || keys.has('KeyW')) ? -0.22 : 0;
    }
    player.y += player.fall;
  }

  function draw() {
    pen.fillStyle = '#8ab8ff';
    pen.fillRect(0, 0, canvas.width, canvas.height);
    world.forEach((row, y) => row.forEach((block, x) => {
      if (!block) return;
      pen.fillStyle = COLOURS[block];
      pen.fillRect(x * SIZE, y * SIZE, SIZE - 1, SIZE - 1);
    }));
    pen.fillStyle = '#d64545';
    pen.fillRect(player.x * SIZE, player.y * SIZE, SIZE * 0.7, SIZE * 0.8);
  }

  addEventListener('keydown', (event) => {
    keys.add(event.code);
    if (event.code.startsWith('Arrow') || event.code === 'Space') event.preventDefault();
  });
  addEventListener('keyup', (event) => keys.delete(event.code));
  canvas.addEventListener('pointerdown', (event) => {
    const x = Math.floor((event.offsetX / canvas.clientWidth) * COLUMNS);
    const y = Math.floor((event.offsetY / canvas.clientHeight) * ROWS);
    const before = world[y][x];
    world[y][x] = before ? null : 'dirt';
    if (isStuck(player.x, player.y)) world[y][x] = before;
  });

  let last = performance.now();
  requestAnimationFrame(function frame(now) {
    for (; last < now; last += 1000 / 60) step();
    draw();
    requestAnimationFrame(frame);
  });
</script>
`;
