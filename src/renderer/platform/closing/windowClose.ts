/**
 * The page's part in closing the main window. Asked to close, it freezes and saves everything it holds and proves what
 * it froze; the main process then prepares its own side. When either refuses, the page takes edits again.
 */
import { createStore } from 'zustand';
import { withDeadline } from '../../../shared/async/deadline.ts';
import type { NativeCloseResponse, RendererReadyFence } from '../../../shared/channels/window.ts';
import { FENCE_KIND } from '../../../shared/closing/rendererReadyFence.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { currentAccount, type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import { type BoardSessionFreeze, DRAIN_DEADLINE_MS } from './boardSessionFreeze.ts';
import type { BoardSessionRegistry } from './boardSessionRegistry.ts';
import type { FreezeClaim, Freezer, HeldWork } from './heldWork.ts';

/** Outlasts the 25 seconds that the main process may take to prepare; a shorter freeze would block every slow close. */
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
  /** Whether the page is frozen for a close; the frame shows it. */
  const store = createStore<{ closing: boolean }>(() => ({ closing: false }));
  const surfaces = new Set<HeldWork>();
  /** A person who closes again starts anew; the answers of the earlier attempt count no longer. */
  let attempt: string | null = null;

  async function onCloseRequest(requestId: string): Promise<void> {
    attempt = requestId;
    store.setState({ closing: true });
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

  /** Answers why the window has to stay, or null. */
  async function freezeAndDrain(): Promise<string | null> {
    const surfaceClaims: FreezeClaim[] = [];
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
    // A sign-in reaches the main process first. A page without account and boards holds nothing of another session.
    const isEmpty = userId === null && sessions.length === 0;
    const current = isEmpty ? await invoke('auth:get-session').catch(() => null) : null;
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
    // Nothing to preserve with is no proof that anything was preserved.
    const ok = result.ok && !result.skipped;
    await invoke('window:force-preserve-response', { requestId, ok }).catch(() => {
      // The program leaves either way.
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
    /** Work that is no board: it is frozen and saved with the boards before the window may close. */
    holdWork(work: HeldWork): () => void {
      surfaces.add(work);
      return () => surfaces.delete(work);
    },
    /** Saves what the window holds without freezing it. */
    flush: () => drainAll([...registry.works(), ...surfaces]),
  };
}

async function drainAll(works: Iterable<HeldWork>): Promise<void> {
  await withDeadline((signal) => Promise.all([...works].map((work) => work.drain(signal))), {
    ms: DRAIN_DEADLINE_MS,
    code: 'close_save_pending',
  });
}
