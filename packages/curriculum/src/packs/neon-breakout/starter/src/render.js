/** Draws a game as it is at this moment. */
import { BALL_RADIUS, HEIGHT, PADDLE_Y, WIDTH } from './game.js';

const ROW_COLOURS = ['#ff4d8d', '#ff9f43', '#ffe14d', '#3ddc97'];

export function draw(picture, { paddle, balls, bricks, lives, score }) {
  picture.shadowBlur = 0;
  picture.fillStyle = '#12121f';
  picture.fillRect(0, 0, WIDTH, HEIGHT);

  for (const brick of bricks) {
    glow(
      picture,
      brick.power ? '#ffffff' : ROW_COLOURS[Math.floor((brick.y - 50) / 28) % ROW_COLOURS.length],
    );
    picture.fillRect(brick.x, brick.y, brick.width, brick.height);
  }

  glow(picture, '#4de1ff');
  picture.fillRect(paddle.x, PADDLE_Y, paddle.width, 12);
  for (const ball of balls) {
    picture.beginPath();
    picture.arc(ball.x, ball.y, BALL_RADIUS, 0, Math.PI * 2);
    picture.fill();
  }

  picture.shadowBlur = 0;
  picture.fillStyle = '#ededed';
  picture.font = '16px system-ui';
  picture.fillText(`★ ${score}`, 16, 28);
  picture.fillText('♥'.repeat(Math.max(0, lives)), WIDTH - 70, 28);
}

function glow(picture, colour) {
  picture.fillStyle = colour;
  picture.shadowColor = colour;
  picture.shadowBlur = 12;
}
