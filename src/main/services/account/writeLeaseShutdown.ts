/**
 * Releases all leases when the program closes. It waits for running writes, marks every held lease as "releasing" on
 * disk and waits only briefly for the server. The next run releases the rest. A lease that can't be marked, for example
 * because the disk is full, doesn't keep the program open: the next run releases it like after a crash.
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
  logLeaseWarning,
  markReleasing,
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
  /** Resolves when no write is running. */
  idle(): Promise<void>;
}

const DEADLINE_EXCEEDED = 'account_write_lease_renderer_deadline_exceeded';
const HANDOFF_FAILED = 'account_write_lease_shutdown_handoff_failed';
/** Timers with a longer delay fire immediately. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export function createWriteLeaseShutdown(
  parts: LeaseParts,
  { held, running, releaseWaitMs }: { held: HeldWriteLeases; running: RunningWrites; releaseWaitMs: number },
) {
  const { timers } = parts;
  let requested = false;
  /** Held leases that this shutdown has taken over but not yet marked in the journal. */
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
    const result = await releaseAllLeases(reason, deadlineAt);
    // If the program does not close after all, writing continues as before.
    if (!result.ready) requested = false;
    return result;
  }

  async function releaseAllLeases(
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

    const marked: { record: ReleasingRecord; lease: HeldLease }[] = [];
    const unmarked: HeldLease[] = [];
    for (const lease of handingOff) {
      try {
        const marking = markReleasing(parts, lease.record, reason);
        if (!(await endsBefore(deadlineAt, marking))) return notReady(DEADLINE_EXCEEDED, handingOff.length);
        marked.push({ record: await marking, lease });
      } catch (error) {
        logLeaseWarning(parts, 'account', 'shutdown handoff failed', { error, fallback: HANDOFF_FAILED });
        unmarked.push(lease);
      }
    }
    for (const { lease } of marked) ACTIVE_WRITES.delete(activeKeyOf(lease.record));
    handingOff = unmarked;

    const releases = [
      ...handoffs.flatMap((handoff) => (handoff.ready ? [handoff.released] : [])),
      ...marked.map(({ record, lease }) => held.release(record, lease.scope)),
    ];
    const allReleased = await areReleasedSoon(releases, deadlineAt);
    if (isPast(deadlineAt)) return notReady(DEADLINE_EXCEEDED, releases.length);
    const unrecorded = unmarked.length + handoffs.filter(({ ready }) => !ready).length;
    return Object.freeze({
      ready: true,
      pendingReleases: unrecorded + (allReleased ? 0 : releases.length),
      skipped: false,
    });
  }

  /** Called at every attempt: after a cancelled close, new writes may have created new leases. */
  function collectHeldLeases(): void {
    handingOff = [...handingOff, ...held.takeAll()];
  }

  async function areReleasedSoon(releases: Promise<boolean>[], deadlineAt: number): Promise<boolean> {
    if (releases.length === 0) return true;
    const mayWait = releaseWaitMs > 0 && deadlineAt - Date.now() > releaseWaitMs;
    const all = Promise.all(releases);
    if (!mayWait || !(await endsBefore(Date.now() + releaseWaitMs, all))) return false;
    return (await all).every(Boolean);
  }

  /** Writes only the journal, because the program is about to end. */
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
            logLeaseWarning(parts, lease.record.operation, 'forced exit handoff failed', {
              error,
              fallback: HANDOFF_FAILED,
            });
            return false;
          },
        ),
      ),
    );
    const marked = outcomes.filter(Boolean).length;
    return Object.freeze({ marked, pending: outcomes.length - marked, skipped: false });
  }

  /** Returns false if the deadline passes first. Errors of the task are thrown to the caller. */
  async function endsBefore(deadlineAt: number, task: Promise<unknown>): Promise<boolean> {
    const ended = task.then(() => true);
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<boolean>((resolve) => {
      const left = isPast(deadlineAt) ? 0 : Math.min(deadlineAt - Date.now(), LONGEST_TIMER_MS);
      if (left === 0) resolve(false);
      else timer = timers.setTimeout(resolve, left, false);
    });
    try {
      return await Promise.race([late, ended]);
    } finally {
      timers.clearTimeout(timer);
    }
  }

  /** An invalid time counts as past. The page has set the deadline, so the server's time doesn't apply. */
  function isPast(deadlineAt: number): boolean {
    return !(Date.now() < deadlineAt);
  }

  return { isRequested: () => requested, prepareForShutdown, markHeldLeasesReleasingForForcedExit };
}

/** Returns whether the page froze its state during the current sign-in. */
export function isRendererLifecycleFenceCurrent(
  { requestId, mainLeaseFence: fence }: CloseLifecycle,
  auth: Pick<LeaseAuth, 'captureAccountScope' | 'getSessionIncarnation'>,
): boolean {
  if (!isUuid(requestId) || !isRendererReadyFence(fence)) return false;
  // The page has its own count of account generations, so they can't be compared.
  return (
    fence.accountUserId === auth.captureAccountScope().userId &&
    fence.sessionIncarnation === auth.getSessionIncarnation()
  );
}

function notReady(error: string, pendingReleases: number): WriteLeaseShutdownResult {
  return Object.freeze({ ready: false, pendingReleases, skipped: false, error });
}
