/**
 * Leaves no lease open behind the program. A close waits for running writes, makes every held lease "releasing" on disk
 * and only briefly waits for the server: whatever is left is released by the first pass of the next run.
 */
import { isRendererReadyFence } from '../../../shared/closing/rendererReadyFence.ts';
import type { WriteLeaseReleaseReason } from '../../../shared/constants/writeLeases.ts';
import { isUuid } from '../../../shared/records/shapes.ts';
import type { CloseLifecycle } from '../window/closeHandshake.ts';
import type { ReleasingRecord } from './accountWriteLeaseRecoveryJournal.ts';
import type { Handoff, HeldLease, HeldWriteLeases } from './heldWriteLeases.ts';
import {
  ACTIVE_WRITES,
  isLeaseEnabled,
  type LeaseAuth,
  type LeaseParts,
  markReleasing,
  warnOf,
} from './writeLeaseParts.ts';
import { activeKeyOf } from './writeLeaseRecords.ts';

export type WriteLeaseShutdownResult = Readonly<
  | { ready: true; pendingReleases: number; skipped: boolean }
  | { ready: false; pendingReleases: number; skipped: false; error: string }
>;

export interface ForcedExitResult {
  readonly marked: number;
  readonly pending: number;
  readonly skipped: boolean;
}

export interface RunningWrites {
  count(): number;
  /** When none runs any longer. */
  idle(): Promise<void>;
}

const DEADLINE_EXCEEDED = 'account_write_lease_renderer_deadline_exceeded';
const HANDOFF_FAILED = 'account_write_lease_shutdown_handoff_failed';
/** A longer timer would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export function createWriteLeaseShutdown(
  parts: LeaseParts,
  { held, running, releaseWaitMs }: { held: HeldWriteLeases; running: RunningWrites; releaseWaitMs: number },
) {
  const { now, timers } = parts;
  let requested = false;
  /** Taken out of the held ones for a close that has not marked them all yet. */
  let handingOff: HeldLease[] = [];

  async function prepareForShutdown({
    reason = 'completed',
    ...lifecycle
  }: { reason?: WriteLeaseReleaseReason } & CloseLifecycle): Promise<WriteLeaseShutdownResult> {
    const open = running.count() + held.count();
    if (!isRendererLifecycleFenceCurrent(lifecycle, parts.auth)) {
      return notReady('account_write_lease_renderer_fence_stale', open);
    }
    const { deadlineAt } = lifecycle.mainLeaseFence;
    if (isPast(deadlineAt)) return notReady(DEADLINE_EXCEEDED, open);
    if (!isLeaseEnabled(parts)) return Object.freeze({ ready: true, pendingReleases: 0, skipped: true });
    requested = true;
    const result = await handBackEverything(reason, deadlineAt);
    // A refused close leaves the program writing as before.
    if (!result.ready) requested = false;
    return result;
  }

  async function handBackEverything(
    reason: WriteLeaseReleaseReason,
    deadlineAt: number,
  ): Promise<WriteLeaseShutdownResult> {
    if (!(await endsBefore(deadlineAt, running.idle()))) {
      return notReady('account_write_lease_shutdown_write_pending', running.count());
    }
    collectHeldLeases();
    const earlier = held.resumeHandoffs();
    const openLeases = earlier.length + handingOff.length;
    const settled = Promise.all(earlier);
    if (earlier.length > 0 && !(await endsBefore(deadlineAt, settled))) return notReady(DEADLINE_EXCEEDED, openLeases);
    const handoffs: Handoff[] = await settled;
    if (handoffs.some(({ ready }) => !ready)) return notReady(HANDOFF_FAILED, openLeases);

    const marked: { record: ReleasingRecord; lease: HeldLease }[] = [];
    for (const lease of handingOff) {
      try {
        const marking = markReleasing(parts, lease.record, reason);
        if (!(await endsBefore(deadlineAt, marking))) return notReady(DEADLINE_EXCEEDED, handingOff.length);
        marked.push({ record: await marking, lease });
      } catch (error) {
        warnOf(parts, 'account', 'shutdown handoff failed', { error, fallback: HANDOFF_FAILED });
        return notReady(HANDOFF_FAILED, handingOff.length);
      }
    }
    for (const { record } of handingOff) ACTIVE_WRITES.delete(activeKeyOf(record));
    handingOff = [];

    const releases = [
      ...handoffs.flatMap((handoff) => (handoff.ready ? [handoff.released] : [])),
      ...marked.map(({ record, lease }) => held.release(record, lease.scope)),
    ];
    const allReleased = await areReleasedSoon(releases, deadlineAt);
    if (isPast(deadlineAt)) return notReady(DEADLINE_EXCEEDED, releases.length);
    return Object.freeze({ ready: true, pendingReleases: allReleased ? 0 : releases.length, skipped: false });
  }

  /** Added at every try: a refused close reopens writing, and its new leases have to be handed back as well. */
  function collectHeldLeases(): void {
    handingOff = [...handingOff, ...held.takeAll()];
  }

  async function areReleasedSoon(releases: Promise<boolean>[], deadlineAt: number): Promise<boolean> {
    if (releases.length === 0) return true;
    const mayWait = releaseWaitMs > 0 && deadlineAt - now() > releaseWaitMs;
    const all = Promise.all(releases);
    if (!mayWait || !(await endsBefore(now() + releaseWaitMs, all))) return false;
    return (await all).every(Boolean);
  }

  /** Writes the journal and nothing else: the program is about to end. */
  async function markHeldLeasesReleasingForForcedExit({
    reason = 'failed',
  }: {
    reason?: WriteLeaseReleaseReason;
  } = {}): Promise<ForcedExitResult> {
    if (!isLeaseEnabled(parts)) return Object.freeze({ marked: 0, pending: 0, skipped: true });
    collectHeldLeases();
    const outcomes = await Promise.all(
      handingOff.map((lease) =>
        markReleasing(parts, lease.record, reason).then(
          () => true,
          (error) => {
            warnOf(parts, lease.record.operation, 'forced exit handoff failed', { error, fallback: HANDOFF_FAILED });
            return false;
          },
        ),
      ),
    );
    const marked = outcomes.filter(Boolean).length;
    return Object.freeze({ marked, pending: outcomes.length - marked, skipped: false });
  }

  /** False: time is up. A failure of the task is the caller's. */
  async function endsBefore(deadlineAt: number, task: Promise<unknown>): Promise<boolean> {
    const ended = task.then(() => true);
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<boolean>((resolve) => {
      const left = isPast(deadlineAt) ? 0 : Math.min(deadlineAt - now(), LONGEST_TIMER_MS);
      if (left === 0) resolve(false);
      else timer = timers.setTimeout(resolve, left, false);
    });
    try {
      return await Promise.race([late, ended]);
    } finally {
      timers.clearTimeout(timer);
    }
  }

  /** A clock without a value is infinitely late. */
  function isPast(deadlineAt: number): boolean {
    return !(now() < deadlineAt);
  }

  return { isRequested: () => requested, prepareForShutdown, markHeldLeasesReleasingForForcedExit };
}

/** Whether the page froze its state for the sign-in that is still the current one. */
export function isRendererLifecycleFenceCurrent(
  { requestId, mainLeaseFence: fence }: CloseLifecycle,
  auth: Pick<LeaseAuth, 'captureAccountScope' | 'getSessionIncarnation'>,
): boolean {
  if (!isUuid(requestId) || !isRendererReadyFence(fence)) return false;
  // The page counts its account generations for itself, so they say nothing here.
  return (
    fence.accountUserId === auth.captureAccountScope().userId &&
    fence.sessionIncarnation === auth.getSessionIncarnation()
  );
}

function notReady(error: string, pendingReleases: number): WriteLeaseShutdownResult {
  return Object.freeze({ ready: false, pendingReleases, skipped: false, error });
}
