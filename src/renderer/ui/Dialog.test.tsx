// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { Dialog } from './Dialog.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('ignores Enter on a button while it is still held from the button that has opened the dialog', () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <MantineProvider env="test">
        <Dialog open insistent onClose={() => {}} title="Leave?" actions={<button type="button">Leave</button>} />
      </MantineProvider>,
    ),
  );
  const isAllowed = (repeat: boolean) =>
    document
      .querySelector('footer button')
      ?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true }));
  expect([isAllowed(true), isAllowed(false)]).toEqual([false, true]);
  act(() => root.unmount());
});
