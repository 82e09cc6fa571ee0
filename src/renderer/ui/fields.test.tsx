// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { NumberField } from './fields.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('keeps the thousands of a pasted whole number', () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  const onChange = vi.fn();
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <MantineProvider>
        <NumberField allowDecimal={false} onChange={onChange} />
      </MantineProvider>,
    ),
  );
  const field = document.querySelector('input') as HTMLInputElement;
  const clipboardData = { getData: () => '1,920' };
  const paste = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  act(() => {
    // If the field doesn't replace the text itself, the browser inserts it.
    if (!field.dispatchEvent(paste)) return;
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, '1,920');
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
  expect(onChange).toHaveBeenLastCalledWith(1920);
  act(() => root.unmount());
});
