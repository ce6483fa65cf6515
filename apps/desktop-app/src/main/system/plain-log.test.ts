import { afterEach, expect, test, vi } from 'vitest';
import { keepLogPlain } from './plain-log';

afterEach(() => vi.restoreAllMocks());

test('removes control characters from the log, even inside another control sequence', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  keepLogPlain();
  console.warn('[ZOLT] not read:', '고양이\x1b\x1b[0m]52;c;aGk=\x07\n\tat read', { errno: -2 });
  expect(warn).toHaveBeenCalledWith('[ZOLT] not read: 고양이[0m]52;c;aGk=\n\tat read { errno: -2 }');
});
