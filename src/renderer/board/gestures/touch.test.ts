// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { keepFocusAfterTap } from './touch.ts';

test.each([
  ['a tap', 'touch', true],
  ['a click', 'mouse', false],
])('keeps the focus only in a field that %s has opened', (_case, pointerType, isKept) => {
  document.body.innerHTML = '<div id="board"></div><textarea></textarea>';
  const board = document.querySelector<HTMLElement>('#board') ?? document.body;
  const release = keepFocusAfterTap(board);
  const press = () => board.dispatchEvent(Object.assign(new Event('pointerdown'), { pointerType }));
  // `dispatchEvent` returns false if a listener has called `preventDefault`, which works only on a
  // cancelable event.
  const takesFocus = () => board.dispatchEvent(new MouseEvent('mousedown', { cancelable: true }));
  press();
  document.querySelector('textarea')?.focus();
  expect(takesFocus()).toBe(!isKept);
  // This time the field has the focus before the press, so the tap has not opened it and the mouse
  // event must pass.
  press();
  expect(takesFocus()).toBe(true);
  release();
});
