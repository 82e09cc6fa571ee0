// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { watchTyping } from './typingPause.ts';

test('lets a reload wait until the user has finished a stroke', async () => {
  vi.useFakeTimers();
  const typing = watchTyping();
  const ended = vi.fn();
  const send = (name: string, buttons: number) => dispatchEvent(new MouseEvent(name, { buttons }));
  send('pointerdown', 1);
  void typing.waitForPause().then(ended);
  send('pointermove', 1);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(ended).not.toHaveBeenCalled();
  send('pointerup', 0);
  await vi.advanceTimersByTimeAsync(200);
  expect(ended).toHaveBeenCalled();
  typing.stop();
  vi.useRealTimers();
});

test('gives the user time to begin a text that was just opened', async () => {
  vi.useFakeTimers();
  const typing = watchTyping();
  const ended = vi.fn();
  const field = document.createElement('textarea');
  document.body.append(field);
  field.focus();
  void typing.waitForPause().then(ended);
  await vi.advanceTimersByTimeAsync(1_500);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(ended).toHaveBeenCalled();
  typing.stop();
  vi.useRealTimers();
});
