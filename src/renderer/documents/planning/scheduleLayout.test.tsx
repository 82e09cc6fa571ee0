// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { useIsPhoneSchedule, useKeptLayout } from './scheduleLayout.ts';

const Schedule = () => <p>{useIsPhoneSchedule() ? 'phone' : 'desktop'}</p>;

function OpenForm() {
  useKeptLayout();
  return null;
}

test('does not change the layout of the schedule while a form is open', async () => {
  let matches = false;
  const listeners = new Set<(event: { matches: boolean }) => void>();
  vi.stubGlobal('matchMedia', () => ({
    matches,
    addEventListener: (_type: string, listener: () => void) => listeners.add(listener),
    removeEventListener() {},
  }));
  const layout = () => schedule.screen.querySelector('p')?.textContent;
  const schedule = await openTestScreen(<Schedule />);
  const form = await openTestScreen(<OpenForm />);
  await act(async () => {
    matches = true;
    for (const listener of listeners) listener({ matches });
  });
  expect(layout()).toBe('desktop');
  form.close();
  expect(layout()).toBe('phone');
  schedule.close();
});
