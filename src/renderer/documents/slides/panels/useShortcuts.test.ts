import { expect, test } from 'vitest';
import { keyNameOf } from './useShortcuts.ts';

test.each([
  ['v', 'KeyV', 'v'],
  ['ㅍ', 'KeyV', 'V'],
  ['}', 'BracketRight', ']'],
  // On a French keyboard, this key lies where others have M.
  [',', 'KeyM', ','],
  ['Escape', 'Escape', 'Escape'],
])('%s on %s counts as %s', (key, code, name) => {
  expect(keyNameOf({ key, code })).toBe(name);
});
