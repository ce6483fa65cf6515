import type { ViewBounds } from '../../shell';

/**
 * Crops a screenshot of the page, and scales it down if it is wider than `maxWidth`. Runs in that page, which receives
 * only the source code of this function.
 */
export async function cutPicture(
  picture: string,
  { x, y, width, height }: ViewBounds,
  maxWidth: number,
): Promise<string> {
  const image = new Image();
  image.src = picture;
  await image.decode();
  const toPixels = (place: number) => Math.round(place * devicePixelRatio);
  const [left, top] = [toPixels(x), toPixels(y)];
  const [fullWidth, fullHeight] = [toPixels(x + width) - left, toPixels(y + height) - top];
  const scale = Math.min(1, maxWidth / fullWidth);
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(fullWidth * scale);
  canvas.height = Math.round(fullHeight * scale);
  const surface = canvas.getContext('2d', { willReadFrequently: true }); // does not use the graphics card
  surface.imageSmoothingQuality = 'high';
  surface.drawImage(image, left, top, fullWidth, fullHeight, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL();
}

// The parts of the DOM that the function uses: this module is compiled for the main process, without DOM types.
interface PageImage {
  src: string;
  decode(): Promise<void>;
}

interface PageCanvas {
  width: number;
  height: number;
  getContext(kind: '2d', options: { willReadFrequently: boolean }): PageSurface;
  toDataURL(): string;
}

interface PageSurface {
  imageSmoothingQuality: string;
  drawImage(image: PageImage, ...fromAndTo: number[]): void;
}

declare const Image: new () => PageImage;
declare const devicePixelRatio: number;
declare const document: { createElement(tag: 'canvas'): PageCanvas };
