import { readBase64 } from '../../widgets/dropped-files';

/** A file as it goes out with a message. */
export interface PreparedFile {
  mediaType: string;
  /** In Base64. */
  data: string;
}

export const ATTACH_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
/** The model sees no more of a larger picture. */
const ATTACH_MAX_EDGE = 2_000;
const JPEG_QUALITY = 0.9;

export async function prepareRegularFile(file: File): Promise<PreparedFile> {
  return { mediaType: file.type || 'application/octet-stream', data: await readBase64(file) };
}

/** Makes a large picture smaller; an animation would lose its movement, so it stays as it is. */
export async function prepareImage(file: File): Promise<PreparedFile> {
  const scaled = file.type === 'image/gif' ? undefined : await scaleDown(file);
  return { mediaType: scaled?.type ?? file.type, data: await readBase64(scaled ?? file) };
}

/** None when the picture is small enough. */
async function scaleDown(file: File): Promise<Blob | undefined> {
  const picture = await createImageBitmap(file);
  try {
    const scale = ATTACH_MAX_EDGE / Math.max(picture.width, picture.height);
    if (scale >= 1) return undefined;
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(picture.width * scale)),
      Math.max(1, Math.round(picture.height * scale)),
    );
    const surface = canvas.getContext('2d');
    if (!surface) return undefined;
    surface.imageSmoothingQuality = 'high';
    surface.drawImage(picture, 0, 0, canvas.width, canvas.height);
    return await canvas.convertToBlob({
      type: file.type,
      ...(file.type === 'image/jpeg' && { quality: JPEG_QUALITY }),
    });
  } finally {
    picture.close();
  }
}
