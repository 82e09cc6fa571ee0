/*
 * Tests the updater's two ways to install a release: at launch, before the program starts
 * normally, and through a restart that the user requests. The feed, the application and the power
 * events are fakes, while the store for pending updates writes to a test folder. Installs are
 * recorded in a list instead of being run. Time is simulated, so checks, downloads and time limits
 * progress when a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Application, Power, Updater } from '../../desktop/contract.ts';
import { makeTestFolder } from '../../desktop/testFolders.ts';
import { createFakeWindow } from '../services/window/fakeWindow.ts';
import {
  CHECK_INTERVAL_MS,
  createDesktopAutoUpdate,
  FIRST_CHECK_DELAY_MS,
  type LaunchOptions,
} from './desktopAutoUpdate.ts';
import { createPendingUpdateStore } from './pendingUpdate.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue(undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * By default the feed offers 1.1.0 and the download completes at once; a test replaces the part
 * that should behave differently.
 */
function setUp({ check, download }: Partial<Pick<Updater, 'check' | 'download'>> = {}, busy = false) {
  const { window } = createFakeWindow();
  const quitListeners: (() => void)[] = [];
  const installs: unknown[] = [];
  const updater: Updater = {
    feed: 'https://updates.example',
    check: check ?? (async () => ({ version: '1.1.0', size: 1 })),
    download: download ?? (async (progress) => progress(100)),
    installAfterExit: (options) => installs.push(options),
    cancelInstall: () => undefined,
  };
  const application = {
    // Ignores the event name, so `quit()` runs all registered listeners.
    on: (_event: string, listener: () => void) => quitListeners.push(listener),
    quit: () => {
      for (const listener of quitListeners) listener();
    },
  } as unknown as Application;
  const folder = makeTestFolder('update');
  const pending = createPendingUpdateStore(() => folder);
  const update = createDesktopAutoUpdate({
    updater,
    application,
    power: { on: () => () => undefined } as Power,
    pending,
    getMainWindow: () => window,
    isBusy: () => busy,
    publish: () => undefined,
  });
  update.start();
  const launch = (options: Partial<LaunchOptions> = {}) =>
    update.updateAtLaunch({ onStatus: () => undefined, deferInstall: () => false, ...options });
  return { update, launch, installs, pending, window, quit: application.quit };
}

test('installs a newer release at launch, once', async () => {
  const { launch, installs, pending } = setUp();
  const steps: unknown[] = [];
  expect(await launch({ onStatus: (step) => steps.push(step) })).toBe(true);
  expect(steps.at(-1)).toEqual({ phase: 'installing', version: '1.1.0' });
  expect(installs).toEqual([{ relaunch: true }]);
  expect(pending.read()).toEqual({ version: '1.1.0', launchInstalls: 1 });
  // The feed would still offer 1.1.0, so a second launch must not install it again; otherwise
  // starting could end in a loop of installs.
  expect(await launch()).toBe(false);
});

// The promises that never settle stand for a server that stops answering. Launch can get past them
// just by its own time limits.
test.each<[string, Parameters<typeof setUp>[0], Partial<LaunchOptions>]>([
  ['the feed is silent', { check: () => new Promise(() => undefined) }, {}],
  ['the feed fails', { check: () => Promise.reject(new Error('offline')) }, {}],
  ['there is nothing new', { check: async () => null }, {}],
  ['the download stalls', { download: () => new Promise(() => undefined) }, {}],
  ['the download is damaged', { download: () => Promise.reject(new Error('checksum')) }, {}],
  ['a link waits', {}, { deferInstall: () => true }],
])('starts the program normally when %s', async (_case, updater, options) => {
  const { launch, installs } = setUp(updater);
  // Not awaited yet, because the time limits can't pass before the clock is advanced.
  const launched = launch(options);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await launched).toBe(false);
  expect(installs).toEqual([]);
});

test('runs a requested restart through the normal close, and installs nothing on an ordinary quit', async () => {
  const { update, installs, window, quit } = setUp();
  expect(update.restartNow()).toEqual({ ok: false, reason: 'not_ready' });
  update.checkNow();
  // `checkNow` returns before the work is done; this step lets the check and the download finish.
  await vi.advanceTimersByTimeAsync(1);
  // The release is ready, but nobody asked for a restart, so this quit must leave it alone.
  quit();
  expect(installs).toEqual([]);
  expect(update.restartNow()).toEqual({ ok: true });
  // The window closes in a later step, not inside `restartNow`. The install is recorded once the
  // quit follows.
  await vi.advanceTimersByTimeAsync(0);
  expect(window.destroyed).toBe(true);
  quit();
  expect(installs).toEqual([{ relaunch: true }]);
});

test('cancels the restart when the user chooses "Go back", and refuses it while a board is busy', async () => {
  const { update, installs, quit } = setUp();
  update.checkNow();
  await vi.advanceTimersByTimeAsync(1);
  update.restartNow();
  // Withdraws the request, so the quit below counts as an ordinary one.
  update.noteCloseRecoveryChoice('cancel');
  quit();
  expect(installs).toEqual([]);

  // The release is downloaded here too, so the refusal comes from the busy board and not from a
  // missing update.
  const busy = setUp({}, true);
  busy.update.checkNow();
  await vi.advanceTimersByTimeAsync(1);
  expect(busy.update.restartNow()).toEqual({ ok: false, reason: 'busy' });
});

test('replaces a waiting release with a newer one, but not during the restart that installs it', async () => {
  // The feed reads this variable at each check, so changing it publishes a newer release.
  let version = '1.1.0';
  const { update } = setUp({ check: async () => ({ version, size: 1 }) });
  update.checkNow();
  await vi.advanceTimersByTimeAsync(1);
  version = '1.2.0';
  update.restartNow();
  // The first scheduled check falls into the restart, so 1.1.0 must stay. By the next interval the
  // restart is no longer pending, and 1.2.0 takes its place.
  await vi.advanceTimersByTimeAsync(FIRST_CHECK_DELAY_MS);
  expect(update.getState()).toMatchObject({ status: 'ready', version: '1.1.0', restarting: true });
  await vi.advanceTimersByTimeAsync(CHECK_INTERVAL_MS);
  expect(update.getState()).toMatchObject({ status: 'ready', version: '1.2.0', restarting: false });
});

test('reads the feed and downloads only once when several checks are requested together', async () => {
  const check = vi.fn(async () => ({ version: '1.1.0', size: 1 }));
  // Never finishes, so the third request arrives during the download. The first two arrive during
  // the check, and all three must share one run.
  const download = vi.fn(() => new Promise<void>(() => undefined));
  const { update } = setUp({ check, download });
  update.checkNow();
  update.checkNow();
  await vi.advanceTimersByTimeAsync(1);
  update.checkNow();
  await vi.advanceTimersByTimeAsync(1);
  expect([check.mock.calls.length, download.mock.calls.length]).toEqual([1, 1]);
});
