import { expect, test } from 'vitest';
import { splitJsonObject } from './json-members';

const split = (json: string) =>
  Object.fromEntries(
    [...splitJsonObject(Buffer.from(json))].map(([name, value]) => [name, value.toString()]),
  );

test('an object falls into its members, whatever their texts hold', () => {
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
  'the text %j is no whole object',
  (json) => {
    expect(() => splitJsonObject(Buffer.from(json))).toThrow(SyntaxError);
  },
);
