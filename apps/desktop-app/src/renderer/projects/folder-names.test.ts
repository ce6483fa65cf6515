import { expect, test } from 'vitest';
import { folderBasename, pickerPathLabel, shortenHome } from './folder-names';

test.each([
  ['/Users/student/zolt-projects/acct-7/site', '~/zolt-projects/…/site', 'site'],
  ['/home/student/p/site', '/home/…/site', 'site'],
  ['/Users/student/site/', '~/site', 'site'],
  ['/', '/', ''],
  ['C:\\projects\\site', 'C:\\projects\\site', 'site'],
])('%s', (path, label, name) => {
  expect([pickerPathLabel(path), folderBasename(path)]).toEqual([label, name]);
});

test('only the home folder itself is shortened', () => {
  expect(shortenHome('/data/Users/student')).toBe('/data/Users/student');
});
