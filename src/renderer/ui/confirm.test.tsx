// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { ConfirmDialog, confirm } from './confirm.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('ignores Enter until the user can have read the question', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  const now = vi.spyOn(performance, 'now').mockReturnValue(10_000);
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <MantineProvider env="test">
        <ConfirmDialog />
      </MantineProvider>,
    ),
  );
  await act(async () => void confirm({ title: 'Replace?', confirmLabel: 'Replace' }));
  const isAllowed = (time: number) => {
    now.mockReturnValue(time);
    return document
      .querySelector('footer button:last-child')
      ?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  };
  expect([isAllowed(10_100), isAllowed(11_000)]).toEqual([false, true]);
  act(() => root.unmount());
  vi.restoreAllMocks();
});
