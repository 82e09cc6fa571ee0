// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { watchTyping } from './typingPause.ts';

test('lets a reload wait until the user has finished a stroke', async () => {
  vi.useFakeTimers();
  const typing = watchTyping(() => false);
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

test.each([
  ['begin a text that was just opened', 'textarea', false],
  ['click with a tool that was just chosen', 'button', true],
])('gives the user time to %s', async (_case, focused, hasDrawingTool) => {
  vi.useFakeTimers();
  const typing = watchTyping(() => hasDrawingTool);
  const ended = vi.fn();
  const element = document.createElement(focused);
  document.body.append(element);
  element.focus();
  void typing.waitForPause().then(ended);
  await vi.advanceTimersByTimeAsync(1_500);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(ended).toHaveBeenCalled();
  typing.stop();
  vi.useRealTimers();
});
