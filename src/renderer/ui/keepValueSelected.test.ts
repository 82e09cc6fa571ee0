// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { keepValueSelected } from './keepValueSelected.ts';

test('keeps a value selected at the first click after the keyboard has reached it', () => {
  const stop = keepValueSelected();
  document.body.innerHTML = '<input inputmode="numeric" value="12"><input value="Name">';
  const [number, name] = document.querySelectorAll('input') as unknown as [HTMLInputElement, HTMLInputElement];
  /** Returns whether the click has placed the caret. */
  const press = (field: HTMLInputElement) => {
    field.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
    field.focus();
    // Like Chromium, place the caret in a selected text after the click.
    const isSelected = field.selectionStart !== field.selectionEnd;
    if (!isSelected) field.setSelectionRange(1, 1);
    field.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    if (isSelected) field.setSelectionRange(1, 1);
    return field.selectionStart === 1;
  };
  const reach = (field: HTMLInputElement) => {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }));
    field.focus();
    field.select();
  };
  reach(number);
  number.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, button: 2 }));
  expect(number.selectionEnd, 'while the context menu is open').toBe(2);
  expect([press(number), press(number)]).toEqual([false, true]);
  reach(number);
  number.setSelectionRange(1, 1);
  expect(press(number), 'after the user has moved the caret').toBe(true);
  reach(name);
  expect([press(name), press(number)], 'a text, and a field without the focus').toEqual([true, true]);
  number.focus();
  number.select();
  expect(press(number), 'the second click').toBe(true);
  stop();
});
