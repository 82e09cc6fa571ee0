import { expect, test } from 'vitest';
import { fieldsOfJson, isTooDeep } from './request.ts';

const nested = (levels: number, inner = '') => '[{"a":'.repeat(levels / 2) + (inner || '1') + '}]'.repeat(levels / 2);

test.each([
  ['the deepest page', nested(2_000), false],
  ['more levels', nested(2_002), true],
  ['many short lists', `[${'[],'.repeat(5_000)}[]]`, false],
  ['brackets in texts', JSON.stringify(['['.repeat(5_000), `\\"${'{'.repeat(5_000)}`, '\\']), false],
  ['more levels after a text with escapes', `["\\\\\\"\\\\",${nested(2_002)}]`, true],
  ['an incomplete text', `["${'['.repeat(5_000)}`, false],
])('recognizes JSON that is too deep for the database: %s', (_, json, expected) => {
  expect(isTooDeep(json)).toBe(expected);
});

test.each([
  [
    { name: 'a, "b": [c]\\', count: 1, none: null, nodes: [{ text: '}],"\\"' }, [1]], empty: {} },
    {
      name: JSON.stringify('a, "b": [c]\\'),
      count: '1',
      none: 'null',
      nodes: '[{"text":"}],\\"\\\\\\""},[1]]',
      empty: '{}',
    },
  ],
  [{}, {}],
  [[{ a: 1 }], null],
  ['{"a":1', null],
  ['{"a" 1}', null],
  ['{"a":[1]}{"a":[2]}', null],
])('splits a record into the texts of its fields: %j', (value, expected) => {
  const fields = fieldsOfJson(typeof value === 'string' ? value : JSON.stringify(value));
  expect(fields && Object.fromEntries(fields)).toEqual(expected);
});
