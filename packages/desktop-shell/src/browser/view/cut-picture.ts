import type { ViewBounds } from '../../shell';

/**
 * Cuts a part out of a picture of the page in which it runs, and makes it smaller where it is wider. Its text travels to
 * the page.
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
  const surface = canvas.getContext('2d', { willReadFrequently: true }); // not by way of the graphics card
  surface.imageSmoothingQuality = 'high';
  surface.drawImage(image, left, top, fullWidth, fullHeight, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL();
}

// What it uses of the page; this module is compiled for the main process, which knows no pages.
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
