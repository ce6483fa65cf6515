import { expect, it } from 'vitest';
import { isLocalhostUrl, normalizePreviewUrl, previewHostLabel } from './preview-address';

it.each([
  ['http://localhost:5173/a', true, 'http://localhost:5173/a', 'localhost:5173'],
  ['http://0.0.0.0:3000/a?b#c', true, 'http://127.0.0.1:3000/a?b#c', '0.0.0.0:3000'],
  ['https://[::1]/', true, 'https://[::1]/', '[::1]'],
  ['http://localhost.example.com/', false, 'http://localhost.example.com/', 'localhost.example.com'],
  ['ftp://127.0.0.1/', false, 'ftp://127.0.0.1/', '127.0.0.1'],
  ['no address', false, 'no address', 'no address'],
])('%s', (address, isLocal, opened, label) => {
  expect([isLocalhostUrl(address), normalizePreviewUrl(address), previewHostLabel(address)]).toEqual([
    isLocal,
    opened,
    label,
  ]);
});
