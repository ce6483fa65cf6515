import { expect, it, onTestFinished } from 'vitest';
import { openTestWindow } from '../testing/test-window';

it('captures exactly the view when the user has zoomed the window', async () => {
  const { window, close } = await openTestWindow({ html: '<body bgcolor="#ff0000">' });
  onTestFinished(close);
  const view = window.createView();
  view.setBounds({ x: 100, y: 50, width: 200, height: 160 });
  view.setVisible(true);
  await view.load('data:text/html,<body bgcolor="%2300ff00">');
  for (const ratio of [1.1, 1.25]) {
    window.perform('zoomIn');
    await expect.poll(() => view.run('devicePixelRatio')).toBeCloseTo(ratio);
  }
  const picture = Buffer.from((await view.capture()) ?? []).toString('base64');
  const corners = await view.run(`(async () => {
    const image = new Image();
    image.src = 'data:image/png;base64,${picture}';
    await image.decode();
    const { width, height } = image;
    const canvas = new OffscreenCanvas(width, height).getContext('2d');
    canvas.drawImage(image, 0, 0);
    const colours = [[0, 0], [width - 1, height - 1]].map((place) => [...canvas.getImageData(...place, 1, 1).data]);
    return [width, height, colours];
  })()`);
  const green = [0, 255, 0, 255];
  expect(corners).toEqual([250, 200, [green, green]]);
});
