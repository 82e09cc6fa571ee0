/** Hands back the leases that earlier writes, or earlier runs of the program, left in the journal. */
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
  markReleasing,
  warnOf,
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
  /** The leases are switched off. */
  readonly skipped: boolean;
}

export interface AccountWriteLeaseRecovery extends WriteLeaseRecovery {
  /** Kinds of writes whose pass has to wait. */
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

  /** The first failure ends the pass; what comes after it waits for the next one. */
  async function runPass(scope: LeaseScope, operation: JournaledOperation): Promise<WriteLeaseRecovery> {
    // Noted before the journal is read: a write that ends meanwhile has not left anything behind.
    const active = new Set(ACTIVE_WRITES);
    const records = await parts.journal.list(scope.userId);
    let recovered = 0;
    for (const record of records) {
      if (record.operation !== operation || active.has(activeKeyOf(record))) continue;
      if (await recoverRecord(record, scope)) recovered += 1;
    }
    return Object.freeze({ recovered, skipped: false });
  }

  /** False: the record is left alone. */
  async function recoverRecord(found: WriteLeaseJournalRecord, scope: LeaseScope): Promise<boolean> {
    if (found.state === 'acquired' && !isExpired(found, now())) {
      // A request of the run that has ended may still be working, and the account's deletion must wait for it. Other
      // project writes go on beside it: the revisions of the boards keep their order.
      if (found.operation === 'project_write' && Date.parse(found.createdAt) < processStartedAtMs) return false;
      throw leaseError('account_write_lease_recovery_pending', { retryAt: found.expiresAt });
    }
    const record = found.state === 'prepared' ? await reacquire(found, scope) : found;
    if (!record) return true;
    await retire(record.state === 'acquired' ? await markReleasing(parts, record, 'failed') : record, scope);
    return true;
  }

  /** A write runs only once its acquired record is on disk, so this one never did. Null: the server had closed it. */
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
      warnOf(parts, record.operation, 'expired record refused by server, retired', {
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
        warnOf(parts, operation, 'leftover lease recovery deferred', {
          error,
          fallback: 'account_write_lease_recovery_failed',
        });
      }
    }
    return Object.freeze({ recovered, pending, skipped: false });
  }

  return { recoverWrites, recoverAccountWrites };
}
