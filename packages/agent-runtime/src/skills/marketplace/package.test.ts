/*
 * Checks package validation from outside: one valid package, one fixed checksum, and tables of
 * packages and paths that must be accepted or refused. The packages come from one helper that
 * computes a matching checksum, so that a case fails for its own defect and not for its checksum.
 */
import { expect, test } from 'vitest';
import { marketplacePackageChecksum, normalizePackage, validateRelativeSkillPath } from './package';

const MARKDOWN = '---\nname: maze\ndescription: Digs.\nwhen_to_use: often\n---\nDig.';
const base64 = (text: string | Uint8Array) => Buffer.from(text).toString('base64');

/**
 * `more` is spread last and can replace any field. The spaces around the description show that it
 * is trimmed before it is compared with SKILL.md.
 */
function packageOf(files: Record<string, string>, more: object = {}) {
  const list = Object.entries(files).map(([path, contentBase64]) => ({ path, contentBase64 }));
  const checksum = marketplacePackageChecksum(list);
  return {
    name: 'maze',
    description: ' Digs. ',
    whenToUse: 'often',
    version: 3,
    checksum,
    files: list,
    ...more,
  };
}

// Covers the form wrapped in `skill`, and a byte-order mark, which the decoder drops before the
// front matter is read.
test('accepts a valid package and sorts its files', () => {
  const { files, ...summary } = normalizePackage({
    skill: packageOf({ 'lib/a.js': '', 'SKILL.md': base64(`\uFEFF${MARKDOWN}`) }),
  });
  expect(files.map(({ path }) => path)).toEqual(['SKILL.md', 'lib/a.js']);
  expect(summary).toMatchObject({ name: 'maze', description: 'Digs.', whenToUse: 'often', version: 3 });
});

// The fixed digest fails if the fields, their order or the JSON form of the hashed list change.
test('computes the same checksum as the server', () => {
  expect(marketplacePackageChecksum([{ path: 'SKILL.md', contentBase64: 'YWJj' }])).toBe(
    '0b4527593584e516b539e08577a75f81a107c6f57efaf1f1a4a011ff89303d64',
  );
});

const good = { 'SKILL.md': base64(MARKDOWN) };
// The third value is only a part of the message, enough to show which check refused the package.
// 'YWI' lacks its padding, and 'YWJ=' has unused bits that are not zero: both decode to "ab",
// which encodes as 'YWI='.
test.each<[string, unknown, string]>([
  ['null instead of an object', null, '스킬 패키지 응답이 올바르지 않습니다.'],
  ['a reserved name', packageOf(good, { name: 'image' }), '플랫폼 스킬 이름은'],
  ['a name with an underscore', packageOf(good, { name: 'a_b' }), '잘못된 마켓플레이스 스킬 이름: a_b'],
  ['a fractional version', packageOf(good, { version: 2.5 }), '버전: maze'],
  ['a long description', packageOf(good, { description: 'x'.repeat(2_001) }), '설명: maze'],
  ['no SKILL.md at the top', packageOf({ 'a/SKILL.md': '' }), 'SKILL.md가 없습니다'],
  [
    'two paths that differ only in case',
    packageOf({ ...good, 'a.txt': '', 'A.txt': '' }),
    '중복 파일이 있습니다: A.txt',
  ],
  ['incomplete base64', packageOf({ ...good, 'a.txt': 'YWI' }), '인코딩이 올바르지 않습니다: a.txt'],
  ['leftover bits in base64', packageOf({ ...good, 'a.txt': 'YWJ=' }), '인코딩이 올바르지 않습니다: a.txt'],
  [
    'a large file',
    packageOf({ ...good, 'a.txt': base64(new Uint8Array(1024 * 1024 + 1)) }),
    '크기가 허용 범위를',
  ],
  ['a wrong checksum', { ...packageOf(good), checksum: '0'.repeat(64) }, '무결성 검증에 실패했습니다: maze'],
  [
    'invalid UTF-8',
    packageOf({ 'SKILL.md': base64(new Uint8Array([0xbe, 0xc8])) }),
    '유효한 UTF-8이 아닙니다',
  ],
  ['a zero byte', packageOf({ 'SKILL.md': base64(`${MARKDOWN}\0`) }), '허용되지 않는 문자'],
  [
    'a description that differs from SKILL.md',
    packageOf(good, { description: 'Builds.' }),
    '카탈로그와 일치하지 않습니다: maze',
  ],
  [
    'a `whenToUse` that differs from SKILL.md',
    packageOf(good, { whenToUse: '' }),
    '사용 조건이 카탈로그와 일치하지 않습니다',
  ],
  [
    'a platform skill',
    packageOf({ 'SKILL.md': base64(MARKDOWN.replace('---\nDig', 'platform: TRUE\n---\nDig')) }),
    '카탈로그와 일치하지 않습니다: maze',
  ],
])('a package with %s is refused', (_, value, message) => {
  expect(() => normalizePackage(value)).toThrow(message);
});

// 'com10' is allowed although 'COM1' is not. The 80 syllables take 240 bytes in UTF-8; the same
// name with one more letter is refused below.
test.each(['a/b.txt', 'com10', '가'.repeat(80)])('accepts the path %j', (path) => {
  expect(validateRelativeSkillPath(path)).toBe(path);
});

test.each([
  ...[
    '',
    '/a',
    'a/',
    'a//b',
    '../a',
    'a/./b',
    '.git/config',
    '__MACOSX/a',
    'a\\b',
    'C:a',
    'a\0',
    'a?',
    'a.',
    'a ',
  ],
  ...['COM1', 'a/aux.txt', 'nul', `${'가'.repeat(80)}a`, '가'.normalize('NFD')],
])('rejects the path %j', (path) => {
  // Both messages of `validateRelativeSkillPath` contain this phrase, so the empty path fits the
  // table as well.
  expect(() => validateRelativeSkillPath(path)).toThrow('스킬 파일 경로');
});
