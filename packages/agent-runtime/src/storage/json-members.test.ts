import { expect, test } from 'vitest';
import { splitJsonObject } from './json-members';

const split = (json: string) =>
  Object.fromEntries(
    [...splitJsonObject(Buffer.from(json))].map(([name, value]) => [name, value.toString()]),
  );

test('splits an object into its members, even if strings contain quotes and braces', () => {
  const members = {
    'a "name" with \\': 'a } text, with "marks" and \\',
    '빈칸 🎈': { deep: [{ er: ',:{' }, []], empty: {} },
    number: -1.5,
    none: null,
  };
  const texts = Object.entries(members).map(([name, value]) => [name, JSON.stringify(value)]);
  expect(split(JSON.stringify(members))).toEqual(Object.fromEntries(texts));
  const pretty = split(JSON.stringify(members, null, 2));
  expect(Object.entries(pretty).map(([name, value]) => [name, JSON.parse(value)])).toEqual(
    Object.entries(members),
  );
  expect(split(' {} ')).toEqual({});
});

test.each(['', '[1]', '"{}"', 'null', '{"a":1', '{"a":{"b":2}', '{"a', '{"a":"b\\"}'])(
  'throws for %j, which is not a complete object',
  (json) => {
    expect(() => splitJsonObject(Buffer.from(json))).toThrow(SyntaxError);
  },
);
