// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { NumberField } from './NumberField.tsx';
import { openTestScreen, typeInto } from './testScreen.ts';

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

test('shows what is typed until the user leaves the field or the value changes elsewhere', async () => {
  const emptyIsZero = (next: number | string) => Number(next) || 0;
  const ignoreSmall = (next: number | string) => (Number(next) >= 4 ? Math.min(100, Number(next)) : null);
  const cases = [
    { read: emptyIsZero, texts: ['', '5', '50'], shown: ['', '5%', '50%'], left: '50%' },
    { read: emptyIsZero, texts: ['150'], shown: ['150%'], left: '100%' },
    { read: ignoreSmall, texts: ['1', '15', '150'], shown: ['1%', '15%', '100%'], left: '100%' },
    { read: ignoreSmall, texts: ['', '2'], shown: ['', '2%'], left: '30%' },
    { read: ignoreSmall, texts: [''], shown: [''], left: '30%', allowDecimal: false },
  ];
  for (const { texts, shown, left, ...props } of cases) {
    const { screen, close } = await openTestScreen(<Progress {...props} />);
    const field = screen.querySelector('input') as HTMLInputElement;
    act(() => field.focus());
    const seen: string[] = [];
    for (const text of texts) {
      await typeInto(field, text);
      seen.push(field.value);
    }
    expect(seen).toEqual(shown);
    act(() => field.blur());
    expect([field.value, screen.querySelector('output')?.textContent]).toEqual([left, left]);

    act(() => field.focus());
    await typeInto(field, '60');
    act(() => screen.querySelector<HTMLElement>('[data-undo]')?.click());
    expect(field.value, 'after undo').toBe(left);
    close();
  }
});

interface ProgressProps {
  read: (next: number | string) => number | null;
  allowDecimal?: boolean;
}

function Progress({ read, ...rest }: ProgressProps) {
  const [[value, previous], setValues] = useState<[number, number]>([30, 30]);
  return (
    <>
      <NumberField
        min={4}
        max={100}
        suffix="%"
        value={value}
        onChange={(next) => setValues([read(next) ?? value, value])}
        {...rest}
      />
      <output>{value}%</output>
      <button type="button" data-undo onClick={() => setValues([previous, previous])} />
    </>
  );
}
