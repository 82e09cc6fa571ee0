// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { QuickAdd } from './QuickAdd.tsx';

test('adds typed text as it is, and a task for each line of a pasted list', async () => {
  const onAdd = vi.fn();
  const { screen, close } = await openTestScreen(
    <QuickAdd text=" SGP 1/2 배관 " onType={() => {}} onAdd={onAdd} hasFocus={false} onFocus={() => {}} />,
  );
  const field = screen.querySelector('input') as HTMLInputElement;
  const send = (event: Event) => act(() => void field.dispatchEvent(event));
  send(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  const paste = (text: string) =>
    send(Object.assign(new Event('paste', { bubbles: true }), { clipboardData: { getData: () => text } }));
  paste('Tiling 1/3\r\n\r\n  Paint\t3 days\r\n');
  // The browser pastes a single line into the field.
  paste('Doors 5/8\r\n');
  expect(onAdd.mock.calls).toEqual([[['SGP 1/2 배관']], [['Tiling 1/3', 'Paint 3 days']]]);
  close();
});
