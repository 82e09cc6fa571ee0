// @vitest-environment jsdom
import { MantineProvider, Popover } from '@mantine/core';
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { askWhich, ConfirmDialog, confirm } from './confirm.tsx';
import { mantineTheme } from './mantineTheme.ts';
import { openTestScreen } from './testScreen.ts';

test('ignores Enter until the user can have read the question', async () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(10_000);
  const { close } = await openTestScreen(<ConfirmDialog />);
  await act(async () => void confirm({ title: 'Replace?', confirmLabel: 'Replace' }));
  const isAllowed = (time: number) => {
    now.mockReturnValue(time);
    return document
      .querySelector('footer button:last-child')
      ?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  };
  expect([isAllowed(10_100), isAllowed(11_000)]).toEqual([false, true]);
  await act(async () => document.querySelector<HTMLElement>('footer button')?.click());
  close();
  vi.restoreAllMocks();
});

test('carries out neither of two actions after Escape or the close button', async () => {
  const { close } = await openTestScreen(<ConfirmDialog />);
  const question = { title: 'New version?', confirmLabel: 'New version', otherLabel: 'Add separately' };
  const press = (selector: string) => document.querySelector<HTMLElement>(selector)?.click();
  const ways = [
    () => dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })),
    () => press('header button'),
    () => press('footer button:first-child'),
    () => press('footer button:last-child'),
  ];
  const answers: (boolean | null)[] = [];
  for (const answer of ways) {
    await act(async () => void askWhich(question).then((chosen) => answers.push(chosen)));
    await act(async () => void answer());
  }
  expect(answers).toEqual([null, null, false, true]);
  close();
});

test('asks above a list that is still open', async () => {
  const { close } = await openTestScreen(
    <MantineProvider theme={mantineTheme} env="test">
      <Popover opened>
        <Popover.Target>
          <button type="button">Find</button>
        </Popover.Target>
        <Popover.Dropdown data-list>Results</Popover.Dropdown>
      </Popover>
      <ConfirmDialog />
    </MantineProvider>,
  );
  await act(async () => void confirm({ title: 'Share?', confirmLabel: 'Share' }));
  const list = document.querySelector<HTMLElement>('[data-list]');
  const question = document.querySelector('footer')?.closest<HTMLElement>('[style*="--mb-z-index"]');
  expect(Number(question?.style.getPropertyValue('--mb-z-index'))).toBeGreaterThan(Number(list?.style.zIndex));
  await act(async () => document.querySelector<HTMLElement>('footer button')?.click());
  close();
});
