/*
 * Runs the startup failure handler against a fake application built on real event emitters. Its
 * quit first emits before-quit, which a listener can prevent, and only then counts itself and
 * emits will-quit. Error dialogs stay open until the test calls their answer, so a test can look
 * at the state while the user is still reading.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { ApplicationEvents } from '../../desktop/contract.ts';
import { createEvents, isPrevented } from '../../desktop/events.ts';
import { createStartupFailureHandler } from './startupFailure.ts';

// The handler sets the exit code of the real process, so a leftover 1 would make the whole test
// run count as failed.
afterEach(() => {
  process.exitCode = undefined;
});

function setUp() {
  const events = createEvents<ApplicationEvents>();
  const boxes: { text: string; answer: () => void }[] = [];
  let quits = 0;
  const quit = (): void => {
    if (isPrevented((request) => events.emit('before-quit', request))) return;
    quits += 1;
    events.emit('will-quit');
  };
  const fail = createStartupFailureHandler({
    application: { ...events, locale: 'en-US', quit, exit: vi.fn() as never },
    dialogs: { error: (_title, text) => new Promise((answer) => boxes.push({ text, answer })) },
    // Closing the last window quits the program.
    closeSplashWindow: quit,
    logger: { error: () => {} },
  });
  return { fail, quit, boxes, quits: () => quits };
}

test('keeps the program running until the user has closed the error dialog', async () => {
  const { fail, boxes, quits } = setUp();
  const failed = fail(Object.assign(new Error('x'), { code: 'EACCES' }));
  // The first call has already marked the failure as handled, so this one returns at once and
  // opens no second box.
  await fail(new Error('another'));
  await vi.waitFor(() => expect(boxes).toHaveLength(1));
  expect(boxes[0]?.text).toMatch(/: EACCES$/);
  // Closing the splash has already asked to quit here, and the before-quit listener of the handler
  // held that back.
  expect(quits()).toBe(0);
  boxes[0]?.answer();
  await failed;
  expect([quits(), process.exitCode]).toEqual([1, 1]);
});

test.each([
  ['EROFS', /cannot write to its data folder/],
  ['ENOSPC', /disk is full/],
  ['program_not_responding', /does not respond/],
  ['browser_start_failed', /Update or reinstall it/],
  ['browser_is_snap', /Install Google Chrome or Microsoft Edge/],
  ['auth_startup_timeout', /install the app again/],
])('names the cause of %s', async (code, text) => {
  const { fail, boxes } = setUp();
  // Not awaited, because the dialog is never answered and the promise stays pending.
  void fail(Object.assign(new Error('x'), { code }));
  await vi.waitFor(() => expect(boxes[0]?.text).toMatch(text));
});

test('reports no failure for errors that follow after the user has ended the start', async () => {
  const { fail, quit, boxes } = setUp();
  quit();
  await fail(new Error('browser_gone'));
  expect(boxes).toEqual([]);
});
