/** The file of the game that the practice agent can plan and build. */
export const MAZE_FILE = 'maze.html';

export const MAZE_PLAN = {
  ko: [
    '1. `maze.html`을 만들고 `workspace_write`로 미로를 그려요.',
    '2. 화살표 키로 공을 움직이게 해요.',
    '3. 깃발에 닿으면 축하 메시지를 보여 줘요.',
  ],
  en: [
    '1. Create `maze.html` with `workspace_write` and draw a maze in it.',
    '2. Let the arrow keys move a ball.',
    '3. Cheer when the ball reaches the flag.',
  ],
};

export const MAZE_GAME = `<!doctype html>
<meta charset="utf-8">
<title>Maze</title>
<style>
  body { font: 32px/1 monospace; text-align: center; background: #171717; color: #ededed; }
  main { display: inline-grid; grid-template-columns: repeat(11, 1em); }
</style>
<h1>Maze</h1>
<main></main>
<script>
  const maze = [
    '###########',
    '#   #     #',
    '# # # ### #',
    '# #   #   #',
    '# ##### ###',
    '#     #   #',
    '##### ### #',
    '#         #',
    '###########',
  ];
  const flag = { x: 9, y: 7 };
  const ball = { x: 1, y: 1 };
  const steps = { ArrowUp: [0, -1], ArrowDown: [0, 1], ArrowLeft: [-1, 0], ArrowRight: [1, 0] };

  function draw() {
    const rows = maze.map((row) => [...row]);
    rows[flag.y][flag.x] = '⚑';
    rows[ball.y][ball.x] = '●';
    const cells = rows.flat().map((text) => Object.assign(document.createElement('span'), { textContent: text }));
    document.querySelector('main').replaceChildren(...cells);
  }

  addEventListener('keydown', (event) => {
    const [x, y] = steps[event.key] ?? [0, 0];
    if (maze[ball.y + y][ball.x + x] === '#') return;
    ball.x += x;
    ball.y += y;
    draw();
    if (ball.x === flag.x && ball.y === flag.y) document.querySelector('h1').textContent = 'You did it!';
  });
  draw();
</script>
`;
