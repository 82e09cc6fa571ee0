/**
 * Delays every close of the main window until its page has saved everything and confirmed it, and the main process has
 * released its leases. If that fails, the user is asked; the window never closes silently.
 */
import { randomUUID } from 'node:crypto';
import type { AppWindow, ChannelEvent, Page } from '../../../desktop/contract.ts';
import { withDeadline } from '../../../shared/async/deadline.ts';
import type { NativeCloseAnswer, NativeCloseResponse, RendererReadyFence } from '../../../shared/channels/window.ts';
import { isRendererReadyFence } from '../../../shared/closing/rendererReadyFence.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { type AppChannels, sendEvent } from '../../bridge/channels.ts';
import { logWindowWarning as warn } from './logWindowWarning.ts';
import type { CloseRecoveryChoice } from './messageBoxes.ts';

/**
 * Limits two waits that follow each other: the page's answer and then the main process's
 * preparation. Together they can take almost 50 seconds.
 */
export const DEFAULT_RESPONSE_TIMEOUT_MS = 25_000;
export const DEFAULT_RETRY_DELAY_MS = 3_000;
export const DEFAULT_SECOND_CLOSE_DIALOG_DELAY_MS = 5_000;
export const DEFAULT_FORCE_PRESERVE_TIMEOUT_MS = 3_000;

/**
 * Codes from the page reach the prompt, so anything but a short identifier is replaced by a
 * general code.
 */
const SAFE_CODE = /^[A-Za-z0-9_-]{1,100}$/;
const { NATIVE_CLOSE_REQUEST, NATIVE_CLOSE_RESPONSE, FORCE_PRESERVE_REQUEST, FORCE_PRESERVE_RESPONSE } =
  IPC_CHANNELS.WINDOW;

export type ClosePreparation = { ready: true } | { ready: false; error?: string };

export interface CloseLifecycle {
  requestId: string;
  mainLeaseFence: RendererReadyFence;
}

export interface CloseHandshakeParts {
  channels: AppChannels;
  /**
   * Should finish before the fence's `deadlineAt`. An error or a time-out counts as not ready.
   */
  prepareClose: (lifecycle: CloseLifecycle) => Promise<ClosePreparation> | ClosePreparation;
  /** Called once before the page is asked. Only the value `false` keeps the window open. */
  confirmClose: (input: { window: AppWindow }) => Promise<boolean> | boolean;
  showBlockedDialog: (input: {
    window: AppWindow;
    code: string;
    /**
     * Aborted when the prompt no longer matters, for example because the window closes or the page
     * is lost. A choice made after that is ignored.
     */
    signal: AbortSignal;
    canRetry: boolean;
    unconfirmedTeamChanges: boolean;
  }) => Promise<CloseRecoveryChoice>;
  /** Called when the user goes back from the blocked dialog, unless it is too late to cancel the close. */
  onCanceled: () => void;
  emergencyExit: (input: { restart: boolean }) => void;
  /** Does only local work before a forced exit. */
  prepareForcedExit: () => Promise<unknown> | unknown;
  hasUnconfirmedTeamChanges: () => boolean;
  responseTimeoutMs?: number;
  retryDelayMs?: number;
  secondCloseDialogDelayMs?: number;
  forcePreserveTimeoutMs?: number;
}

/**
 * Holds the progress of one window's close. The event handlers, timers and answers all change this
 * one object, so code that continues after a wait must check it again.
 */
interface CloseState {
  window: AppWindow;
  /**
   * Set only while the page's answer is awaited. An answer with another id is stale.
   */
  pending: { requestId: string; timer: NodeJS.Timeout } | null;
  preparingClose: boolean;
  /**
   * Stays set until a later preparation succeeds. Meanwhile, even a window whose page is gone may
   * not close without asking.
   */
  mainPreparationFailed: boolean;
  /**
   * A permission for a single close, used up by the next close event.
   */
  allowNextClose: boolean;
  /**
   * Remembers that the user wants to close, so that the close can continue if the page crashes.
   * Declining the confirmation or going back clears it.
   */
  closeRequested: boolean;
  rendererUnavailable: boolean;
  /**
   * The page still exists but didn't answer. A retry remains possible, but a forced exit doesn't
   * wait for this page.
   */
  rendererUnresponsive: boolean;
  closed: boolean;
  blockedDialog: AbortController | null;
  confirming: boolean;
  retryTimer: NodeJS.Timeout | undefined;
  secondCloseTimer: NodeJS.Timeout | undefined;
  forcePreserve: { requestId: string; settle: (preserved: boolean) => void } | null;
}

/**
 * Each close event is held until the handshake closes the window itself. The path is: confirm, ask
 * the page, let the main process prepare, then set `allowNextClose` and close again. A failure
 * along the way leads to the prompt, whose choice cancels, retries or forces the exit.
 */
export function createNativeWindowCloseHandshake(parts: CloseHandshakeParts) {
  const {
    channels,
    responseTimeoutMs = DEFAULT_RESPONSE_TIMEOUT_MS,
    retryDelayMs = DEFAULT_RETRY_DELAY_MS,
    secondCloseDialogDelayMs = DEFAULT_SECOND_CLOSE_DIALOG_DELAY_MS,
    forcePreserveTimeoutMs = DEFAULT_FORCE_PRESERVE_TIMEOUT_MS,
  } = parts;
  // Keyed by page, because an answer from a channel identifies its sender and not the window.
  const states = new Map<Page, CloseState>();

  // Returning without calling `hold` lets the window close.
  function onCloseRequest(state: CloseState, hold: () => void): void {
    state.closeRequested = true;
    if (state.allowNextClose) {
      // An open prompt has lost its purpose, and aborting it keeps its late choice from acting on
      // a closing window.
      state.blockedDialog?.abort();
      state.allowNextClose = false;
      dropPending(state);
      return;
    }
    // A missing page can't save or answer, so the close passes unless the main process is still
    // preparing or has failed to prepare. In the second case, the user decides.
    if (isPageGone(state)) {
      if (state.preparingClose || state.mainPreparationFailed) hold();
      if (!state.preparingClose && state.mainPreparationFailed) offerPrompt(state, 'window_close_preparation_failed');
      if (!state.preparingClose && !state.mainPreparationFailed) dropPending(state);
      return;
    }
    hold();
    if (state.confirming) return;
    // A close is already under way. Another click must not send a second request, but may bring up
    // the prompt if the wait is long.
    if (state.pending || state.preparingClose) watchSecondClose(state);
    else if (!state.blockedDialog) void confirmThenDrain(state);
  }

  // `confirming` stops further clicks from opening a second confirmation. If the confirmation
  // itself fails, the close goes on to the page, because only `false` stops it.
  async function confirmThenDrain(state: CloseState): Promise<void> {
    state.confirming = true;
    const confirmed = await settled(
      () => parts.confirmClose({ window: state.window }),
      'close confirmation failed:',
      true,
    );
    state.confirming = false;
    // The user can take any amount of time to answer, so the window may have closed in the
    // meantime.
    if (state.closed || state.window.page.destroyed) return;
    if (confirmed === false) state.closeRequested = false;
    else if (!state.pending && !state.preparingClose && !state.blockedDialog) requestDrain(state);
  }

  function requestDrain(state: CloseState): void {
    const requestId = randomUUID();
    const timer = setTimeout(() => {
      // A timer may act only on its own request, not on one that has replaced it.
      if (state.pending?.requestId !== requestId) return;
      dropPending(state);
      state.rendererUnresponsive = true;
      offerPrompt(state, 'window_close_renderer_timeout');
    }, responseTimeoutMs);
    // Record the request before sending it, so that a failed send can clear it together with its
    // timer.
    state.pending = { requestId, timer };
    try {
      sendEvent(state.window.page, NATIVE_CLOSE_REQUEST, Object.freeze({ requestId }));
    } catch (error) {
      dropPending(state);
      // If the page disappeared just before the send, this is a lost page and not an error to ask
      // about.
      if (state.window.page.destroyed) {
        onPageLost(state);
        return;
      }
      warn('native close drain request failed:', error);
      state.rendererUnresponsive = true;
      offerPrompt(state, 'window_close_request_failed');
    }
  }

  // Only a stale answer returns `ok: false`. A refusal is still a valid answer, so it returns `ok:
  // true` with `closed: false`.
  async function onDrainAnswer(
    answer: NativeCloseResponse | null,
    { sender }: ChannelEvent,
  ): Promise<NativeCloseAnswer> {
    const state = states.get(sender);
    if (!state || state.closed || !state.pending || state.pending.requestId !== answer?.requestId) {
      return Object.freeze({ ok: false, closed: false, error: 'window_close_request_stale' });
    }
    // Drop the request before the first wait. This stops the time-out, and a repeated answer with
    // the same id becomes stale.
    dropPending(state);
    state.rendererUnresponsive = false;
    if (answer.ready !== true) return refuse(state, answer.error);
    if (!isRendererReadyFence(answer.mainLeaseFence)) return refuse(state, 'window_close_renderer_fence_invalid');
    // A preparation that succeeds after its time-out would refuse every later write, although the window stays open.
    const deadlineAt = Math.min(answer.mainLeaseFence.deadlineAt, Date.now() + responseTimeoutMs);
    // For example, a fence that allows 30 seconds is cut to 25 with the default time-out, while
    // one that allows 10 keeps its 10.
    const lifecycle = { requestId: answer.requestId, mainLeaseFence: { ...answer.mainLeaseFence, deadlineAt } };
    const prepared = await prepareWithinTimeout(state, lifecycle);
    if (!prepared.ready) {
      state.mainPreparationFailed = true;
      return refuse(state, prepared.error ?? 'window_close_preparation_failed');
    }
    state.mainPreparationFailed = false;
    // Set the permission before the close is queued, or the new close event would start the
    // handshake again. The close runs in a later turn, after this answer has been returned.
    state.allowNextClose = true;
    queueClose(state);
    return Object.freeze({ ok: true, closing: true, closed: false, requestId: answer.requestId });
  }

  async function prepareWithinTimeout(state: CloseState, lifecycle: CloseLifecycle): Promise<ClosePreparation> {
    state.preparingClose = true;
    try {
      // The async wrapper also turns a synchronous exception into a rejection, so each failure
      // reaches the `catch` as a code.
      return await withDeadline(async () => parts.prepareClose(lifecycle), {
        ms: responseTimeoutMs,
        code: 'window_close_preparation_timeout',
      });
    } catch (error) {
      return { ready: false, error: codeOf(error) ?? 'window_close_preparation_failed' };
    } finally {
      state.preparingClose = false;
    }
  }

  function refuse(state: CloseState, code: unknown): NativeCloseAnswer {
    const error = safeRendererError(code);
    offerPrompt(state, error);
    return Object.freeze({ ok: true, closed: false, error });
  }

  function offerPrompt(state: CloseState, code: string): void {
    // One prompt at a time: a later problem doesn't replace the code that is already shown. After
    // permission to close, there is nothing left to ask.
    if (state.blockedDialog || state.closed || state.allowNextClose) return;
    const dialog = new AbortController();
    state.blockedDialog = dialog;
    const { signal } = dialog;
    void parts
      .showBlockedDialog({
        window: state.window,
        code: safeRendererError(code),
        signal,
        canRetry: !isPageGone(state),
        // Other errors, such as a timeout, can hide that a team board has edits which never reached the server.
        unconfirmedTeamChanges: hasUnconfirmedTeamChanges(),
      })
      .catch(() => null) // If the prompt fails, the window must stay open.
      .then((choice) => {
        // The page may have been lost or the window closed while the user was choosing.
        if (signal.aborted || state.closed || state.blockedDialog !== dialog) return;
        // Clear this before acting on the choice. `goBack` may need to open a new prompt, and
        // `offerPrompt` does nothing while one is set.
        state.blockedDialog = null;
        if (choice === 'cancel') goBack(state);
        else if (choice === 'retry') scheduleRetry(state);
        else if (choice) void forceExit(state, { restart: choice === 'emergency-restart' });
      });
  }

  /**
   * Cancels the close. Otherwise a page that is still saving would later close the window while the user is working.
   */
  function goBack(state: CloseState): void {
    // It is too late to cancel: the page is frozen, and the main process already refuses to save. Keep the prompt open.
    if (state.preparingClose) {
      offerPrompt(state, 'window_close_check_pending');
      return;
    }
    state.closeRequested = false;
    // Makes a late answer from the page stale, so it can't close the window any more.
    dropPending(state);
    parts.onCanceled();
  }

  function hasUnconfirmedTeamChanges(): boolean {
    try {
      return parts.hasUnconfirmedTeamChanges() === true;
    } catch (error) {
      warn('team sync check failed:', error);
      // A failed check must not keep the prompt from opening, so it counts as no unconfirmed
      // changes.
      return false;
    }
  }

  function scheduleRetry(state: CloseState): void {
    if (isPageGone(state)) return;
    // Keeps at most one retry waiting. The retry is a normal close, so it also asks for
    // confirmation again.
    clearTimeout(state.retryTimer);
    state.retryTimer = setTimeout(() => {
      if (!state.closed && !isPageGone(state)) queueClose(state);
    }, retryDelayMs);
  }

  function watchSecondClose(state: CloseState): void {
    if (state.secondCloseTimer || state.blockedDialog || state.closed) return;
    // Counts from the second click: with clicks at 0 and 2 seconds, the prompt opens at 7 seconds.
    // Further clicks don't extend the wait.
    state.secondCloseTimer = setTimeout(() => {
      state.secondCloseTimer = undefined;
      // The wait may have ended in the meantime, and then no prompt is needed.
      if (state.pending || state.preparingClose) offerPrompt(state, 'window_close_check_pending');
    }, secondCloseDialogDelayMs);
  }

  /**
   * Exits although not everything is confirmed, because the user has agreed to that. A single timer, which is started
   * first, limits the delay.
   */
  async function forceExit(state: CloseState, { restart }: { restart: boolean }): Promise<void> {
    let exited = false;
    const exit = (): void => {
      // Both the timer and the finished work call `exit`, and only the first call may count.
      if (exited) return;
      exited = true;
      try {
        parts.emergencyExit({ restart });
      } catch (error) {
        warn('forced exit failed:', error);
      }
    };
    const timer = setTimeout(exit, forcePreserveTimeoutMs);
    // Neither part rejects, so an error in one can't skip the exit or cut short the other.
    await Promise.all([
      askToPreserve(state),
      settled(() => parts.prepareForcedExit(), 'forced exit preparation failed:', undefined),
    ]);
    clearTimeout(timer);
    exit();
  }

  // Resolves to false and never rejects. It has no time limit of its own, because the timer in
  // `forceExit` covers it.
  function askToPreserve(state: CloseState): Promise<boolean> {
    if (isPageGone(state) || state.rendererUnresponsive || state.closed) return Promise.resolve(false);
    return new Promise((resolve) => {
      const requestId = randomUUID();
      // Register the request before sending it, so that the answer finds it. Settling removes it,
      // which makes a second answer stale.
      state.forcePreserve = {
        requestId,
        settle: (preserved) => {
          state.forcePreserve = null;
          resolve(preserved);
        },
      };
      try {
        sendEvent(state.window.page, FORCE_PRESERVE_REQUEST, Object.freeze({ requestId }));
      } catch {
        // The page has closed, so nothing more can be saved.
        state.forcePreserve.settle(false);
      }
    });
  }

  // Runs when the page crashes or is destroyed, and when a request can't be sent because the page
  // no longer exists. It ends everything that was waiting for the page.
  function onPageLost(state: CloseState): void {
    state.blockedDialog?.abort();
    state.blockedDialog = null;
    state.rendererUnavailable = true;
    dropPending(state);
    clearTimeout(state.retryTimer);
    state.forcePreserve?.settle(false);
    // A crash finishes a close the user had asked for, but never starts one. It also doesn't skip
    // a preparation that is running or has failed.
    const mayClose = state.closeRequested && !state.preparingClose && !state.mainPreparationFailed;
    if (!mayClose || state.closed || state.window.destroyed) return;
    state.allowNextClose = true;
    queueClose(state);
  }

  function onClosed(state: CloseState): void {
    state.closed = true;
    state.blockedDialog?.abort();
    dropPending(state);
    clearTimeout(state.retryTimer);
    // Without this, a forced exit would wait for the page until its timer ends.
    state.forcePreserve?.settle(false);
    states.delete(state.window.page);
  }

  channels.handle(NATIVE_CLOSE_RESPONSE, onDrainAnswer);
  channels.handle(FORCE_PRESERVE_RESPONSE, (answer, { sender }) => {
    const open = states.get(sender)?.forcePreserve;
    if (!open || open.requestId !== answer?.requestId) {
      return Object.freeze({ ok: false, error: 'window_force_preserve_request_stale' });
    }
    const preserved = answer.ok === true;
    // A negative answer ends the wait too, since the page has nothing more to add.
    open.settle(preserved);
    return Object.freeze({ ok: true, preserved });
  });

  return Object.freeze({
    install(window: AppWindow): boolean {
      // A second installation for the same page would handle each event twice.
      if (states.has(window.page)) return false;
      const state = newState(window);
      states.set(window.page, state);
      window.on('close', (request) => onCloseRequest(state, () => request.prevent()));
      window.once('closed', () => onClosed(state));
      window.page.once('destroyed', () => onPageLost(state));
      window.page.on('gone', () => onPageLost(state));
      window.page.on('did-finish-load', () => {
        if (state.closed || window.page.destroyed) return;
        // A page that crashed and was loaded again can answer, so closing must ask it again.
        state.rendererUnavailable = false;
        state.rendererUnresponsive = false;
        // Signing out reloads the page, and the request was lost with the old page. Without a new request, the window
        // would stay open for 25 seconds.
        if (state.pending) {
          // Clear only this timer. `dropPending` would also stop the timer of a second click, and
          // the user would wait longer for the prompt.
          clearTimeout(state.pending.timer);
          requestDrain(state);
        }
      });
      return true;
    },
    // Stays true while the prompt is open and between retries, not only while an answer is
    // awaited.
    isCloseInProgress(window: AppWindow): boolean {
      const state = states.get(window.page);
      if (!state || state.closed) return false;
      return state.closeRequested || !!state.blockedDialog || !!state.pending || state.preparingClose;
    },
  });
}

function newState(window: AppWindow): CloseState {
  return {
    window,
    pending: null,
    preparingClose: false,
    mainPreparationFailed: false,
    allowNextClose: false,
    closeRequested: false,
    rendererUnavailable: window.page.destroyed,
    rendererUnresponsive: false,
    closed: false,
    blockedDialog: null,
    confirming: false,
    retryTimer: undefined,
    secondCloseTimer: undefined,
    forcePreserve: null,
  };
}

function isPageGone({ window, rendererUnavailable }: CloseState): boolean {
  // The flag is needed as well, because a crashed page may not count as destroyed.
  return rendererUnavailable || window.destroyed || window.page.destroyed;
}

/**
 * Ends the wait for the page and the second-click timer together, since that timer has a meaning
 * only during a wait. Calling it with nothing pending does no harm.
 */
function dropPending(state: CloseState): void {
  clearTimeout(state.pending?.timer);
  clearTimeout(state.secondCloseTimer);
  state.pending = null;
  state.secondCloseTimer = undefined;
}

/** Closes the window in a new turn of the event loop, never inside the event handler that decided it. */
function queueClose(state: CloseState): void {
  setImmediate(() => {
    // Check again, because the window may have closed before this turn came.
    if (!state.closed && !state.window.destroyed) state.window.close();
  });
}

function safeRendererError(code: unknown): string {
  // "close_local_write_failed" passes unchanged, while "no way!" or a missing code becomes the
  // general one.
  return typeof code === 'string' && SAFE_CODE.test(code) ? code : 'window_close_renderer_not_ready';
}

async function settled<Value>(work: () => Promise<Value> | Value, warning: string, otherwise: Value): Promise<Value> {
  try {
    // The `await` inside the `try` is needed to catch rejections as well as synchronous
    // exceptions.
    return await work();
  } catch (error) {
    warn(warning, error);
    return otherwise;
  }
}
