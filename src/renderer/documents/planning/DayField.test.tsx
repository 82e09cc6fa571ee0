// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { DayField } from './DayField.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test.each([
  ['2027-03-05', 'Enter', ['2027-03-05']],
  ['0027-03-05', 'Enter', []],
  ['2027-03-05', 'Escape', []],
  ['2027-03-05', null, ['2027-03-05']],
])('commits a complete date with Enter, or if the field is removed: %s, %s', (typed, key, expected) => {
  const committed: string[] = [];
  const root = createRoot(document.body);
  act(() => root.render(<DayField value="2026-03-05" onCommit={(day) => committed.push(day)} />));
  const field = document.querySelector('input') as HTMLInputElement;
  const press = (key: string) =>
    act(() => void field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));
  press('2');
  field.value = typed;
  if (key) press(key);
  act(() => root.unmount());
  expect(committed).toEqual(expected);
});

test('leaves undo to the page until a date is typed, and then cancels the typing', () => {
  const root = createRoot(document.body);
  act(() => root.render(<DayField value="2026-03-05" onCommit={() => {}} />));
  const field = document.querySelector('input') as HTMLInputElement;
  const press = (init: KeyboardEventInit) =>
    act(() => void field.dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true })));
  const isTyping = () => !field.hasAttribute('data-unchanged');
  press({ key: 'Control', ctrlKey: true });
  expect(isTyping()).toBe(false);
  press({ key: '2' });
  expect(isTyping()).toBe(true);
  press({ key: 'z', code: 'KeyZ', ctrlKey: true });
  expect(isTyping()).toBe(false);
  act(() => root.unmount());
});
