import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { executeGenerateImage } from './image-tools';
import type { ImageGenerator } from './platform-bridge';

let root: string;
const generateImage = vi.fn<ImageGenerator['generateImage']>();
const picture = { b64: 'cG5n', model: 'm1', size: '1024x1024', aspect: 'square', quality: 'medium' };

beforeAll(installNodeRunnerPlatform);
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'zolt-image-'));
  generateImage.mockReset().mockResolvedValue(picture);
});
afterEach(() => rmSync(root, { recursive: true }));

async function draw(prompt: string, fileName?: string, onShown?: (path: string) => void): Promise<string> {
  const [item] = await executeGenerateImage({ generateImage }, root, { prompt, fileName }, onShown);
  return item?.type === 'text' ? item.text : item?.type === 'error' ? `! ${item.message}` : '';
}

test('names a picture after its prompt, and saves it even if it cannot be shown', async () => {
  const onShown = vi.fn(() => {
    throw new Error('no window');
  });
  expect(await draw(' A Red Fox, at dawn! ', undefined, onShown)).toBe(
    '이미지를 생성해 저장했어요: images/a-red-fox-at-dawn.png\n(1024x1024, medium 품질, m1)\n' +
      '오른쪽 미리보기에 표시했어요. 사용자에게 저장 경로를 알려주세요.',
  );
  expect(generateImage).toHaveBeenCalledWith({ prompt: 'A Red Fox, at dawn!' });
  expect(onShown).toHaveBeenCalledWith(join(root, 'images/a-red-fox-at-dawn.png'));
  expect(readFileSync(join(root, 'images/a-red-fox-at-dawn.png'), 'utf8')).toBe('png');
});

test.each([
  ['!!!', undefined, 'images/image.png'],
  ['빨간 여우 그림', ' ', 'images/빨간-여우-그림.png'],
  ['x', 'art/Hero.PNG', 'art/Hero.PNG'],
  ['여우', 'art/', 'art/여우.png'],
  ['x', 'dist/hero.jpg', 'dist/hero.jpg.png'],
])('saves the picture of "%s" with the file name "%s" as %s', async (prompt, fileName, path) => {
  expect(await draw(prompt, fileName)).toContain(`저장했어요: ${path}\n`);
});

test('does not overwrite a file that was created while the picture was generated', async () => {
  generateImage.mockImplementationOnce(async () => {
    writeFileSync(join(root, 'cat.png'), 'of the student');
    return picture;
  });
  expect(await draw('cat', 'cat.png')).toContain('저장했어요: cat-2.png\n');
  expect(readFileSync(join(root, 'cat.png'), 'utf8')).toBe('of the student');
});

test('requests no picture that could not be saved, and reports failures', async () => {
  mkdirSync(join(root, 'inside'));
  symlinkSync(tmpdir(), join(root, 'outside'));
  expect(await draw(' ')).toBe('! prompt가 비어 있어요.');
  writeFileSync(join(root, 'index.html'), '');
  for (const name of ['../x', 'outside/x', 'index.html/hero', '긴'.repeat(90)])
    expect(await draw('x', name)).toMatch(/^! 저장 경로가 올바르지 않아요: /);
  expect(generateImage).not.toHaveBeenCalled();
  generateImage.mockResolvedValueOnce({ ...picture, b64: 'abc' });
  expect(await draw('x')).toMatch(/^! 이미지 파일 저장에 실패했어요: invalid base64/);
  generateImage.mockRejectedValueOnce(new Error('이미지 생성 실패: 한도'));
  expect(await draw('x')).toBe('! 이미지 생성 실패: 한도');
});
