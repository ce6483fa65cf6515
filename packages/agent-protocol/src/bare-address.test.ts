import { expect, test } from 'vitest';
import { trimBareAddress } from './bare-address';

test.each([
  ['https://cats.apps.example에서', 'https://cats.apps.example'],
  ['http://localhost:3000에서', 'http://localhost:3000'],
  ['http://127.0.0.1:5000/에서', 'http://127.0.0.1:5000/'],
  ['https://a.example/index.html입니다.', 'https://a.example/index.html'],
  ['https://ko.example/wiki/고양이', 'https://ko.example/wiki/고양이'],
  ['www.한국.kr/a', 'www.한국.kr/a'],
  ['https://a.example/x_(y))를', 'https://a.example/x_(y)'],
  ['http://localhost:5173/”라고', 'http://localhost:5173/'],
  ['http://localhost:5173/).', 'http://localhost:5173/'],
  ['https://a.example/?q=고양이&n=1', 'https://a.example/?q=고양이&n=1'],
])('finds the end of the URL in %s', (text, address) => {
  expect(trimBareAddress(text)).toBe(address);
});

test('handles a long row of dots without delay', () => {
  const address = `http://localhost:5173/${'.'.repeat(100_000)}x`;
  const start = process.cpuUsage(); // CPU time, because elapsed time also grows when the machine is busy
  expect(trimBareAddress(`${address}...`)).toBe(address);
  expect(process.cpuUsage(start).user).toBeLessThan(1_000_000);
});
