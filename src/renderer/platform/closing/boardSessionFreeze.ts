/**
 * Freezes open boards (they accept no edits) and saves them, before a tab or the window closes and before a sign-out.
 */
import { withDeadline } from '../../../shared/async/deadline.ts';
import { isRendererReadySession } from '../../../shared/closing/rendererReadyFence.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardSessionIdentity, BoardSessionRegistry } from './boardSessionRegistry.ts';
import type { FreezeClaim, Freezer } from './heldWork.ts';

const TAB_CLOSE = 'tab-close';
/** Shorter than the 25 seconds for which the main process waits, so that the page can still answer after a timeout. */
export const DRAIN_DEADLINE_MS = 20_000;

export interface FreezeBatch {
  readonly freeze: { globalClaim: object | null; claims: readonly FreezeClaim[] };
  readonly reason: string;
  readonly deadlineMs: number;
  readonly scope: 'all' | 'exact';
  /** Resolves when the frozen boards are saved. Rejects if one fails or the deadline has passed. */
  readonly drained: Promise<void>;
  /**
   * Lets the boards accept edits again. If one fails, the others are still released, and the first error is thrown at
   * the end.
   */
  release(): void;
}

export interface ForcePreserveHandler {
  /** Persists the unsaved changes of the open board on this computer. */
  forcePreserve(): Promise<ForcePreserveResult | null | undefined>;
}

export type ForcePreserveResult =
  { ok: true; skipped?: true; reason?: string } | { ok: false; code: string; error?: string };

interface PendingFreeze {
  batch: FreezeBatch;
  /** The frozen work other than boards, in the order in which it was frozen. */
  surfaceClaims: readonly FreezeClaim[];
}

export function createBoardSessionFreeze({ registry, freezer }: { registry: BoardSessionRegistry; freezer: Freezer }) {
  let pending: PendingFreeze | null = null;
  let forcePreserveHandler: ForcePreserveHandler | null = null;

  function freezeAllBoardSessions(options: { reason: string; deadlineMs?: number }): FreezeBatch {
    const reason = options.reason.trim();
    const deadlineMs = options.deadlineMs ?? DRAIN_DEADLINE_MS;
    if (!reason || reason === TAB_CLOSE || !isDeadline(deadlineMs)) {
      throw coded(TypeError, 'board_session_lifecycle_all_freeze_invalid');
    }
    const frozen = registry.freezeAllSessions({ reason });
    if (!frozen.ok) throw codedError(frozen.reason ?? 'board_session_registry_freeze_failed');
    const { globalClaim, claims } = frozen;
    return drainBatch({ freeze: { globalClaim, claims }, reason, deadlineMs, scope: 'all' });
  }

  function freezeExactBoardSession(options: {
    identity: BoardSessionIdentity;
    reason?: string;
    deadlineMs?: number;
  }): FreezeBatch {
    const reason = (options.reason ?? TAB_CLOSE).trim();
    const deadlineMs = options.deadlineMs ?? DRAIN_DEADLINE_MS;
    if (reason !== TAB_CLOSE || !isDeadline(deadlineMs)) {
      throw coded(TypeError, 'board_session_lifecycle_exact_freeze_invalid');
    }
    const frozen = registry.freezeExactSession(options.identity, { reason });
    if (!frozen.ok) throw codedError(frozen.reason ?? 'board_session_exact_freeze_failed');
    return drainBatch({ freeze: { globalClaim: null, claims: [frozen.claim] }, reason, deadlineMs, scope: 'exact' });
  }

  function drainBatch(batch: Omit<FreezeBatch, 'drained' | 'release'>): FreezeBatch {
    const { globalClaim, claims } = batch.freeze;
    const drained = withDeadline(
      async (signal) => void (await Promise.all(claims.map(({ work }) => work.drain(signal)))),
      { ms: batch.deadlineMs, code: 'close_save_pending' },
    );
    // The caller awaits this promise. If the batch is released first, nobody does, and a rejection would be reported as
    // unhandled.
    drained.catch(() => {});
    return Object.freeze({
      ...batch,
      drained,
      release() {
        if (globalClaim) registry.releaseGlobalClaim(globalClaim);
        releaseAll(claims);
      },
    });
  }

  /** Releases in reverse order. */
  function releaseAll(claims: readonly FreezeClaim[]): void {
    const failures: unknown[] = [];
    for (const claim of claims.toReversed()) {
      try {
        freezer.releaseSessionFreeze(claim);
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }

  function closeExactBoardSession(identity: BoardSessionIdentity | null | undefined) {
    if (!identity) return Object.freeze({ closed: false, reason: 'identity-unavailable' } as const);
    if (!isRendererReadySession(identity)) return Object.freeze({ closed: false, reason: 'identity-invalid' } as const);
    return registry.remove(identity)
      ? Object.freeze({ closed: true, identity } as const)
      : Object.freeze({ closed: false, reason: 'session-lineage-changed' } as const);
  }

  /** Never throws. Returns the first error if something could not be released; everything else accepts edits again. */
  function abandonPendingFreeze(): { ok: true; skipped: true } | { ok: true; abandoned: true; error?: string } {
    if (!pending) return { ok: true, skipped: true };
    const { batch, surfaceClaims } = pending;
    pending = null;
    const failures = [() => releaseAll(surfaceClaims), () => batch.release()].flatMap((release) => {
      try {
        release();
        return [];
      } catch (error) {
        return [messageOf(error)];
      }
    });
    return { ok: true, abandoned: true, ...(failures.length > 0 && { error: failures[0] }) };
  }

  async function forcePreserveBoard(): Promise<ForcePreserveResult> {
    abandonPendingFreeze();
    if (!forcePreserveHandler?.forcePreserve) {
      return { ok: true, skipped: true, reason: 'force-preserve-handler-unavailable' };
    }
    try {
      return (await forcePreserveHandler.forcePreserve()) ?? { ok: false, code: 'force_preserve_empty' };
    } catch (error) {
      return { ok: false, code: codeOf(error) ?? 'force_preserve_failed', error: messageOf(error) };
    }
  }

  return {
    freezeAllBoardSessions,
    freezeExactBoardSession,
    closeExactBoardSession,
    abandonPendingFreeze,
    forcePreserveBoard,
    /** The whole window can be frozen only once at a time, so this releases the previous freeze. */
    keepPendingFreeze(next: PendingFreeze) {
      abandonPendingFreeze();
      pending = next;
    },
    /** The open board registers how to save it in an emergency. */
    registerForcePreserve(handler: ForcePreserveHandler): () => void {
      forcePreserveHandler = handler;
      return () => {
        if (forcePreserveHandler === handler) forcePreserveHandler = null;
      };
    },
  };
}

export type BoardSessionFreeze = ReturnType<typeof createBoardSessionFreeze>;

function isDeadline(ms: number): boolean {
  return Number.isSafeInteger(ms) && ms > 0;
}

function coded(Kind: new (message: string) => Error, code: string): Error {
  return Object.assign(new Kind(code), { code });
}
