import { expect, test } from 'vitest';
import { freeCopyName, freeNumberedName } from './texts.ts';

test.each([
  ['Board 2', ['Board 1']],
  ['Board 4', ['Board 2', 'Board 3']],
  ['Board 3', ['Hall', 'Kitchen']],
])('names a new board "%s" beside %j', (name, taken) => {
  expect(freeNumberedName((number) => `Board ${number}`, taken)).toBe(name);
});

test.each([
  ['Plan', ['Plan'], 'Copy of Plan'],
  ['Plan', ['Plan', 'Copy of Plan'], 'Copy of Plan 2'],
  ['Copy of Plan', ['Plan', 'Copy of Plan'], 'Copy of Plan 2'],
  ['Copy of Plan 2', ['Copy of Plan', 'Copy of Plan 2'], 'Copy of Plan 3'],
  ['Floor 2', ['Floor 2'], 'Copy of Floor 2'],
])('names a copy of "%s" beside %j "%s"', (name, taken, expected) => {
  expect(freeCopyName(name, taken, (copied) => `Copy of ${copied}`)).toBe(expected);
});
