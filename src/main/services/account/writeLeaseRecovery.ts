/** Releases the leases that earlier writes or earlier runs of the program left in the journal. */
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import {
  type AcquiredRecord,
  JOURNALED_OPERATIONS,
  type JournaledOperation,
  type PreparedRecord,
  type ReleasingRecord,
  type WriteLeaseJournalRecord,
} from './accountWriteLeaseRecoveryJournal.ts';
import {
  ACTIVE_WRITES,
  assertScopeCurrent,
  isLeaseEnabled,
  type LeaseParts,
  logLeaseWarning,
  markReleasing,
} from './writeLeaseParts.ts';
import {
  acquiredRecord,
  activeKeyOf,
  isExpired,
  type LeaseScope,
  leaseError,
  normalizeScope,
} from './writeLeaseRecords.ts';
import { isAlreadyReleased, isCapabilityForbidden } from './writeLeaseRemote.ts';

export interface WriteLeaseRecovery {
  readonly recovered: number;
  /** True if leases are switched off. */
  readonly skipped: boolean;
}

export interface AccountWriteLeaseRecovery extends WriteLeaseRecovery {
  /** How many records could not be resolved yet. */
  readonly pending: number;
}

export function createWriteLeaseRecovery(parts: LeaseParts, { processStartedAtMs }: { processStartedAtMs: number }) {
  const { remote, now } = parts;
  const passes = createSingleFlight<WriteLeaseRecovery>();

  async function recoverWrites(given: AccountScope, operation: JournaledOperation): Promise<WriteLeaseRecovery> {
    if (!isLeaseEnabled(parts)) return Object.freeze({ recovered: 0, skipped: true });
    const scope = normalizeScope(given);
    assertScopeCurrent(parts, scope);
    return passes.run(JSON.stringify([scope.userId, scope.generation, operation]), () => runPass(scope, operation));
  }

  /** The first error ends the pass. The remaining records are handled by the next one. */
  async function runPass(scope: LeaseScope, operation: JournaledOperation): Promise<WriteLeaseRecovery> {
    // Copy this before reading the journal: a write that ends in between is still active for this pass.
    const active = new Set(ACTIVE_WRITES);
    const records = await parts.journal.list(scope.userId);
    let recovered = 0;
    for (const record of records) {
      if (record.operation !== operation || active.has(activeKeyOf(record))) continue;
      if (await recoverRecord(record, scope)) recovered += 1;
    }
    return Object.freeze({ recovered, skipped: false });
  }

  /** Returns false if the record was not changed. */
  async function recoverRecord(found: WriteLeaseJournalRecord, scope: LeaseScope): Promise<boolean> {
    if (found.state === 'acquired' && !isExpired(found, now())) {
      // A request of the previous run may still be running on the server, and a deletion of the account must wait for
      // it. Other project writes may run at the same time, because board revisions keep them in order.
      if (found.operation === 'project_write' && Date.parse(found.createdAt) < processStartedAtMs) return false;
      throw leaseError('account_write_lease_recovery_pending', { retryAt: found.expiresAt });
    }
    const record = found.state === 'prepared' ? await reacquire(found, scope) : found;
    if (!record) return true;
    await retire(record.state === 'acquired' ? await markReleasing(parts, record, 'failed') : record, scope);
    return true;
  }

  /**
   * Acquires the lease of a write that never ran: a write starts only after its acquired record is on disk. Returns
   * null if the server had already closed the lease.
   */
  async function reacquire(prepared: PreparedRecord, scope: LeaseScope): Promise<AcquiredRecord | null> {
    assertScopeCurrent(parts, scope);
    try {
      const acquired = acquiredRecord(prepared, await remote.acquire(prepared, scope));
      await parts.journal.promoteAcquired(acquired);
      return acquired;
    } catch (error) {
      if (!isAlreadyReleased(error)) throw error;
      assertScopeCurrent(parts, scope);
      await parts.journal.remove(prepared.userId, prepared.writeId);
      return null;
    }
  }

  async function retire(record: ReleasingRecord, scope: LeaseScope): Promise<void> {
    assertScopeCurrent(parts, scope);
    try {
      await remote.release(record, scope);
    } catch (error) {
      if (!isCapabilityForbidden(error)) throw error;
      if (!isExpired(record, now())) {
        throw leaseError('account_write_lease_recovery_pending', { cause: error, retryAt: record.expiresAt });
      }
      assertScopeCurrent(parts, scope);
      logLeaseWarning(parts, record.operation, 'expired record refused by server, retired', {
        error,
        fallback: 'account_write_lease_recovery_failed',
        writeId: record.writeId,
      });
    }
    await parts.journal.remove(record.userId, record.writeId);
  }

  async function recoverAccountWrites(given: AccountScope): Promise<AccountWriteLeaseRecovery> {
    if (!isLeaseEnabled(parts)) return Object.freeze({ recovered: 0, pending: 0, skipped: true });
    const scope = normalizeScope(given);
    let recovered = 0;
    let pending = 0;
    for (const operation of JOURNALED_OPERATIONS) {
      try {
        recovered += (await recoverWrites(scope, operation)).recovered;
      } catch (error) {
        if (codeOf(error) === 'account_write_lease_account_changed') throw error;
        pending += 1;
        logLeaseWarning(parts, operation, 'leftover lease recovery deferred', {
          error,
          fallback: 'account_write_lease_recovery_failed',
        });
      }
    }
    return Object.freeze({ recovered, pending, skipped: false });
  }

  return { recoverWrites, recoverAccountWrites };
}
