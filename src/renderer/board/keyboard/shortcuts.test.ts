import { expect, test } from 'vitest';
import { matchesShortcut } from './shortcuts.ts';

test.each([
  ['matches a Korean letter by its position on the keyboard', 'ㅅ', 'KeyT', 'T', true],
  ['matches a key that the input method handles', 'Process', 'KeyT', 'T', true],
  ['matches a Latin letter on another keyboard layout', 'y', 'KeyZ', 'Y', true],
  ['ignores the position of another Latin letter', 'y', 'KeyZ', 'Z', false],
])('%s', (_case, key, code, shortcut, matches) => {
  const event = { key, code, ctrlKey: false, metaKey: false, shiftKey: false, altKey: false };
  expect(matchesShortcut(event, shortcut)).toBe(matches);
});
