import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MessageBox } from '../../../desktop/contract.ts';
import { createFakeChannels, createFakeWindow } from './fakeWindow.ts';
import { installVrAutosaveCloseGuard, VR_AUTOSAVE_FLUSH_CLOSE_TIMEOUT_MS } from './vrAutosaveCloseGuard.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const fake = createFakeWindow();
  const { channels, call } = createFakeChannels();
  const message = vi.fn(async (_box: MessageBox) => 0);
  const application = { locale: 'en-US' };
  const guard = installVrAutosaveCloseGuard(fake.window, channels, { application, dialogs: { message } });
  const respond = (answer: object, sender: unknown = fake.page) => {
    const { requestId } = fake.sent.at(-1)!.payload as { requestId: string };
    return call('vr-builder:flush-autosave-response', { requestId, ...answer }, sender);
  };
  return { ...fake, application, guard, message, respond };
}

test('closes after its own page has saved', async () => {
  const { window, sent, respond } = setUp();
  window.close();
  window.close();
  expect(sent).toHaveLength(1);
  await respond({ success: true }, {});
  await respond({ success: true, requestId: 'another' });
  expect(window.destroyed).toBe(false);
  await respond({ success: true });
  await vi.advanceTimersByTimeAsync(0);
  expect(window.destroyed).toBe(true);
});

test.each([
  { button: 'Keep open', isClosed: false },
  { button: 'Close', isClosed: true },
])('asks before it cancels unfinished work: $button', async ({ button, isClosed }) => {
  const { window, sent, respond, message } = setUp();
  message.mockImplementation(async ({ buttons }) => buttons.indexOf(button));
  const unfinished = { files: 3, isExporting: false, isPublishing: false };
  window.close();
  await respond({ success: true, unfinished });
  await vi.advanceTimersByTimeAsync(0);
  expect(message).toHaveBeenCalledWith(
    expect.objectContaining({ message: '3 files are still being added to the tour.' }),
  );
  expect([window.destroyed, sent.length]).toEqual([false, isClosed ? 2 : 1]);
  if (isClosed) await respond({ success: true, unfinished });
  await vi.advanceTimersByTimeAsync(0);
  expect([window.destroyed, message.mock.calls.length]).toEqual([isClosed, 1]);
});

test('asks before it ends a publication with the main window, but not with the window of the builder', async () => {
  const { window, guard, emitFromPage, respond, message } = setUp();
  const unfinished = { files: 0, isExporting: false, isPublishing: true };
  emitFromPage('did-finish-load');
  const closing = guard.saveForMainWindow();
  await respond({ success: true, unfinished });
  expect(await closing).toBe('canceled');
  window.close();
  await respond({ success: true, unfinished });
  await vi.advanceTimersByTimeAsync(0);
  expect([window.destroyed, message.mock.calls.length]).toEqual([true, 1]);
});

test('closes without an answer when the unfinished work is done', async () => {
  const { window, respond, message } = setUp();
  message.mockImplementation(
    ({ signal }) => new Promise((resolve) => signal?.addEventListener('abort', () => resolve(0))),
  );
  window.close();
  await respond({ success: true, unfinished: { files: 3, isExporting: false, isPublishing: false } });
  await vi.advanceTimersByTimeAsync(1_000);
  await respond({ success: true, unfinished: { files: 0, isExporting: false, isPublishing: false } });
  await vi.advanceTimersByTimeAsync(0);
  await respond({ success: true });
  await vi.advanceTimersByTimeAsync(0);
  expect(window.destroyed).toBe(true);
});

test('stays open and tells the user in the current language when the page does not answer', async () => {
  const { window, message, application } = setUp();
  application.locale = 'ko';
  window.close();
  await vi.advanceTimersByTimeAsync(VR_AUTOSAVE_FLUSH_CLOSE_TIMEOUT_MS);
  expect(message).toHaveBeenCalledOnce();
  expect(message.mock.calls[0]?.[0].message).toMatch(/[가-힣]/);
  expect(window.destroyed).toBe(false);
});

test.each(['before the close', 'during the close'])('closes when its page has crashed %s', async (moment) => {
  const { window, page, message } = setUp();
  if (moment === 'before the close') page.crash();
  window.close();
  if (moment === 'during the close') page.crash();
  expect(window.destroyed).toBe(true);
  await vi.advanceTimersByTimeAsync(VR_AUTOSAVE_FLUSH_CLOSE_TIMEOUT_MS);
  expect(message).not.toHaveBeenCalled();
});

test.each([
  { answer: { success: true }, outcome: 'saved' },
  { answer: { success: false, error: 'vr_team_source_local_conflict' }, outcome: 'unsaved' },
])('keeps the main window open unless the edits are saved: $outcome', async ({ answer, outcome }) => {
  const { guard, emitFromPage, message, respond, window } = setUp();
  emitFromPage('did-finish-load');
  const allowed = guard.saveForMainWindow();
  await respond(answer);
  expect(await allowed).toBe(outcome);
  expect(message).toHaveBeenCalledTimes(outcome === 'saved' ? 0 : 1);
  expect(window.destroyed).toBe(false);
});

test('lets the main window close while the page of the builder hangs', async () => {
  const { guard, emit, emitFromPage, message } = setUp();
  emitFromPage('did-finish-load');
  const allowed = guard.saveForMainWindow();
  emit('unresponsive');
  await vi.advanceTimersByTimeAsync(VR_AUTOSAVE_FLUSH_CLOSE_TIMEOUT_MS);
  expect(await allowed).toBe('saved');
  expect(message).not.toHaveBeenCalled();
});
