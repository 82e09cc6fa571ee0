/**
 * Closes the main window together with the main process. On a close request, the page freezes and saves all open work
 * and reports which sessions it froze. The main process then prepares its own side. If either of them refuses, the page
 * accepts edits again.
 */
import { createStore } from 'zustand';
import { withDeadline } from '../../../shared/async/deadline.ts';
import type { NativeCloseResponse, RendererReadyFence } from '../../../shared/channels/window.ts';
import { FENCE_KIND } from '../../../shared/closing/rendererReadyFence.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { currentAccount, type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import { type BoardSessionFreeze, DRAIN_DEADLINE_MS } from './boardSessionFreeze.ts';
import type { BoardSessionRegistry } from './boardSessionRegistry.ts';
import type { FreezeClaim, Freezer, HeldWork } from './heldWork.ts';

/**
 * Longer than the 25 seconds that the main process may need to prepare. Otherwise a slow close would always be refused.
 */
const FREEZE_HOLD_MS = 30_000;

export function createWindowClose({
  registry,
  freezer,
  sessions,
  invoke = invokeMain,
  listen = onMainEvent,
  now = Date.now,
}: {
  registry: BoardSessionRegistry;
  freezer: Freezer;
  sessions: BoardSessionFreeze;
  invoke?: InvokeMain;
  listen?: OnMainEvent;
  now?: () => number;
}) {
  /** Why the page is frozen at the moment, or false. The window frame shows it. */
  const store = createStore<{ closing: false | 'window' | 'sign-out' }>(() => ({ closing: false }));
  const surfaces = new Set<HeldWork>();
  /** The id of the latest close request. Answers that belong to an earlier one are ignored. */
  let attempt: string | null = null;

  async function onCloseRequest(requestId: string): Promise<void> {
    attempt = requestId;
    const refusal = await freezeAndDrain();
    const mainLeaseFence = await closeFence();
    if (attempt !== requestId) return;
    const response: NativeCloseResponse = refusal
      ? { requestId, ready: false, error: refusal }
      : { requestId, ready: true, mainLeaseFence };
    const closes = await invoke('window:native-close-response', response).then(
      (answer) => 'closing' in answer,
      () => false,
    );
    if (attempt !== requestId) return;
    if (!closes) return thaw();
    setTimeout(() => {
      if (attempt === requestId) thaw();
    }, FREEZE_HOLD_MS);
  }

  /** Returns null if everything is saved, otherwise the code that says why the window must stay open. */
  async function freezeAndDrain(closing: 'window' | 'sign-out' = 'window'): Promise<string | null> {
    store.setState({ closing });
    const surfaceClaims: FreezeClaim[] = [];
    leaveTextField();
    try {
      sessions.abandonPendingFreeze();
      const batch = sessions.freezeAllBoardSessions({ reason: 'window-close' });
      sessions.keepPendingFreeze({ batch, surfaceClaims });
      for (const surface of surfaces) surfaceClaims.push(freezer.freeze(surface, 'window-close'));
      await Promise.all([batch.drained, drainAll(surfaces)]);
      return null;
    } catch (error) {
      return codeOf(error) ?? 'close_save_pending';
    }
  }

  function thaw(): void {
    const outcome = sessions.abandonPendingFreeze();
    if ('error' in outcome) console.error('[window-close] something stayed frozen:', outcome.error);
    store.setState({ closing: false });
  }

  async function closeFence(): Promise<RendererReadyFence> {
    const { userId, signedIn, generation, sessionIncarnation } = currentAccount();
    const sessions = registry.identities();
    // The main process knows of a sign-in or an expired session before the page does. A page without an account and
    // boards has nothing of another session, and the work of an expired session belongs to the same user.
    const latest = await invoke('auth:get-session').catch(() => null);
    const isEmpty = userId === null && sessions.length === 0;
    const hasExpired = latest?.user === null && latest.reauthRequired?.userId === userId;
    const current = isEmpty || hasExpired ? latest : null;
    return {
      kind: FENCE_KIND,
      accountUserId: current ? (current.user?.id ?? null) : signedIn ? userId : null,
      accountGeneration: generation,
      sessionIncarnation: current?.sessionIncarnation ?? sessionIncarnation,
      deadlineAt: now() + FREEZE_HOLD_MS,
      sessions,
    };
  }

  async function onForcePreserve(requestId: string): Promise<void> {
    const result = await sessions.forcePreserveBoard();
    // "Skipped" means that no board could be asked, so nothing was saved.
    const ok = result.ok && !result.skipped;
    await invoke('window:force-preserve-response', { requestId, ok }).catch(() => {
      // The program quits in any case.
    });
  }

  return {
    store,
    follow(): () => void {
      const subscriptions = [
        listen('window:native-close-request', (_event, { requestId }) => void onCloseRequest(requestId)),
        listen('window:force-preserve-request', (_event, { requestId }) => void onForcePreserve(requestId)),
      ];
      return () => {
        for (const release of subscriptions) release();
      };
    },
    /**
     * Registers unsaved work that is not a board. It is frozen and saved together with the boards before the window
     * closes.
     */
    holdWork(work: HeldWork): () => void {
      surfaces.add(work);
      return () => surfaces.delete(work);
    },
    /**
     * Saves all open work and rejects if that fails. The page then accepts no edits until `thaw`, because they would be
     * lost when it reloads after the sign-out.
     */
    async freezeForSignOut(): Promise<void> {
      const refusal = await freezeAndDrain('sign-out');
      if (refusal) throw codedError(refusal);
    },
    /** For windows with one document, which close themselves. Call `thaw` if the window stays open. */
    freezeAndDrain: () => freezeAndDrain(),
    thaw,
    /** Saves all open work without freezing it. */
    flush: () => drainAll([...registry.works(), ...surfaces]),
  };
}

/** Some fields save their text only when they lose the focus. After the freeze, that would be too late. */
function leaveTextField(): void {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && activeElement.matches('input, textarea')) activeElement.blur();
}

async function drainAll(works: Iterable<HeldWork>): Promise<void> {
  await withDeadline((signal) => Promise.all([...works].map((work) => work.drain(signal))), {
    ms: DRAIN_DEADLINE_MS,
    code: 'close_save_pending',
  });
}
