import { join } from 'node:path';
import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { base64ToBytes } from '@zolt/runner-core/tools/base64';
import { saveUnderFreeName, uniquifyRel } from '../../project/workspace-files';
import { raceAbort } from '../../race-abort';
import { errorResult, STOPPED_PREFIX, textResult } from '../results';
import { locateNewFile, slugify, withDefaultName } from './new-media';
import type { GeneratedImage, ImageGenerator, ImageRequest } from './platform-bridge';

/** Shows a project file in the preview, given its absolute path. */
export type RevealInPreview = (path: string) => void;

/**
 * Generates a picture and saves it in the project, even if the turn is cancelled meanwhile: the picture is already paid
 * for.
 */
export async function executeGenerateImage(
  generator: ImageGenerator,
  root: string,
  input: unknown,
  revealInPreview?: RevealInPreview,
  signal?: AbortSignal,
): Promise<ToolContentItem[]> {
  const { fileName, prompt: wish, ...wishes } = input as ImageRequest & { fileName?: string };
  const prompt = wish.trim();
  if (!prompt) return errorResult('prompt가 비어 있어요.');
  // The path is checked first, because a picture costs money even if it cannot be saved.
  const target = await locateNewFile(root, await chooseRelativePath(fileName, prompt, root));
  if (!target.ok) return errorResult(`저장 경로가 올바르지 않아요: ${target.reason}`);
  const { relative } = target.path;

  const saving = generator.generateImage({ prompt, ...wishes }).then((image) => save(image, root, relative));
  try {
    const { path, image } = await raceAbort(saving, signal);
    reveal(revealInPreview, join(root, path));
    return textResult(
      [
        `이미지를 생성해 저장했어요: ${path}`,
        `(${image.size}, ${image.quality} 품질, ${image.model})`,
        '오른쪽 미리보기에 표시했어요. 사용자에게 저장 경로를 알려주세요.',
      ].join('\n'),
    );
  } catch (error) {
    if (signal?.aborted) return errorResult(`${STOPPED_PREFIX}(이미지가 완성되면 ${relative}에 저장돼요).`);
    return errorResult(errorMessageOf(error));
  }
}

async function save(image: GeneratedImage, root: string, relative: string) {
  try {
    return { image, path: await saveUnderFreeName(root, relative, base64ToBytes(image.b64)) };
  } catch (error) {
    throw new Error(`이미지 파일 저장에 실패했어요: ${errorMessageOf(error)}`);
  }
}

export function chooseRelativePath(
  fileName: string | undefined,
  prompt: string,
  root: string,
): Promise<string> {
  const name = withDefaultName(fileName?.trim() || 'images/', slugify(prompt) || 'image');
  return uniquifyRel(root, /\.png$/i.test(name) ? name : `${name}.png`);
}

/** Shows a new file in the preview. Only logs a failure, because the file is already saved. */
export function reveal(revealInPreview: RevealInPreview | undefined, path: string): void {
  try {
    revealInPreview?.(path);
  } catch (error) {
    console.warn('[ZOLT] a new file could not be shown:', error);
  }
}
