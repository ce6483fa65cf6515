/** Draws a game as it is at this moment. */
import { HEIGHT, SHIP_Y, WIDTH } from './game.js';

const STARS = Array.from({ length: 60 }, (_, index) => ({
  x: (index * 197) % WIDTH,
  y: (index * 331) % HEIGHT,
}));

export function draw(picture, { ship, meteors, time, lives, score }) {
  picture.fillStyle = '#0d0f1e';
  picture.fillRect(0, 0, WIDTH, HEIGHT);
  picture.fillStyle = '#3d4266';
  for (const { x, y } of STARS) picture.fillRect(x, (y + time * 40) % HEIGHT, 2, 2);

  for (const { x, y, radius } of meteors) {
    picture.fillStyle = '#ff9f43';
    picture.beginPath();
    picture.arc(x, y, radius, 0, Math.PI * 2);
    picture.fill();
    picture.fillStyle = '#b8651b';
    picture.beginPath();
    picture.arc(x - radius / 3, y - radius / 4, radius / 4, 0, Math.PI * 2);
    picture.fill();
  }

  picture.fillStyle = '#4de1ff';
  picture.beginPath();
  picture.moveTo(ship.x + ship.width / 2, SHIP_Y - 14);
  picture.lineTo(ship.x + ship.width, SHIP_Y + 24);
  picture.lineTo(ship.x, SHIP_Y + 24);
  picture.fill();

  picture.fillStyle = '#ededed';
  picture.font = '16px system-ui';
  picture.fillText(`★ ${score}`, 16, 28);
  picture.fillText('♥'.repeat(Math.max(0, lives)), WIDTH - 70, 28);
}
