// @vitest-environment jsdom
import { act, useLayoutEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useUndoKeys } from './useSettingsHistory.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Page(history: Parameters<typeof useUndoKeys>[0]) {
  useUndoKeys(history);
  return null;
}

function PageWithKey(history: Parameters<typeof useUndoKeys>[0]) {
  useUndoKeys(history);
  useLayoutEffect(() => {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true }));
  });
  return null;
}

test('undoes and redoes with Korean input, too', () => {
  const [undo, redo] = [vi.fn(), vi.fn()];
  const root = createRoot(document.body);
  act(() => root.render(<Page undo={undo} redo={redo} canUndo canRedo />));
  for (const shiftKey of [false, true]) {
    const keys = { key: 'ㅋ', code: 'KeyZ', ctrlKey: true, shiftKey };
    document.body.dispatchEvent(new KeyboardEvent('keydown', { ...keys, bubbles: true }));
    expect([undo, redo].map(({ mock }) => mock.calls.length)).toEqual([1, shiftKey ? 1 : 0]);
  }
  act(() => root.unmount());
});

test('undoes the work that the page shows, even if the key is pressed right after that has changed', () => {
  const [before, now, redo] = [vi.fn(), vi.fn(), vi.fn()];
  const root = createRoot(document.body);
  for (const undo of [before, now]) act(() => root.render(<PageWithKey undo={undo} redo={redo} canUndo canRedo />));
  expect([before, now].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  act(() => root.unmount());
});

test.each([
  ['a text field', '<input>', false],
  ['a list after a choice', '<input readonly aria-expanded="false">', true],
  ['an open list', '<input readonly aria-expanded="true">', false],
])('handles undo only if the focused field does not need it: %s', (_case, field, isHandled) => {
  const undo = vi.fn();
  const screen = document.body.appendChild(document.createElement('div'));
  const root = createRoot(screen);
  act(() => root.render(<Page undo={undo} redo={undo} canUndo canRedo />));
  document.body.insertAdjacentHTML('beforeend', field);
  const keys = { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true };
  document.querySelector('input')?.dispatchEvent(new KeyboardEvent('keydown', keys));
  expect(undo).toHaveBeenCalledTimes(isHandled ? 1 : 0);
  act(() => root.unmount());
  document.body.replaceChildren();
});
