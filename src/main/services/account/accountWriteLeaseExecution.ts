/**
 * Runs the account's server writes inside a write lease. Every remote step is recorded in a journal first. The lease is
 * kept for a moment after the write, so that the next write can use it, and is then released. If leases are switched
 * off, writes run without one.
 */
import { randomUUID as platformRandomUUID } from 'node:crypto';
import type { WriteLeaseReleaseReason } from '../../../shared/constants/writeLeases.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { serverNow } from '../../utils/serverClock.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { type AccountWriteLeaseClient, createAccountWriteLeaseClient } from './accountWriteLeaseClient.ts';
import {
  type AccountWriteLeaseRecoveryJournal,
  createAccountWriteLeaseRecoveryJournal,
  type JournaledOperation,
} from './accountWriteLeaseRecoveryJournal.ts';
import { createHeldWriteLeases, type HeldLease } from './heldWriteLeases.ts';
import {
  ACTIVE_WRITES,
  assertScopeCurrent,
  isLeaseEnabled,
  isScopeUsable,
  type LeaseAuth,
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
  preparedRecord,
} from './writeLeaseRecords.ts';
import { createWriteLeaseRecovery } from './writeLeaseRecovery.ts';
import { createWriteLeaseRemote } from './writeLeaseRemote.ts';
import { createWriteLeaseShutdown } from './writeLeaseShutdown.ts';

export { PROJECT_WRITE_LEASE_FLAG } from './writeLeaseParts.ts';

export interface LeasedWrite<Result> {
  /** Called without an argument if leases are switched off. A result with `success: false` counts as a failed write. */
  write: (lease?: { readonly releaseCapability: string }) => Promise<Result> | Result;
  /** The account scope that the caller captured before its work began. */
  expectedAccountScope: AccountScope;
}

export interface WriteLeaseExecutionOptions extends Partial<Pick<LeaseParts, 'env' | 'now' | 'logger' | 'timers'>> {
  authSessionProvider?: LeaseAuth;
  client?: Pick<AccountWriteLeaseClient, 'acquireWriteLease' | 'releaseWriteLease'>;
  journal?: AccountWriteLeaseRecoveryJournal;
  randomUUID?: () => string;
  /** Distinguishes the leases of this run from those of earlier runs. */
  processStartedAtMs?: number;
  /**
   * How long an unused lease is kept; 0 releases it at once. It is short because a lease that a crash leaves behind
   * stays open until it expires.
   */
  holdIdleMs?: number;
  shutdownReleaseWaitMs?: number;
}

export type AccountWriteLeaseExecution = ReturnType<typeof createAccountWriteLeaseExecution>;

const DEFAULT_HOLD_IDLE_MS = 8_000;
const DEFAULT_SHUTDOWN_RELEASE_WAIT_MS = 1_500;

export function createAccountWriteLeaseExecution({
  env = process.env,
  authSessionProvider: auth = authSessionProvider,
  client = createAccountWriteLeaseClient(),
  journal,
  now = serverNow,
  randomUUID = platformRandomUUID,
  logger = console,
  timers = globalThis,
  processStartedAtMs = now(),
  holdIdleMs = DEFAULT_HOLD_IDLE_MS,
  shutdownReleaseWaitMs = DEFAULT_SHUTDOWN_RELEASE_WAIT_MS,
}: WriteLeaseExecutionOptions = {}) {
  const remote = createWriteLeaseRemote(client, (scope) => assertScopeCurrent({ auth }, scope));
  const parts: LeaseParts = {
    env,
    auth,
    remote,
    now,
    logger,
    timers,
    get journal() {
      // Create the journal with the first lease: if leases are switched off, its folder may not exist.
      journal ??= createAccountWriteLeaseRecoveryJournal({ userDataDir: files.dirname(PATHS.DB_DIR()) });
      return journal;
    },
  };
  const held = createHeldWriteLeases(parts, { holdIdleMs });
  const recovery = createWriteLeaseRecovery(parts, { processStartedAtMs });
  const running = createRunningWrites();
  const shutdown = createWriteLeaseShutdown(parts, { held, running, releaseWaitMs: shutdownReleaseWaitMs });

  async function runWrite<Result>(
    operation: JournaledOperation,
    { write, expectedAccountScope }: LeasedWrite<Result>,
  ): Promise<Result> {
    if (typeof write !== 'function') throw leaseError('account_write_lease_write_required');
    if (!isLeaseEnabled(parts)) return write();
    if (!auth.isCurrentSessionUsable()) throw leaseError('account_write_lease_auth_unusable');
    if (shutdown.isRequested()) throw leaseError('account_write_lease_shutdown_pending');
    return running.track(async () => {
      if (!(await held.areHandoffsRecorded())) throw leaseError('account_write_lease_release_pending');
      const scope = normalizeScope(expectedAccountScope);
      if (!isScopeUsable(parts, scope)) {
        await held.handBackAll('failed');
        throw leaseError('account_write_lease_account_changed');
      }
      const lease = held.take(scope, operation);
      if (lease) return writeUnder(lease, write, (reason) => held.handBack(lease, reason));
      return runUnderNewLease(operation, scope, write);
    });
  }

  async function runUnderNewLease<Result>(
    operation: JournaledOperation,
    scope: LeaseScope,
    write: LeasedWrite<Result>['write'],
  ): Promise<Result> {
    const identity = { userId: scope.userId, writeId: randomUUID(), operation };
    // Mark the write as active before the recovery starts, so that no recovery pass touches its journal record.
    ACTIVE_WRITES.add(activeKeyOf(identity));
    let lease: HeldLease;
    try {
      await recovery.recoverWrites(scope, operation);
      assertScopeCurrent(parts, scope);
      lease = await takeNewLease(identity, scope);
    } catch (error) {
      ACTIVE_WRITES.delete(activeKeyOf(identity));
      throw error;
    }
    return writeUnder(lease, write, (reason) => settleAfterWrite(lease, reason));
  }

  async function takeNewLease(
    identity: { userId: string; writeId: string; operation: JournaledOperation },
    scope: LeaseScope,
  ): Promise<HeldLease> {
    try {
      const prepared = preparedRecord(identity, now());
      await parts.journal.createPrepared(prepared);
      const record = acquiredRecord(prepared, await remote.acquire(prepared, scope));
      await parts.journal.promoteAcquired(record);
      assertScopeCurrent(parts, scope);
      if (!isExpired(record, now())) return { record, scope };
      await settleAfterWrite({ record, scope }, 'failed');
      throw leaseError('account_write_lease_acquire_expired');
    } catch (cause) {
      // The journal can't be written on a full disk. With the general code, windows would blame the connection.
      const code = codeOf(cause) === 'ENOSPC' ? 'ENOSPC' : 'account_write_lease_acquire_failed';
      throw leaseError(code, { cause });
    }
  }

  /**
   * Keeps the lease for the next write of its kind, or releases it. The write's own result or error is always passed
   * on.
   */
  async function writeUnder<Result>(
    lease: HeldLease,
    write: LeasedWrite<Result>['write'],
    handBack: (reason: WriteLeaseReleaseReason) => Promise<void>,
  ): Promise<Result> {
    let result: Result;
    try {
      result = await write(Object.freeze({ releaseCapability: lease.record.releaseCapability }));
    } catch (error) {
      await handBack('failed');
      throw error;
    }
    if (isFailure(result)) await handBack('failed');
    else if (!held.hold(lease)) await handBack('completed');
    return result;
  }

  async function settleAfterWrite({ record, scope }: HeldLease, reason: WriteLeaseReleaseReason): Promise<void> {
    const { operation, userId, writeId } = record;
    try {
      const releasing = await markReleasing(parts, record, reason);
      assertScopeCurrent(parts, scope);
      await remote.release(releasing, scope);
      await parts.journal.remove(userId, writeId);
    } catch (error) {
      const fallback = 'account_write_lease_release_failed';
      logLeaseWarning(parts, operation, 'durable release remains pending', { error, fallback, writeId });
    } finally {
      ACTIVE_WRITES.delete(activeKeyOf(record));
    }
  }

  return Object.freeze({
    runProjectWrite: <Result>(input: LeasedWrite<Result>) => runWrite('project_write', input),
    runHistoryWrite: <Result>(input: LeasedWrite<Result>) => runWrite('history_write', input),
    runAssetWrite: <Result>(input: LeasedWrite<Result>) => runWrite('asset_upload', input),
    recoverProjectWrites: (scope: AccountScope) => recovery.recoverWrites(scope, 'project_write'),
    recoverHistoryWrites: (scope: AccountScope) => recovery.recoverWrites(scope, 'history_write'),
    recoverAccountWrites: recovery.recoverAccountWrites,
    releaseHeldLeases: (reason: WriteLeaseReleaseReason = 'completed') => held.handBackAll(reason),
    prepareForShutdown: shutdown.prepareForShutdown,
    markHeldLeasesReleasingForForcedExit: shutdown.markHeldLeasesReleasingForForcedExit,
  });
}

function createRunningWrites() {
  const writes = new Set<Promise<unknown>>();
  return {
    count: () => writes.size,
    async idle(): Promise<void> {
      while (writes.size > 0) await Promise.allSettled(writes);
    },
    async track<Result>(run: () => Promise<Result>): Promise<Result> {
      const write = run();
      writes.add(write);
      try {
        return await write;
      } finally {
        writes.delete(write);
      }
    },
  };
}

function isFailure(result: unknown): boolean {
  return typeof result === 'object' && result !== null && Reflect.get(result, 'success') === false;
}

let shared: AccountWriteLeaseExecution | null = null;

/** Returns the execution that the whole process shares. */
function execution(): AccountWriteLeaseExecution {
  shared ??= createAccountWriteLeaseExecution();
  return shared;
}

type Execution = AccountWriteLeaseExecution;

export const runProjectWrite: Execution['runProjectWrite'] = (input) => execution().runProjectWrite(input);
export const runHistoryWrite: Execution['runHistoryWrite'] = (input) => execution().runHistoryWrite(input);
export const runAssetWrite: Execution['runAssetWrite'] = (input) => execution().runAssetWrite(input);
export const recoverProjectWrites: Execution['recoverProjectWrites'] = (scope) =>
  execution().recoverProjectWrites(scope);
export const recoverHistoryWrites: Execution['recoverHistoryWrites'] = (scope) =>
  execution().recoverHistoryWrites(scope);
export const recoverAccountWrites: Execution['recoverAccountWrites'] = (scope) =>
  execution().recoverAccountWrites(scope);
export const releaseHeldLeases: Execution['releaseHeldLeases'] = (reason) => execution().releaseHeldLeases(reason);
export const prepareForShutdown: Execution['prepareForShutdown'] = (close) => execution().prepareForShutdown(close);
export const markHeldLeasesReleasingForForcedExit: Execution['markHeldLeasesReleasingForForcedExit'] = (exit) =>
  execution().markHeldLeasesReleasingForForcedExit(exit);
