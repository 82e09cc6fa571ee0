// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { TextFields } from './LookFields.tsx';

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: String }) }));
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('shows the name of an imported font without its replacements', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const text = { fontFamily: '"Calibri", sans-serif', fontSize: 20, bold: false, italic: false, underline: false };
  await act(async () =>
    root.render(
      <MantineProvider>
        <TextFields text={{ ...text, align: 'left' }} onChange={() => {}} />
      </MantineProvider>,
    ),
  );
  expect(document.querySelector('input')?.value).toBe('Calibri');
  await act(async () => root.unmount());
});
