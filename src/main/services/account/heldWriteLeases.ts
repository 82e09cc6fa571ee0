/**
 * Keeps leases for a moment after their write, so that a burst of writes of one kind needs only one lease. A held lease
 * stays "acquired" in the journal, so a crash is handled like a crash during the write.
 */

import type { WriteLeaseReleaseReason } from '../../../shared/constants/writeLeases.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import type { AcquiredRecord, JournaledOperation, ReleasingRecord } from './accountWriteLeaseRecoveryJournal.ts';
import {
  ACTIVE_WRITES,
  assertScopeCurrent,
  isScopeUsable,
  type LeaseParts,
  logLeaseWarning,
  markReleasing,
} from './writeLeaseParts.ts';
import { activeKeyOf, isExpired, type LeaseScope } from './writeLeaseRecords.ts';

export interface HeldLease {
  record: AcquiredRecord;
  scope: LeaseScope;
}

/**
 * `ready` means that the journal says "releasing". The remote release continues, and `released` tells whether it was
 * confirmed.
 */
export type Handoff = { ready: true; released: Promise<boolean> } | { ready: false };

export type HeldWriteLeases = ReturnType<typeof createHeldWriteLeases>;

export function createHeldWriteLeases(parts: LeaseParts, { holdIdleMs }: { holdIdleMs: number }) {
  const { remote, now, timers } = parts;
  const held = new Map<string, { lease: HeldLease; timer: NodeJS.Timeout }>();
  /** Releases that are running, or that failed and wait for the next attempt (`result` is null). */
  const handoffs = new Map<
    string,
    { lease: HeldLease; reason: WriteLeaseReleaseReason; result: Promise<Handoff> | null }
  >();

  /**
   * Returns false if the lease must be released now. A lease that is already held is never replaced, because nobody
   * would release it.
   */
  function hold(lease: HeldLease): boolean {
    const { record, scope } = lease;
    const key = holdKey(scope, record.operation);
    const mayHold = record.operation !== 'asset_upload' && holdIdleMs > 0 && !held.has(key);
    if (!mayHold || !isScopeUsable(parts, scope) || isExpired(record, now())) return false;
    const timer = timers.setTimeout(() => {
      held.delete(key);
      void handOff(lease, 'completed');
    }, holdIdleMs);
    held.set(key, { lease, timer });
    return true;
  }

  function take(scope: LeaseScope, operation: JournaledOperation): HeldLease | null {
    const key = holdKey(scope, operation);
    const entry = held.get(key);
    if (!entry) return null;
    held.delete(key);
    timers.clearTimeout(entry.timer);
    if (isScopeUsable(parts, entry.lease.scope) && !isExpired(entry.lease.record, now())) return entry.lease;
    void handOff(entry.lease, 'failed');
    return null;
  }

  function takeAll(): HeldLease[] {
    const leases = [...held.values()].map(({ lease, timer }) => {
      timers.clearTimeout(timer);
      return lease;
    });
    held.clear();
    return leases;
  }

  /** Runs one release per lease: callers join a running release, and a failed one is tried again. */
  function handOff(lease: HeldLease, reason: WriteLeaseReleaseReason): Promise<Handoff> {
    const key = activeKeyOf(lease.record);
    const running = handoffs.get(key)?.result;
    if (running) return running;
    const result = startHandoff(lease, reason);
    handoffs.set(key, { lease, reason, result });
    return result;
  }

  async function startHandoff(lease: HeldLease, reason: WriteLeaseReleaseReason): Promise<Handoff> {
    const key = activeKeyOf(lease.record);
    try {
      const record = await markReleasing(parts, lease.record, reason);
      ACTIVE_WRITES.delete(key);
      handoffs.delete(key);
      return { ready: true, released: release(record, lease.scope) };
    } catch (error) {
      logLeaseWarning(parts, lease.record.operation, 'held handoff failed', {
        error,
        fallback: 'account_write_lease_shutdown_handoff_failed',
      });
      handoffs.set(key, { lease, reason, result: null });
      return { ready: false };
    }
  }

  /**
   * Returns false if the release failed. The journal record stays, and the account's next recovery pass sends the
   * release again.
   */
  async function release(record: ReleasingRecord, scope: LeaseScope): Promise<boolean> {
    try {
      assertScopeCurrent(parts, scope);
      await remote.release(record, scope);
      await parts.journal.remove(record.userId, record.writeId);
      return true;
    } catch (error) {
      logLeaseWarning(parts, record.operation, 'shutdown release remains pending', {
        error,
        fallback: 'account_write_lease_release_failed',
        writeId: record.writeId,
      });
      return false;
    }
  }

  function resumeHandoffs(): Promise<Handoff>[] {
    return [...handoffs.values()].map(({ lease, reason }) => handOff(lease, reason));
  }

  async function handBack(lease: HeldLease, reason: WriteLeaseReleaseReason): Promise<void> {
    const handoff = await handOff(lease, reason);
    if (handoff.ready) await handoff.released;
  }

  return {
    hold,
    take,
    takeAll,
    release,
    handBack,
    async handBackAll(reason: WriteLeaseReleaseReason): Promise<void> {
      for (const lease of takeAll()) await handBack(lease, reason);
    },
    count: () => held.size,
    /**
     * Waits for the journal, not for the server, and returns false if a lease still could not be recorded. Failed
     * attempts are repeated here: otherwise a disk that was full for a moment would block all writes until the program
     * is closed.
     */
    async areHandoffsRecorded(): Promise<boolean> {
      return (await Promise.all(resumeHandoffs())).every(({ ready }) => ready);
    },
    resumeHandoffs,
  };
}

function holdKey({ userId, generation }: AccountScope, operation: JournaledOperation): string {
  return JSON.stringify([userId, generation, operation]);
}
