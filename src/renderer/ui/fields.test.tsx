// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { NumberField } from './fields.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('selects the number when a dialog focuses it, and reads whole numbers as they are meant', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  const onChange = vi.fn();
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <MantineProvider>
        <NumberField allowDecimal={false} value={7} onChange={onChange} />
      </MantineProvider>,
    ),
  );
  const field = document.querySelector('input') as HTMLInputElement;
  act(() => field.focus());
  await expect.poll(() => [field.selectionStart, field.selectionEnd]).toEqual([0, 1]);
  const enter = (text: string) => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };
  const clipboardData = { getData: () => '1,920' };
  const paste = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  act(() => {
    field.select();
    // If the field doesn't replace the text itself, the browser inserts it.
    if (field.dispatchEvent(paste)) enter('1,920');
  });
  expect(onChange).toHaveBeenLastCalledWith(1920);

  const typed = ['2', '2.', '2.5'].map((text) => {
    act(() => enter(text));
    return [field.value, onChange.mock.lastCall?.[0]];
  });
  expect(typed.slice(1)).toEqual([
    ['2.', 2],
    ['2.5', 3],
  ]);
  act(() => enter('1.920'));
  expect(onChange).toHaveBeenLastCalledWith(1920);
  act(() => root.unmount());
});
