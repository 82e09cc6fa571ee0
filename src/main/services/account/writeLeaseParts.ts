/** Types and helpers that the modules of the lease execution share. */

import type { WriteLeaseReleaseReason } from '../../../shared/constants/writeLeases.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { AccountScope, AuthSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import type {
  AccountWriteLeaseRecoveryJournal,
  AcquiredRecord,
  JournaledOperation,
  ReleasingRecord,
} from './accountWriteLeaseRecoveryJournal.ts';
import { leaseError } from './writeLeaseRecords.ts';
import type { WriteLeaseRemote } from './writeLeaseRemote.ts';

export const PROJECT_WRITE_LEASE_FLAG = 'PROJECT_WRITE_LEASE_ENABLED';

/** Keys (see `activeKeyOf`) of writes that are running or whose lease is held. Recovery passes ignore their records. */
export const ACTIVE_WRITES = new Set<string>();

/**
 * The part of the session provider that lease code may use: it can check and capture a scope, but
 * not change the session.
 */
export type LeaseAuth = Pick<
  AuthSessionProvider,
  'isCurrentSessionUsable' | 'isAccountScopeCurrent' | 'captureAccountScope' | 'getSessionIncarnation'
>;

/**
 * Everything that the lease code takes from outside. Time and timers are included, so expiry and
 * the idle time of held leases follow whatever is passed in.
 */
export interface LeaseParts {
  env: NodeJS.ProcessEnv;
  auth: LeaseAuth;
  journal: AccountWriteLeaseRecoveryJournal;
  remote: WriteLeaseRemote;
  /** The server's time. */
  now: () => number;
  logger: Pick<Console, 'warn'>;
  timers: Pick<typeof globalThis, 'setTimeout' | 'clearTimeout'>;
}

/**
 * Only the exact text "1" switches leases on; "true" or a missing variable leaves them off.
 */
export function isLeaseEnabled({ env }: Pick<LeaseParts, 'env'>): boolean {
  return env[PROJECT_WRITE_LEASE_FLAG] === '1';
}

/**
 * Both checks are needed: the session must be usable, and it must still belong to the account for
 * which the scope was captured.
 */
export function isScopeUsable({ auth }: Pick<LeaseParts, 'auth'>, scope: AccountScope): boolean {
  return auth.isCurrentSessionUsable() && auth.isAccountScopeCurrent(scope);
}

/**
 * The error carries the lease mark from `leaseError`, so callers do not mistake it for a failed
 * write.
 */
export function assertScopeCurrent(parts: Pick<LeaseParts, 'auth'>, scope: AccountScope): void {
  if (!isScopeUsable(parts, scope)) throw leaseError('account_write_lease_account_changed');
}

/** Records the release first, so that the next pass sends it even if this process ends. */
export async function markReleasing(
  { journal }: Pick<LeaseParts, 'journal'>,
  record: AcquiredRecord,
  releaseReason: WriteLeaseReleaseReason,
): Promise<ReleasingRecord> {
  const marked = await journal.markReleasing({ ...record, state: 'releasing', releaseReason });
  // The journal's answer counts, not the record passed in. If it holds another state, the release
  // must not be sent, because no later pass would know about it.
  if (marked.state !== 'releasing') throw leaseError('account_write_lease_recovery_state_invalid');
  return marked;
}

/**
 * Logs the error's code or the fallback, never its message. For the area "asset_upload" the line
 * begins with "[asset_upload:write-lease]".
 */
export function logLeaseWarning(
  { logger }: Pick<LeaseParts, 'logger'>,
  area: JournaledOperation | 'account',
  what: string,
  { error, fallback, writeId }: { error: unknown; fallback: string; writeId?: string },
): void {
  const tag = area === 'account' ? '[account-write-lease]' : `[${area}:write-lease]`;
  // The spread leaves out a missing `writeId` instead of printing "undefined".
  logger.warn(`${tag} ${what}:`, codeOf(error) ?? fallback, ...(writeId ? [writeId] : []));
}
