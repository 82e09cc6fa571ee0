import { expect, test } from 'vitest';
import { freeNumberedName } from './texts.ts';

test.each([
  ['Board 2', ['Board 1']],
  ['Board 4', ['Board 2', 'Board 3']],
  ['Board 3', ['Hall', 'Kitchen']],
])('names a new board "%s" beside %j', (name, taken) => {
  expect(freeNumberedName((number) => `Board ${number}`, taken)).toBe(name);
});
