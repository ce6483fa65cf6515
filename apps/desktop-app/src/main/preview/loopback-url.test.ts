import { expect, test } from 'vitest';
import { isLessonPage, isLoopbackUrl, isProjectViewUrl } from './loopback-url';

test.each([
  ['http://localhost:5173/', true],
  ['https://0.0.0.0/', true],
  ['http://127.8.9.1:80/x', true],
  ['http://2130706433/', true], // 127.0.0.1 as one number
  ['http://[::1]:3000/', true],
  ['http://[::ffff:127.0.0.1]/', true],
  ['http://128.0.0.1/', false],
  ['http://127.0.0.1.evil.example/', false],
  ['http://localhost@evil.example/', false],
  ['http://[::ffff:8.8.8.8]/', false],
  ['http://[::2]/', false],
  ['ftp://localhost/', false],
  ['localhost:3000', false],
  ['//localhost', false],
])('tells whether %s is on this computer', (url, isLocal) => {
  expect(isLoopbackUrl(url)).toBe(isLocal);
});

test('accepts files in the project view, and recognises lessons by their path', () => {
  expect(isProjectViewUrl('file:///home/mina/index.html')).toBe(true);
  expect(isProjectViewUrl('https://example.com/')).toBe(false);
  expect(isLessonPage('http://127.0.0.1:80/__zolt/lessons/a.html')).toBe(true);
  expect(isLessonPage('http://127.0.0.1:80/x?/__zolt/lessons/')).toBe(false);
});
