/*
 * Draws a PNG from a prompt, and plays through a video job that finishes after a fixed number of
 * polls. A record in `Memory` counts the polls of each job, and every successful poll hands the
 * client the state that it must send with the next one. The picture is built pixel by pixel:
 * drawPicture asks inkOfCat about each point, falls back to the sky and wraps the rows in PNG
 * chunks.
 */
import { createHash, randomUUID } from 'node:crypto';
import { crc32, deflateSync } from 'node:zlib';
import { isRecord } from '@zolt/agent-protocol/records';
import { type PublicRoute, Refusal, type Route } from '../http';
import type { Memory } from '../memory';
import { SAMPLE_VIDEO } from './sample-video';
import { originOf } from './sites';

const SIZES: Record<string, [width: number, height: number]> = {
  square: [256, 256],
  portrait: [256, 384],
  landscape: [384, 256],
};
/** Number of status requests until a video is ready. */
const POLLS_UNTIL_DONE = 3;

/** Routes that return a small picture at once, and a sample video after a few polls. */
export function mediaRoutes(memory: Memory): (Route | PublicRoute)[] {
  const videos = memory.record<Record<string, { polls: number }>>('videos', () => ({}));
  return [
    {
      method: 'POST',
      path: /^\/api\/zolt-agent\/image$/,
      answer({ body }) {
        const { prompt, aspect = 'square', quality = 'medium' } = isRecord(body) ? body : {};
        // An aspect such as `wide` has no size and is refused like an empty prompt.
        const size = SIZES[String(aspect)];
        if (typeof prompt !== 'string' || !prompt || !size) throw new Refusal(400, 'invalid_prompt');
        const b64 = drawPicture(prompt, ...size).toString('base64');
        return { b64, model: 'practice-painter', size: size.join('x'), aspect, quality };
      },
    },
    {
      method: 'POST',
      path: /^\/api\/zolt-agent\/avatar-video$/,
      answer() {
        const requestId = randomUUID();
        videos.value[requestId] = { polls: 0 };
        videos.changed();
        return { requestId, state: 'step-0' };
      },
    },
    {
      method: 'POST',
      path: /^\/api\/zolt-agent\/avatar-video\/([^/]+)$/,
      answer(request, _response, requestId = '') {
        const video = videos.value[requestId];
        const state = isRecord(request.body) ? request.body.state : undefined;
        // The state must match the polls so far, so a repeated older state is refused. The first
        // poll sends step-0 and gets step-1; the third sends step-2 and gets step-3 with the
        // video's URL.
        if (!video || state !== `step-${video.polls}`) throw new Refusal(404, 'unknown_job');
        video.polls += 1;
        videos.changed();
        const isDone = video.polls >= POLLS_UNTIL_DONE;
        return {
          status: isDone ? 'completed' : 'rendering',
          state: `step-${video.polls}`,
          ...(isDone && { videoUrl: `${originOf(request)}/videos/${requestId}.mp4` }),
        };
      },
    },
    {
      method: 'GET',
      path: /^\/videos\/[^/]+\.mp4$/,
      isPublic: true,
      answer(_request, response) {
        response.writeHead(200, { 'Content-Type': 'video/mp4' }).end(Buffer.from(SAMPLE_VIDEO, 'base64'));
      },
    },
  ];
}

/** Returns a PNG of a cat's face for any prompt. The prompt only changes the sky's colour and the cat's position. */
function drawPicture(prompt: string, width: number, height: number): Buffer {
  // These are the first five bytes of the hash, each from 0 to 255, so the same prompt gives the
  // same picture.
  const [red = 0, green = 0, blue = 0, x = 0, y = 0] = createHash('sha256').update(prompt).digest();
  // The centre lies between a quarter and just under three quarters of each side, so the round
  // face fits inside. For a width of 256, x = 0 gives 64 and x = 255 gives 191.5.
  const centre = { x: (width * (64 + x / 2)) / 256, y: (height * (64 + y / 2)) / 256 };
  const radius = Math.min(width, height) / 4;
  const rows = Buffer.alloc(height * (1 + width * 3)); // each row begins with its filter type, 0 for none
  for (let row = 0; row < height; row += 1) {
    for (let column = 0; column < width; column += 1) {
      const ink = inkOfCat((column - centre.x) / radius, (row - centre.y) / radius);
      const shade = 0.5 + row / height / 2;
      const colour = ink ?? [red * shade, green * shade, blue * shade];
      // The extra 1 skips the filter byte. With a width of 256 a row has 769 bytes, so column 2 of
      // row 1 begins at 769 + 1 + 6 = 776.
      rows.set(colour, row * (1 + width * 3) + 1 + column * 3);
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // The last three bytes stay 0: standard compression, standard filters and no interlacing.
  header.set([8, 2], 8); // 8 bits for each of red, green and blue
  const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', deflateSync(rows)), chunk('IEND')]);
}

/** Returns the colour of a point, or undefined outside the cat. The face has the centre (0, 0) and the radius 1. */
function inkOfCat(x: number, y: number): number[] | undefined {
  const side = Math.abs(x);
  // y grows downwards, so the eyes lie above the centre and the mouth is a triangle that ends in a
  // point at y = 0.4.
  const isFeature = Math.hypot(side - 0.38, y + 0.15) < 0.12 || (y > 0.2 && y < 0.4 - side);
  if (isFeature) return [26, 26, 26];
  // Each ear narrows to a point at y = -1.35, above the round face.
  const isEar = y < -0.4 && Math.abs(side - 0.65) < (y + 1.35) * 0.45;
  return isEar || Math.hypot(x, y) < 1 ? [255, 212, 59] : undefined;
}

/**
 * The length counts the data alone, but the checksum covers the name too. IEND has no data and so
 * the length 0.
 */
function chunk(name: string, data = Buffer.alloc(0)): Buffer {
  const content = Buffer.concat([Buffer.from(name, 'latin1'), data]);
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  check.writeUInt32BE(crc32(content));
  return Buffer.concat([length, content, check]);
}
