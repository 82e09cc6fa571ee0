/** Journal records of a leased write in each state, and the errors of the lease itself. */
import { z } from 'zod';
import { type CodedError, codedError, type ErrorDetails } from '../../../shared/errors/codedError.ts';
import { canonicalTime, uuid, wholeNumber } from '../../../shared/records/shapes.ts';
import type { WriteLeaseGrant } from './accountWriteLeaseClient.ts';
import {
  type AcquiredRecord,
  JOURNAL_VERSION,
  type JournaledOperation,
  type PreparedRecord,
} from './accountWriteLeaseRecoveryJournal.ts';

const signedInScope = z.object({ userId: uuid, generation: wholeNumber() });

/** The account scope of a signed-in user. */
export type LeaseScope = z.output<typeof signedInScope>;

/** Creates an error with `accountWriteLeaseBoundary`, by which callers see that the lease failed and not the write. */
export function leaseError(code: string, details: ErrorDetails = {}): CodedError {
  return codedError(code, { accountWriteLeaseBoundary: true, ...details });
}

export function normalizeScope(scope: unknown): LeaseScope {
  const parsed = signedInScope.safeParse(scope);
  if (!parsed.success) throw leaseError('account_write_lease_scope_invalid');
  return Object.freeze(parsed.data);
}

export function preparedRecord(
  write: { userId: string; writeId: string; operation: JournaledOperation },
  time: number,
): PreparedRecord {
  const createdAt = new Date(time);
  if (Number.isNaN(createdAt.getTime())) throw leaseError('account_write_lease_clock_invalid');
  return { version: JOURNAL_VERSION, state: 'prepared', ...write, createdAt: createdAt.toISOString() };
}

export function acquiredRecord(prepared: PreparedRecord, grant: WriteLeaseGrant): AcquiredRecord {
  const { operation, releaseCapability, expiresAt } = grant;
  if (operation !== prepared.operation || !canonicalTime.safeParse(expiresAt).success) {
    throw leaseError('account_write_lease_acquire_response_invalid');
  }
  return { ...prepared, state: 'acquired', releaseCapability, expiresAt };
}

export function isExpired({ expiresAt }: Pick<AcquiredRecord, 'expiresAt'>, time: number): boolean {
  if (!Number.isFinite(time)) throw leaseError('account_write_lease_clock_invalid');
  return time >= Date.parse(expiresAt);
}

/** Returns a key that is unique for a write among all accounts. */
export function activeKeyOf({ userId, writeId }: Pick<PreparedRecord, 'userId' | 'writeId'>): string {
  return `${userId}\0${writeId}`;
}
