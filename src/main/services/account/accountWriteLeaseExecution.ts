/**
 * Runs the account's server writes inside a write lease: journalled before every remote step, held for a moment
 * afterwards, and handed back in the end whatever happens. With the switch off a write runs as it is.
 */
import { randomUUID as platformRandomUUID } from 'node:crypto';
import type { WriteLeaseReleaseReason } from '../../../shared/constants/writeLeases.ts';
import { type AccountScope, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../utils/appPaths.ts';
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
  preparedRecord,
} from './writeLeaseRecords.ts';
import { createWriteLeaseRecovery } from './writeLeaseRecovery.ts';
import { createWriteLeaseRemote } from './writeLeaseRemote.ts';
import { createWriteLeaseShutdown } from './writeLeaseShutdown.ts';

export { PROJECT_WRITE_LEASE_FLAG } from './writeLeaseParts.ts';

export interface LeasedWrite<Result> {
  /** Gets no argument while the leases are switched off. An answer whose `success` is false counts as a failed write. */
  write: (lease?: { readonly releaseCapability: string }) => Promise<Result> | Result;
  /** As the caller captured it before its work began. */
  expectedAccountScope: AccountScope;
}

export interface WriteLeaseExecutionOptions extends Partial<Pick<LeaseParts, 'env' | 'now' | 'logger' | 'timers'>> {
  authSessionProvider?: LeaseAuth;
  client?: Pick<AccountWriteLeaseClient, 'acquireWriteLease' | 'releaseWriteLease'>;
  journal?: AccountWriteLeaseRecoveryJournal;
  randomUUID?: () => string;
  /** Tells the leases of this run from those of earlier ones. */
  processStartedAtMs?: number;
  /** 0 hands every lease back at once. A lease that a crash strands stays open until it expires, so this is short. */
  holdIdleMs?: number;
  shutdownReleaseWaitMs?: number;
}

export type AccountWriteLeaseExecution = ReturnType<typeof createAccountWriteLeaseExecution>;

const PROCESS_STARTED_AT_MS = Date.now();
const DEFAULT_HOLD_IDLE_MS = 8_000;
const DEFAULT_SHUTDOWN_RELEASE_WAIT_MS = 1_500;

export function createAccountWriteLeaseExecution({
  env = process.env,
  authSessionProvider: auth = authSessionProvider,
  client = createAccountWriteLeaseClient(),
  journal,
  now = Date.now,
  randomUUID = platformRandomUUID,
  logger = console,
  timers = globalThis,
  processStartedAtMs = PROCESS_STARTED_AT_MS,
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
      // Made at the first lease: with the switch off there may be no folder for it yet.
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
    // Before the recovery: whatever pass reads the journal from now on knows this write.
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
      throw leaseError('account_write_lease_acquire_failed', { cause });
    }
  }

  /** The lease is held for the next write of its kind, or handed back. The write's own outcome always comes through. */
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
      warnOf(parts, operation, 'durable release remains pending', { error, fallback, writeId });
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

/** The execution that the whole process uses. */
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
