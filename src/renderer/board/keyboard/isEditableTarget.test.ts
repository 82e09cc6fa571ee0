// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { needsKey } from './isEditableTarget.ts';

const KEYS = ['z', 'Delete', 'Enter', 'ArrowUp', ' '];

test.each([
  ['a text field', '<input>', KEYS],
  ['a list', '<input readonly aria-expanded="false">', ['Delete', 'Enter', 'ArrowUp', ' ']],
  ['an open list', '<input readonly aria-expanded="true">', KEYS],
  ['a slider', '<input type="range">', ['ArrowUp', ' ']],
  ['a switch', '<input type="checkbox">', [' ']],
  ['a switch in a dialog', '<div role="dialog"><input type="checkbox"></div>', KEYS],
])('%s keeps only the keys that it needs', (_, html, needed) => {
  document.body.innerHTML = html;
  const field = document.querySelector('input');
  expect(KEYS.filter((key) => needsKey(field, key))).toEqual(needed);
});
