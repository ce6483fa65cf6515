import { expect, it, onTestFinished } from 'vitest';
import { makeWorld } from './block-world';
import { FLAT_GAME } from './flat-game';

/** Opens the game in an iframe and returns the iframe's `eval`, which can read the game's variables. */
async function play(page: string): Promise<<T>(expression: string) => T> {
  const frame = document.createElement('iframe');
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve));
  Object.assign(frame, { srcdoc: page, width: 800, height: 450 });
  document.body.append(frame);
  onTestFinished(() => frame.remove());
  await loaded;
  return (frame.contentWindow as unknown as typeof globalThis).eval;
}

const press = (code: string) =>
  `dispatchEvent(new KeyboardEvent('keydown', { code: '${code}', key: '${code.at(-1)}' }))`;

it('the flat game lets a player walk, break and build', async () => {
  const game = await play(FLAT_GAME);
  game(press('KeyD'));
  await expect.poll(() => game('player.x')).toBeGreaterThan(4);

  const clickTopLeft = `{
    const { x, y } = canvas.getBoundingClientRect();
    canvas.dispatchEvent(new PointerEvent('pointerdown', { clientX: x + 5, clientY: y + 5 }));
  }`;
  const countBlocks = () => game<number>('world.flat().filter(Boolean).length');
  const before = countBlocks();
  game(clickTopLeft);
  expect(countBlocks()).toBe(before + 1);
  game(clickTopLeft);
  expect(countBlocks()).toBe(before);
});

it('the world lets a player jump, break, and build with the blocks that were asked for', async () => {
  const game = await play(makeWorld(['leaves', 'night'], 'Help'));
  await expect.poll(() => game('isStuck(player.x, player.y - 0.1, player.z)')).toBe(true);
  const ground = game<number>('player.y');
  game(press('Space'));
  await expect.poll(() => game('player.y')).toBeGreaterThan(ground + 0.8);

  const count = (kind: string) => game<number>(`world.filter((block) => KINDS[block] === '${kind}').length`);
  const click = (button: number) =>
    game(`canvas.dispatchEvent(new MouseEvent('mousedown', { button: ${button} }))`);
  const grass = count('grass');
  game('player.tilt = -0.7');
  click(0);
  expect(count('grass')).toBe(grass - 1);
  game(press('Digit4'));
  click(2);
  expect(count('leaves')).toBe(1);
});
