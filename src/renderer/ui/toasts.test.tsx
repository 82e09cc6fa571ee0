// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { Notifications, notifications } from '@mantine/notifications';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { addToast, followWindowFocus } from './toasts.tsx';

// Shows toasts in a real `Notifications` list under jsdom and checks which texts are on the page
// as fake time passes. One root is rendered before the first test and shared by all of them, so
// the list is emptied before each test. `followWindowFocus` reads `isFocused` through the replaced
// `document.hasFocus`, which lets a test decide whether the user looks at the window.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/** React has to render every second: a toast that disappears starts another timer. */
function wait(seconds: number): void {
  for (let second = 0; second < seconds; second += 1) act(() => vi.advanceTimersByTime(1_000));
}
let isFocused = true;
const isShown = (text: string) => document.body.textContent?.includes(text);

beforeAll(() => {
  vi.useFakeTimers();
  document.hasFocus = () => isFocused;
  followWindowFocus();
  window.matchMedia = () => ({ matches: false, addEventListener() {}, removeEventListener() {} }) as never;
  document.body.innerHTML = '<main></main>';
  const root = createRoot(document.querySelector('main') as Element);
  act(() =>
    root.render(
      <MantineProvider>
        <Notifications limit={4} />
      </MantineProvider>,
    ),
  );
});
// 'sending' from the first test has no timer, and would still take one of the four places later.
beforeEach(() => act(() => notifications.clean()));

test('keeps the progress that replaces a toast when its action is clicked', () => {
  // Replaces the toast while its own button is handling the click. `addToast` then finds another
  // toast under 'photos' after `onClick`, and doesn't dismiss it.
  const retry = () => addToast({ message: 'sending', duration: 0, replaceKey: 'photos' });
  act(() => void addToast({ message: 'failed', replaceKey: 'photos', actions: [{ label: 'Retry', onClick: retry }] }));
  act(() => [...document.querySelectorAll('button')].find((one) => one.textContent === 'Retry')?.click());
  wait(1);
  expect(isShown('sending')).toBe(true);
});

test('shows the full time of a toast that replaces another one', () => {
  const copy = (message: string) => act(() => void addToast({ message, duration: 5_000, replaceKey: 'copy' }));
  copy('first');
  wait(4);
  copy('second');
  // Eight seconds after 'first' appeared, its timer of about 5 seconds would be over. The one of
  // 'second' has run for only four.
  wait(4);
  expect(isShown('second')).toBe(true);
  wait(3);
  expect(isShown('second')).toBe(false);
});

test('shows a message although four questions wait for the user, and then the questions again', () => {
  const questions = ['one', 'two', 'three', 'four'];
  act(() => questions.forEach((message) => void addToast({ message, duration: 0 })));
  // The error has a timer and so priority 1, which puts it before the questions with priority 0.
  act(() => void addToast({ type: 'error', message: 'failed' }));
  expect(isShown('failed')).toBe(true);
  wait(20);
  expect(isShown('failed')).toBe(false);
  expect(questions.every(isShown)).toBe(true);
});

test('keeps toasts until the user looks at the window again', () => {
  const focus = (next: boolean) => {
    // Must be set before the event, because the listener asks `hasFocus` at once.
    isFocused = next;
    act(() => void dispatchEvent(new Event(next ? 'focus' : 'blur')));
  };
  act(() => void addToast({ message: 'copied' }));
  wait(2);
  focus(false);
  act(() => void addToast({ type: 'success', message: 'PDF saved' }));
  wait(60);
  expect(['copied', 'PDF saved'].every(isShown)).toBe(true);
  focus(true);
  wait(4);
  expect(isShown('PDF saved')).toBe(true);
  wait(4);
  expect(['copied', 'PDF saved'].some(isShown)).toBe(false);
});
