/*
 * Checks that a navigation which stops loading before it finishes leaves no announcement behind,
 * so that the next question counts as a close. A fake session stands in for the browser, and the
 * test fires its events in the browser's order.
 */
import { expect, test, vi } from 'vitest';
import type { Session } from '../protocol.ts';
import { answerBeforeUnloadDialogs } from './beforeUnloadDialogs.ts';

const PAGE = 'page';

test('still asks the program before closing after an aborted reload', () => {
  const { session, emit } = fakeSession();
  const onClose = vi.fn();
  answerBeforeUnloadDialogs(session, PAGE, { admits: () => true, isEnding: () => false, onClose });

  emit('Page.frameStartedNavigating', { frameId: PAGE, url: 'http://app.localhost/index.html' });
  emit('Page.frameStartedLoading', { frameId: PAGE });
  emit('Page.frameStoppedLoading', { frameId: PAGE });
  // With the announcement still stored, its `http:` address would be accepted at once and
  // `onClose` would not be called.
  emit('Page.javascriptDialogOpening', { type: 'beforeunload', frameId: PAGE });

  expect(session.send).toHaveBeenCalledWith('Page.handleJavaScriptDialog', { accept: false });
  expect(onClose).toHaveBeenCalledOnce();
});

function fakeSession() {
  // Holds one listener per event name; a second one would replace the first.
  const listeners = new Map<string, (event: object) => void>();
  const session = {
    on: (name: string, listener: (event: object) => void) => listeners.set(name, listener),
    send: vi.fn(async () => ({})),
  } as unknown as Session;
  return { session, emit: (name: string, event: object) => listeners.get(name)?.(event) };
}
