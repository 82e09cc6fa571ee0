/*
 * Plays the page's side of the startup handshake against a fake window and fake channels. The
 * setup installs the handlers and begins one navigation, and each test then sends reports, lets
 * time pass or emits load failures. Window visibility and the collected dialog boxes show the
 * result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeChannels, createFakeWindow } from '../services/window/fakeWindow.ts';
import { createStartupWindowReadiness } from './startupWindowReadiness.ts';

const EXPECTED = { uiState: 'login', sessionIncarnation: 3, accountUserId: null } as const;

beforeEach(() => {
  vi.useFakeTimers();
  // The failure path logs its code, which would clutter the test output.
  vi.spyOn(console, 'error').mockReturnValue(undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function setUp() {
  const fake = createFakeWindow();
  const { channels, call } = createFakeChannels();
  const boxes: { detail?: string }[] = [];
  const readiness = createStartupWindowReadiness({
    channels,
    mainWindow: fake.window,
    closeSplashWindow: () => undefined,
    dialogs: { message: async (box) => boxes.push(box) },
    captureExpectedAuthState: () => EXPECTED,
  });
  readiness.install();
  readiness.beginNavigation();
  // The defaults form an acceptable report, because the single beginNavigation call above made the
  // generation 1. The changes are spread last, so they override single fields.
  const report = (changes: Record<string, unknown>, sender: unknown = fake.page) =>
    call('app:renderer-ui-ready', { ...EXPECTED, navigationGeneration: 1, ...changes }, sender);
  return { ...fake, boxes, report };
}

// Each row spoils one field only, so the error code shows which check refused the report.
test.each([
  ['another generation', { navigationGeneration: 2 }, 'startup_ui_ready_generation_rejected'],
  ['an unknown state', { uiState: 'loading' }, 'startup_ui_ready_state_rejected'],
  ['an incarnation as text', { sessionIncarnation: '3' }, 'startup_ui_ready_auth_rejected'],
  ['another account', { accountUserId: 'u' }, 'startup_ui_ready_auth_rejected'],
])('%s keeps the window hidden', async (_case, changes, error) => {
  const { report, window } = setUp();
  expect(await report(changes)).toEqual({ ok: false, error });
  expect(window.visible).toBe(false);
});

test('shows the window once after the right report, whatever else is reported', async () => {
  const { report, window, boxes } = setUp();
  // The content is right, but it comes from the page of another window.
  expect(await report({}, createFakeWindow().page)).toEqual({ ok: false, error: 'startup_ui_ready_sender_rejected' });
  // An empty account id counts as null, so it matches the expected state.
  expect(await report({ accountUserId: '' })).toEqual({ ok: true, revealed: true });
  expect(window.visible).toBe(true);
  expect(await report({})).toEqual({ ok: true, revealed: false, reason: 'already_revealed' });
  // Goes well past the 15 second deadline, to show that revealing the window cancelled it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(boxes).toEqual([]);
});

test('shows the window with the reason when the page stays silent or fails to load', async () => {
  const silent = setUp();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(silent.window.visible).toBe(true);
  expect(silent.boxes[0]?.detail).toBe('Diagnostic code: startup_renderer_ui_ready_timeout');

  const failed = setUp();
  // A failed frame inside the page does not count, so the window stays hidden until the main frame
  // fails.
  failed.emitFromPage('did-fail-load', { code: -3, mainFrame: false });
  expect(failed.window.visible).toBe(false);
  failed.emitFromPage('did-fail-load', { code: -6, mainFrame: true });
  expect(failed.boxes[0]?.detail).toBe('Diagnostic code: startup_renderer_load_failed_-6');
});
