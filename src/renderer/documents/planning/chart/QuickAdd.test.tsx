// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { QuickAdd } from './QuickAdd.tsx';

test.each([
  ['Tiles\r\n\r\n  Paint\t3 days \n', [[['Old Tiles', 'Paint 3 days']]]],
  ['Tiles\n', []],
])('adds a task for each pasted line, and leaves a single line to the browser', async (pasted, expected) => {
  const onAdd = vi.fn();
  const { screen, close } = await openTestScreen(
    <QuickAdd text="Old " onType={() => {}} onAdd={onAdd} hint={undefined} hasFocus={false} onFocus={() => {}} />,
  );
  const field = screen.querySelector('input') as HTMLInputElement;
  field.setSelectionRange(4, 4);
  const clipboardData = { getData: () => pasted };
  await act(async () => field.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), { clipboardData })));
  expect(onAdd.mock.calls).toEqual(expected);
  close();
});
