import { expect, test, vi } from 'vitest';
import { createTestPage, install } from '../../testing/test-page';

const MB = 1024 * 1024;

function setUp() {
  const page = createTestPage();
  const attachments = install(page, 'attachments');
  const choose = async (...files: File[]) => {
    const chosen = new DataTransfer();
    for (const file of files) chosen.items.add(file);
    page.el.attachInput.files = chosen.files;
    page.el.attachInput.dispatchEvent(new Event('change'));
    await vi.waitFor(() => expect(attachments.isPreparing).toBe(false));
  };
  return { page, attachments, choose, error: page.el.attachError };
}

const file = (name: string, content: BlobPart = name) => new File([content], name);

async function picture(type: string, width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')?.fillRect(0, 0, 10, 10);
  return new File([await canvas.convertToBlob({ type })], 'picture', { type });
}

test.each([
  ['image/png', 2_400, 1_200, 2_000, 1_000],
  ['image/jpeg', 1_000, 3_000, 667, 2_000],
  ['image/webp', 2_000, 20, 2_000, 20],
])(
  'scales a picture down to at most 2,000 pixels and keeps its format: %s, %i × %i',
  async (type, width, height, ...to) => {
    const { attachments, choose } = setUp();
    await choose(await picture(type, width, height));
    const [sent] = attachments.takeAttachments();
    expect(sent).toMatchObject({ kind: 'image', mediaType: type, fileName: 'picture' });
    const { width: sentWidth, height: sentHeight } = await createImageBitmap(
      new Blob([Uint8Array.from(atob(sent?.data ?? ''), (char) => char.charCodeAt(0))]),
    );
    expect([sentWidth, sentHeight]).toEqual(to);
  },
);

test('sends a large PNG as a JPEG, but not if the picture is transparent', async () => {
  const { attachments, choose } = setUp();
  for (const alpha of [255, 254]) {
    const canvas = new OffscreenCanvas(1_500, 1_500);
    const noise = new ImageData(1_500, 1_500);
    for (let at = 0; at < noise.data.length; at += 1) {
      noise.data[at] = at % 4 === 3 ? alpha : Math.random() * 256;
    }
    canvas.getContext('2d')?.putImageData(noise, 0, 0);
    const type = 'image/png';
    await choose(new File([await canvas.convertToBlob({ type })], `${alpha}.png`, { type }));
  }
  expect(attachments.takeAttachments().map(({ mediaType }) => mediaType)).toEqual([
    'image/jpeg',
    'image/png',
  ]);
});

test('sends a GIF unchanged, and rejects a file that only claims to be a picture', async () => {
  const { attachments, choose, error } = setUp();
  await choose(
    new File(['GIF89a'], 'a.gif', { type: 'image/gif' }),
    new File(['no'], 'b.png', { type: 'image/png' }),
  );
  expect(error.textContent).toBe("Couldn't read the file.");
  expect(attachments.takeAttachments()).toMatchObject([{ fileName: 'a.gif', data: btoa('GIF89a') }]);
});

test.each([
  ['eleven files', 'abcdefghijk'.split('').map((name) => file(name)), 10, 'You can attach up to 10 files.'],
  ['the same file twice', [file('a'), file('a'), file('a', 'other')], 2, 'a is already attached.'],
  [
    'a file that is too large',
    [file('a', new Uint8Array(10 * MB + 1)), file('b')],
    1,
    'File is too large (max 10MB per file).',
  ],
  [
    'too much in total',
    ['a', 'b', 'c'].map((name) => file(name, new Uint8Array(9 * MB))),
    2,
    'Attachments can total up to 25MB.',
  ],
])('leaves out a file and says why: %s', async (_case, files, count, problem) => {
  const { attachments, choose, error } = setUp();
  await choose(...files);
  expect([error.hidden, error.textContent]).toEqual([false, problem]);
  expect(attachments.takeAttachments()).toHaveLength(count);
});

test('files that are still being read stay out of the next conversation', async () => {
  const { page, attachments, choose } = setUp();
  const first = choose(file('a'), file('b'));
  expect(attachments.isPreparing).toBe(true);
  attachments.clearAttachments();
  await first;
  await choose(file('c'));
  expect(page.el.attachChips.children).toHaveLength(1);
  expect(attachments.takeAttachments()).toMatchObject([{ fileName: 'c' }]);
});

test('an attachment can be removed', async () => {
  const { page, attachments, choose } = setUp();
  await choose(file('a.txt'), file('b.txt'));
  page.el.attachChips.querySelector<HTMLElement>('[aria-label="Remove attachment: a.txt"]')?.click();
  expect(attachments.takeAttachments()).toMatchObject([{ fileName: 'b.txt' }]);
  expect(page.el.attachChips.hidden).toBe(true);
});

test('focuses the message box when the student chooses or drops a file', () => {
  const { page } = setUp();
  const { el } = page;
  el.chatScreen.hidden = false;
  el.attachInput.addEventListener('click', (event) => event.preventDefault()); // keeps the file dialog closed
  el.attachBtn.focus();
  el.attachBtn.click();
  expect(document.activeElement).toBe(el.input);
  el.attachBtn.focus();
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(file('cat.txt'));
  el.composerFrame.dispatchEvent(new DragEvent('drop', { dataTransfer, cancelable: true }));
  expect(document.activeElement).toBe(el.input);
});
