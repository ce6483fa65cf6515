import { readBase64 } from '../../widgets/dropped-files';

/** The content of an attachment, ready to send. */
export interface PreparedFile {
  mediaType: string;
  /** The file in Base64. */
  data: string;
}

export const ATTACH_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
/** Larger pictures show the model no more detail. */
const ATTACH_MAX_EDGE = 2_000;
const JPEG_QUALITY = 0.9;
const HEAVY_BYTES = 5 * 1024 * 1024;

export async function prepareRegularFile(file: File): Promise<PreparedFile> {
  return { mediaType: file.type || 'application/octet-stream', data: await readBase64(file) };
}

/** Scales a large picture down. GIFs stay as they are, because scaling would stop their animation. */
export async function prepareImage(file: File): Promise<PreparedFile> {
  const prepared = file.type === 'image/gif' ? file : await makeSmaller(file);
  return { mediaType: prepared.type, data: await readBase64(prepared) };
}

async function makeSmaller(file: File): Promise<Blob> {
  const picture = await createImageBitmap(file);
  try {
    const scale = Math.min(1, ATTACH_MAX_EDGE / Math.max(picture.width, picture.height));
    if (scale === 1 && !isHeavyPng(file)) return file;
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(picture.width * scale)),
      Math.max(1, Math.round(picture.height * scale)),
    );
    const surface = canvas.getContext('2d');
    if (!surface) return file;
    surface.imageSmoothingQuality = 'high';
    surface.drawImage(picture, 0, 0, canvas.width, canvas.height);
    const scaled = scale === 1 ? file : await encode(canvas, file.type);
    return isHeavyPng(scaled) && isOpaque(surface) ? await encode(canvas, 'image/jpeg') : scaled;
  } finally {
    picture.close();
  }
}

function encode(canvas: OffscreenCanvas, type: string): Promise<Blob> {
  return canvas.convertToBlob({ type, ...(type === 'image/jpeg' && { quality: JPEG_QUALITY }) });
}

/** A PNG this large is usually a photo. As a JPEG, it looks the same at a tenth of the size. */
const isHeavyPng = ({ type, size }: Blob) => type === 'image/png' && size > HEAVY_BYTES;

function isOpaque(surface: OffscreenCanvasRenderingContext2D): boolean {
  const { width, height } = surface.canvas;
  const { data } = surface.getImageData(0, 0, width, height);
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha] !== 255) return false;
  return true;
}
