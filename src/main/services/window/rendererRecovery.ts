/**
 * Reloads the main window's page when it stops responding or its process crashes. Data that was already saved is kept.
 */
import type { AppWindow } from '../../../desktop/contract.ts';
import { logWindowWarning as warn } from './logWindowWarning.ts';
import type { RendererRecoveryMode } from './messageBoxes.ts';

export const DEFAULT_HANG_PROMPT_DELAY_MS = 3_000;
export const DEFAULT_HANG_REPROMPT_DELAY_MS = 20_000;
/**
 * Together with the limit below: the third crash in less than 60 seconds counts as a loop.
 */
export const DEFAULT_CRASH_LOOP_WINDOW_MS = 60_000;
export const DEFAULT_CRASH_LOOP_LIMIT = 3;
export const DEFAULT_RELOADED_NOTICE_MS = 8_000;

export type RecoveryEvent =
  | { kind: 'unresponsive' | 'unresponsive-reload' }
  | { kind: 'gone'; reason: string; exitCode: number | null; looping: boolean };

export interface RendererRecoveryParts {
  showDialog: (input: {
    window: AppWindow;
    mode: RendererRecoveryMode;
    signal: AbortSignal;
    team?: boolean;
    detail?: string;
  }) => Promise<string>;
  /**
   * Errors thrown here are ignored.
   */
  logEvent?: (event: RecoveryEvent) => void;
  /** Remembers for the next start whether the page that is shown hangs or keeps crashing. */
  noteBroken?: (window: AppWindow, isBroken: boolean) => void;
  /** Replaces a page that hangs. The same page would hang again. */
  leavePage: (window: AppWindow) => void;
  hasUnconfirmedTeamChanges?: () => boolean;
  /**
   * While this returns true, hang prompts are postponed and a crash leads to no reload or prompt.
   */
  isCloseInProgress?: (window: AppWindow) => boolean;
  exitApp?: (input: { restart: boolean }) => void;
  /**
   * Awaited before `exitApp`. If it fails, the app exits all the same.
   */
  prepareForcedExit?: () => Promise<unknown> | unknown;
  showDetailCode?: boolean;
  hangPromptDelayMs?: number;
  hangRepromptDelayMs?: number;
  crashLoopWindowMs?: number;
  crashLoopLimit?: number;
  reloadedNoticeMs?: number;
  now?: () => number;
}

/**
 * One per installed window, shared by its event listeners and timers. It holds at most one hang
 * timer and one current prompt.
 */
interface RecoveryState {
  window: AppWindow;
  hung: boolean;
  hangTimer: NodeJS.Timeout | undefined;
  prompt: { mode: RendererRecoveryMode; withdraw: AbortController } | null;
  /** True while a frozen page is being ended on purpose, so that this is neither counted nor reported as a crash. */
  expectedLoss: boolean;
  /**
   * Times from `now`, in milliseconds. Old ones are dropped at the next counted crash.
   */
  crashTimes: number[];
  closed: boolean;
}

export function createRendererRecovery(parts: RendererRecoveryParts) {
  if (typeof parts.showDialog !== 'function') throw new TypeError('renderer_recovery_dependencies_invalid');
  const {
    hangPromptDelayMs = DEFAULT_HANG_PROMPT_DELAY_MS,
    hangRepromptDelayMs = DEFAULT_HANG_REPROMPT_DELAY_MS,
    crashLoopWindowMs = DEFAULT_CRASH_LOOP_WINDOW_MS,
    crashLoopLimit = DEFAULT_CRASH_LOOP_LIMIT,
    reloadedNoticeMs = DEFAULT_RELOADED_NOTICE_MS,
    isCloseInProgress = () => false,
    now = Date.now,
  } = parts;
  // Holds windows weakly, so remembering them doesn't keep closed ones in memory.
  const installed = new WeakSet<AppWindow>();

  // Shows a prompt in place of the current one. A failed or withdrawn dialog counts as "cancel",
  // so callers can act on any other answer directly.
  async function ask(
    state: RecoveryState,
    mode: RendererRecoveryMode,
    extra: { team?: boolean; detail?: string } = {},
  ): Promise<string> {
    state.prompt?.withdraw.abort();
    const prompt = { mode, withdraw: new AbortController() };
    state.prompt = prompt;
    const { signal } = prompt.withdraw;
    const choice = await parts.showDialog({ window: state.window, mode, signal, ...extra }).catch(() => 'cancel');
    // A newer prompt may have taken this place during the wait and must stay registered.
    if (state.prompt === prompt) state.prompt = null;
    return signal.aborted ? 'cancel' : choice;
  }

  function armHangTimer(state: RecoveryState, delay: number): void {
    // Without this, a second timer could ask about the same hang again.
    clearTimeout(state.hangTimer);
    state.hangTimer = setTimeout(() => void onHangDue(state), delay);
  }

  function clearHang(state: RecoveryState): void {
    state.hung = false;
    clearTimeout(state.hangTimer);
  }

  // Runs when a hang has lasted for the delay. It asks the user, or sets the timer again if this
  // is a bad moment to ask. An answer other than "reload" leads to another prompt while the hang
  // lasts: with the defaults, "Wait" pressed at 5 seconds asks again at 25.
  async function onHangDue(state: RecoveryState): Promise<void> {
    if (isGone(state) || !state.hung) return;
    // Another prompt, such as the notice after a reload, closes by itself. The page may still hang then.
    if (state.prompt) return armHangTimer(state, hangPromptDelayMs);
    if (isCloseInProgress(state.window)) return armHangTimer(state, hangRepromptDelayMs);
    log({ kind: 'unresponsive' });
    const choice = await ask(state, 'hang', { team: unconfirmedTeamChanges() });
    // The window may have closed while the prompt was open.
    if (isGone(state)) return;
    if (choice === 'reload') reloadFrozenPage(state);
    else if (state.hung) armHangTimer(state, hangRepromptDelayMs);
  }

  // Ends the frozen process and has the page replaced. `leavePage` is called even if the process
  // could not be ended.
  function reloadFrozenPage(state: RecoveryState): void {
    clearHang(state);
    log({ kind: 'unresponsive-reload' });
    // Set before `crash()`, because `gone` may be reported during that call.
    state.expectedLoss = true;
    try {
      state.window.page.crash();
    } catch (error) {
      // The page was not ended, so the next loss would be a real crash and must be counted.
      state.expectedLoss = false;
      warn('frozen screen could not be ended:', error);
    }
    parts.leavePage(state.window);
  }

  // Sorts the loss of a page into one of three outcomes: an offer to quit after repeated crashes,
  // another page if this one hung before, or else a reload with a notice. A normal exit and a loss
  // caused by `reloadFrozenPage` end here early.
  function onGone(state: RecoveryState, reason: string, exitCode: number | null): void {
    if (reason === 'clean-exit') return;
    // Must be read before `clearHang` resets it.
    const hadHung = state.hung;
    clearHang(state);
    if (state.expectedLoss) {
      state.expectedLoss = false;
      return;
    }
    state.prompt?.withdraw.abort();
    const time = now();
    // Keeps the crashes younger than the window and adds this one. With the defaults, crashes at
    // 0, 20 and 50 seconds give three entries and count as a loop. A crash exactly 60 seconds old
    // no longer counts.
    state.crashTimes = [...state.crashTimes.filter((earlier) => time - earlier < crashLoopWindowMs), time];
    const looping = state.crashTimes.length >= crashLoopLimit;
    // Noted before the deferred step below, so the note is made even if the window is closing.
    parts.noteBroken?.(state.window, looping || hadHung);
    log({ kind: 'gone', reason, exitCode, looping });
    // Wait one turn, so that the close handshake handles the crash first: a window that is closing needs no new page.
    setImmediate(() => {
      if (isGone(state) || isCloseInProgress(state.window)) return;
      const detail = parts.showDetailCode ? `render_gone_${reason}` : '';
      // A loop takes precedence over an earlier hang: the user then decides, and no page is loaded
      // here.
      if (looping) void offerExit(state, detail);
      // For example, a document needs more memory than there is. It would only hang and crash again.
      else if (hadHung) parts.leavePage(state.window);
      else void reloadAndTell(state, detail);
    });
  }

  async function offerExit(state: RecoveryState, detail: string): Promise<void> {
    // The count starts again, so a page that is loaded later gets the full number of attempts.
    state.crashTimes = [];
    const choice = await ask(state, 'failed', { detail });
    // A dismissed prompt leaves the window as it is, without a reload or an exit.
    if (choice !== 'restart' && choice !== 'exit') return;
    if (!parts.exitApp) return;
    try {
      await parts.prepareForcedExit?.();
    } catch (error) {
      warn('forced exit preparation failed:', error);
    }
    parts.exitApp({ restart: choice === 'restart' });
  }

  async function reloadAndTell(state: RecoveryState, detail: string): Promise<void> {
    // The notice says that the page was reloaded, so it is skipped if that failed.
    if (!tryReload(state)) return;
    const answered = ask(state, 'reloaded', { detail });
    // `ask` registers its prompt before it first waits, so this is already the new notice.
    const notice = state.prompt;
    const timer = setTimeout(() => {
      // The notice may have been answered or replaced by now. A newer prompt must not be withdrawn
      // by this timer.
      if (state.prompt === notice) notice?.withdraw.abort();
    }, reloadedNoticeMs);
    await answered;
    clearTimeout(timer);
  }

  function unconfirmedTeamChanges(): boolean {
    try {
      return parts.hasUnconfirmedTeamChanges?.() === true;
    } catch {
      // Show the prompt without this additional information.
      return false;
    }
  }

  function log(event: RecoveryEvent): void {
    try {
      parts.logEvent?.(event);
    } catch {
      // Ignore errors, because logging must never stop the recovery.
    }
  }

  return Object.freeze({
    // Sets up the recovery for one window and returns whether it was new. A second call adds no
    // listeners, so a crash isn't handled twice.
    install(window: AppWindow): boolean {
      if (
        typeof window?.on !== 'function' ||
        typeof window.page?.on !== 'function' ||
        typeof window.page.reload !== 'function'
      ) {
        throw new TypeError('renderer_recovery_window_invalid');
      }
      if (installed.has(window)) return false;
      installed.add(window);
      const state: RecoveryState = {
        window,
        hung: false,
        hangTimer: undefined,
        prompt: null,
        expectedLoss: false,
        crashTimes: [],
        closed: false,
      };
      window.on('unresponsive', () => {
        // Repeated reports of the same hang must not restart the timer, or the prompt could be put
        // off again and again.
        if (isGone(state) || state.hung) return;
        state.hung = true;
        parts.noteBroken?.(window, true);
        armHangTimer(state, hangPromptDelayMs);
      });
      window.on('responsive', () => {
        clearHang(state);
        parts.noteBroken?.(window, false);
        // An answering page makes only the question about the hang pointless. A notice or an offer
        // to quit stays open.
        if (state.prompt?.mode === 'hang') state.prompt.withdraw.abort();
      });
      window.page.on('gone', ({ reason, exitCode }) => onGone(state, reason || 'unknown', exitCode));
      window.page.on('did-finish-load', () => {
        // If ending the frozen page reported no loss, the flag would still be set and would hide
        // the next real crash.
        state.expectedLoss = false;
      });
      window.once('closed', () => {
        state.closed = true;
        clearHang(state);
        state.prompt?.withdraw.abort();
      });
      return true;
    },
  });
}

/**
 * Accepts a delay of one to three digits, so at most 999 seconds.
 */
const DEV_TEST = /^(crash|crash-loop|hang)(?:@(\d{1,3}))?$/;
const DEV_TEST_DELAY_SECONDS = 20;
/**
 * Longer than the default delays for the first and the repeated hang prompt together, 3 and 20
 * seconds.
 */
const DEV_HANG_MS = 45_000;

export interface DevRecoveryTest {
  kind: string;
  delayMs: number;
}

/** Lets developers test the prompts: "crash", "crash-loop" or "hang", optionally with "@" and a delay in seconds. */
export function parseDevRecoveryTest(value: unknown): DevRecoveryTest | null {
  // Without a match, the empty array leaves `kind` undefined, which gives `null`. "hang@5" gives
  // 5000 ms, and "crash" alone 20 000 ms.
  const [, kind, seconds] = DEV_TEST.exec(String(value ?? '').trim()) ?? [];
  return kind ? { kind, delayMs: Number(seconds ?? DEV_TEST_DELAY_SECONDS) * 1000 } : null;
}

export function installDevRecoveryTest(window: AppWindow, test: DevRecoveryTest | null): boolean {
  if (!test || !window?.page) return false;
  // A loop needs a crash after every load, including the reloads by the recovery. The other tests
  // act on the first load.
  const subscribe = test.kind === 'crash-loop' ? window.page.on : window.page.once;
  // The method was taken off its object, so `call` passes the page as `this` again.
  subscribe.call(window.page, 'did-finish-load', () => {
    setTimeout(() => {
      // The window may have been closed during the delay.
      if (window.destroyed || window.page.destroyed) return;
      console.warn(`[dev] recovery test: ${test.kind}`);
      if (test.kind !== 'hang') window.page.crash();
      else {
        const busyLoop = `{ const end = Date.now() + ${DEV_HANG_MS}; while (Date.now() < end); }`;
        window.page.evaluate(busyLoop).catch(() => undefined); // The page may be ended while it hangs.
      }
    }, test.delayMs);
  });
  return true;
}

/**
 * Turns an error into `false`, because the caller runs without anyone to catch a rejection.
 */
function tryReload(state: RecoveryState): boolean {
  try {
    state.window.page.reload();
    return true;
  } catch (error) {
    warn('screen reload failed:', error);
    return false;
  }
}

/**
 * Checked again after each wait and in delayed callbacks, since the window can close in between.
 */
function isGone({ window, closed }: RecoveryState): boolean {
  return closed || window.destroyed;
}
