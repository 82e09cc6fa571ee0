// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { CommentComposer } from './CommentComposer.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

test.each([
  ['first', [0, 1]],
  ['last', [1, 0]],
])('keeps the order of two unsent replies if the earlier one fails %s', async (name, failures) => {
  const answers: ((isSent: boolean) => void)[] = [];
  const onSend = () => new Promise<boolean>((resolve) => answers.push(resolve));
  const screen = document.createElement('div');
  const composer = <CommentComposer userId="u" assets={{} as BoardAssets} name={name} label="Reply" onSend={onSend} />;
  await act(async () => createRoot(screen).render(<MantineProvider>{composer}</MantineProvider>));
  const field = screen.querySelector('textarea') as HTMLTextAreaElement;
  const write = (text: string) =>
    act(async () => {
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  for (const text of ['Oak floor.', 'And white walls.']) {
    await write(text);
    await act(async () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  }
  await write('Thanks!');
  for (const index of failures) await act(async () => answers[index]?.(false));
  expect(field.value).toBe('Oak floor.\n\nAnd white walls.\n\nThanks!');
});
