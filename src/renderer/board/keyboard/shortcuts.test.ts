import { expect, test } from 'vitest';
import { matchesShortcut } from './shortcuts.ts';

test.each([
  ['a Korean letter by its place', 'ㅅ', 'KeyT', 'T', true],
  ['a key that the input method has taken', 'Process', 'KeyT', 'T', true],
  ['a Latin letter that lies elsewhere', 'y', 'KeyZ', 'Y', true],
  ['the place of another Latin letter', 'y', 'KeyZ', 'Z', false],
])('%s', (_case, key, code, shortcut, matches) => {
  const event = { key, code, ctrlKey: false, metaKey: false, shiftKey: false, altKey: false };
  expect(matchesShortcut(event, shortcut)).toBe(matches);
});
