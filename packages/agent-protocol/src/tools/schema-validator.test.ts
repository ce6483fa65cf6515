import { expect, it } from 'vitest';
import { formatSchemaErrors, type JsonSchema, validateAgainstSchema } from './schema-validator';

const check = (schema: object, value: unknown) =>
  formatSchemaErrors(validateAgainstSchema(schema as JsonSchema, value));

const list = { type: 'array', minItems: 3, maxItems: 1, items: { type: 'integer', minimum: 1, maximum: 9 } };
const word = { type: 'string', minLength: 3, enum: ['left', 'right', 7] };
const open = { type: 'object', properties: { a: { type: 'boolean' } } };

it.each([
  ['a value of another kind, once', { ...open, required: ['a'] }, [], '$: expected an object'],
  ['null under a required key', { ...open, required: ['a', 5] }, { a: null }, '$.a: expected a boolean'],
  [
    'a required key that every object inherits',
    { type: 'object', required: ['toString'] },
    {},
    '$: missing required field "toString"',
  ],
  [
    'an undeclared key that every object inherits',
    { ...open, additionalProperties: false },
    { constructor: 1 },
    '$.constructor: unknown field "constructor"',
  ],
  ['undeclared keys of an open object', open, { b: 1, 'c.d[0]': {} }, ''],
  [
    'a short list with faulty elements',
    list,
    [0, '5'],
    '$: expected at least 3 item(s); $[0]: expected >= 1; $[1]: expected an integer',
  ],
  ['a list past maxItems, with bounds met', list, [1, 9, 2.0], ''],
  ['a fraction for an integer', { type: 'integer', maximum: 1 }, 2.5, '$: expected an integer'],
  ['an infinite number', { type: 'number' }, Number.POSITIVE_INFINITY, '$: expected a number'],
  [
    'a short text outside the enum',
    word,
    'up',
    '$: expected at least 3 character(s); $: expected one of "left", "right", 7',
  ],
  ['an enum on a number', { type: 'integer', enum: [1] }, 2, ''],
  ['an unknown type', { type: 'null' }, null, '$: validator does not support schema type "null"'],
  ['no type', {}, { any: 'thing' }, ''],
  [
    'faulty keywords',
    { type: 'object', required: 'a', properties: { a: null, b: true }, additionalProperties: 0 },
    { a: 1, b: 2 },
    '',
  ],
])('validates %s', (_case, schema, value, errors) => {
  expect(check(schema, value)).toBe(errors);
});

it('locates every violation, missing fields first', () => {
  const schema = {
    type: 'object',
    additionalProperties: false,
    required: ['title', 'rows'],
    properties: {
      title: { type: 'string' },
      rows: { type: 'array', items: { type: 'object', properties: { 'a.b': { type: 'integer' } } } },
    },
  };
  expect(validateAgainstSchema(schema as JsonSchema, { extra: 1, rows: [{}, { 'a.b': 'x' }] })).toEqual([
    { path: '$', message: 'missing required field "title"' },
    { path: '$.extra', message: 'unknown field "extra"' },
    { path: '$.rows[1].a.b', message: 'expected an integer' },
  ]);
});
