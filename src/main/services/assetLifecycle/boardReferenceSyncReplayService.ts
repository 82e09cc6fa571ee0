/**
 * Sends reference markers that a quit, a crash or an outage left over, in the background. Each request is identical to
 * the original one, so the server accepts it, recognizes it as repeated, or refuses it.
 */

import {
  CONFIRMED_STATUS,
  NOT_FOUND_STATUS,
  readOwnedBoardShareMetadata,
} from '../../../shared/board/access/boardShareMetadata.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { sendToMainWindow } from '../../supabase/auth/authPlatform.ts';
import { type AuthSessionProvider, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { projectLocalCacheRepository } from '../project/local/projectLocalCacheRepository.ts';
import { type ProjectUserWriteContext, projectAccount } from '../project/projectAccount.ts';
import { type RunRemoteProjectWrite, runRemoteProjectWrite } from '../project/projectWriteLeaseConnector.ts';
import { reportBoardReferenceSyncFailure } from './boardReferenceSyncFailureLog.ts';
import {
  type BoardReferenceSyncMarkerResult,
  boardReferenceSyncMarkerServerClient,
} from './boardReferenceSyncMarkerServerClient.ts';
import {
  type BoardReferenceSyncPendingRecord,
  boardReferenceSyncPendingStore,
} from './boardReferenceSyncPendingStore.ts';
import {
  BOARD_REFERENCE_SYNC_REPLAY,
  type BoardReferenceSyncFailure,
  classifyBoardReferenceSyncFailure,
  type ReplayPolicy,
  replayBackoffMs,
  shouldDropPendingRecord,
} from './boardReferenceSyncRetryPolicy.ts';

export const START_DELAY_MS = 5_000;
export const MIN_RESCHEDULE_MS = 15_000;
export const MAX_RESCHEDULE_MS = 10 * 60_000;

type Skip = 'board-absent' | 'collaboration-authority' | 'authority-unconfirmed';

export type ReplayedRecord = { boardId: ProjectId } & (
  | { status: 'synced'; replayed: boolean }
  | { status: 'failed'; failureClass: BoardReferenceSyncFailure }
  | { status: Skip | 'gave-up' | 'account-changed' }
);

export type ReplayPass =
  | { ok: false; reason: 'already-running' | 'no-usable-account' }
  | { ok: true; reason: string; due: number; results: ReplayedRecord[] };

export interface BoardReferenceSyncReplayOptions {
  sessions?: Pick<AuthSessionProvider, 'isCurrentSessionUsable' | 'isAccountScopeCurrent' | 'subscribeSessionChanges'>;
  pendingStore?: Omit<typeof boardReferenceSyncPendingStore, 'recordPendingBoardReferenceSync' | 'inspect'>;
  markerClient?: Pick<typeof boardReferenceSyncMarkerServerClient, 'markBoardReferencesSynced'>;
  getUserWriteContext?: () => ProjectUserWriteContext | null;
  runWrite?: RunRemoteProjectWrite;
  readShareMetadata?: typeof readOwnedBoardShareMetadata;
  localCache?: Pick<typeof projectLocalCacheRepository, 'markBoardReferencesSyncedInSqlite'>;
  sendToMainWindow?: (receipt: { boardId: ProjectId; revision: number; accountUserId: string }) => void;
  timers?: { setTimeout(work: () => void, ms: number): NodeJS.Timeout; clearTimeout(timer: NodeJS.Timeout): void };
  nowMs?: () => number;
  policy?: ReplayPolicy;
}

export function createBoardReferenceSyncReplayService({
  sessions = authSessionProvider,
  pendingStore = boardReferenceSyncPendingStore,
  markerClient = boardReferenceSyncMarkerServerClient,
  getUserWriteContext = projectAccount.getUserWriteContext,
  runWrite = runRemoteProjectWrite,
  readShareMetadata = readOwnedBoardShareMetadata,
  localCache = projectLocalCacheRepository,
  sendToMainWindow = notifyMainWindow,
  timers = globalThis,
  nowMs = Date.now,
  policy = BOARD_REFERENCE_SYNC_REPLAY,
}: BoardReferenceSyncReplayOptions = {}) {
  let timer: NodeJS.Timeout | null = null;
  let isRunning = false;
  let unsubscribe: (() => void) | null = null;

  function start() {
    if (unsubscribe) return { started: false, reason: 'already-started' } as const;
    unsubscribe = sessions.subscribeSessionChanges(({ usable, userId }) => {
      disarm();
      if (usable && userId) schedule({ delayMs: START_DELAY_MS, reason: 'account-ready' });
    });
    if (sessions.isCurrentSessionUsable()) schedule({ delayMs: START_DELAY_MS, reason: 'startup' });
    return { started: true, startDelayMs: START_DELAY_MS } as const;
  }

  function schedule({ delayMs = START_DELAY_MS, reason = 'unspecified' }: { delayMs?: number; reason?: string } = {}) {
    if (timer || isRunning) return { scheduled: false, reason: 'already-scheduled' } as const;
    const clamped = Math.min(Math.max(delayMs, 0), MAX_RESCHEDULE_MS);
    timer = timers.setTimeout(() => {
      timer = null;
      replay({ reason }).catch((error: unknown) => {
        console.warn('[project:asset-references] replay pass failed:', messageOf(error));
      });
    }, clamped);
    timer.unref?.();
    return { scheduled: true, delayMs: clamped, reason } as const;
  }

  function disarm(): void {
    if (timer) timers.clearTimeout(timer);
    timer = null;
  }

  async function replay({ reason = 'unspecified' }: { reason?: string } = {}): Promise<ReplayPass> {
    if (isRunning) return { ok: false, reason: 'already-running' };
    isRunning = true;
    try {
      const context = getUserWriteContext();
      return context ? await replayDue(context, reason) : { ok: false, reason: 'no-usable-account' };
    } finally {
      isRunning = false;
      await rearm();
    }
  }

  async function replayDue(context: ProjectUserWriteContext, reason: string): Promise<ReplayPass> {
    const records = await pendingStore.listPendingBoardReferenceSyncs({ accountUserId: context.userId });
    if (records.length === 0) return { ok: true, reason: 'nothing-pending', due: 0, results: [] };
    const results: ReplayedRecord[] = [];
    let due = 0;
    for (const record of records) {
      if (results.length === policy.batchSize) break;
      if (timeOf(record.nextAttemptAt) > nowMs()) continue;
      due += 1;
      const { boardId } = record;
      if (!sessions.isAccountScopeCurrent(context.expectedAccountScope)) {
        results.push({ boardId, status: 'account-changed' });
        break;
      }
      const result = await replayRecord(record, context);
      results.push(result);
      // The requests are valid, but this computer can't send any of them now.
      if (result.status === 'failed' && result.failureClass === 'blocked') break;
    }
    return { ok: true, reason, due, results };
  }

  /** Schedules a pass for the current user, because a sign-in during the running pass could not start the timer. */
  async function rearm(): Promise<void> {
    const account = getUserWriteContext();
    const left = account ? await pendingStore.listPendingBoardReferenceSyncs({ accountUserId: account.userId }) : [];
    if (left.length === 0) return;
    const soonest = Math.min(...left.map(({ nextAttemptAt }) => timeOf(nextAttemptAt)));
    schedule({ delayMs: Math.max(MIN_RESCHEDULE_MS, soonest - nowMs()), reason: 'pending-remaining' });
  }

  /**
   * Counts the attempts, too: a record that is old because the computer was asleep has hardly been tried, and its images
   * may still be uploading.
   */
  function shouldGiveUp({ createdAt, attempts }: BoardReferenceSyncPendingRecord): boolean {
    const isRecent = nowMs() - Date.parse(createdAt) < policy.giveUpAfterMs;
    return !isRecent && attempts + 1 >= policy.backoffMs.length;
  }

  async function giveUp(record: BoardReferenceSyncPendingRecord): Promise<ReplayedRecord> {
    const ageMs = nowMs() - Date.parse(record.createdAt);
    await drop(record, 'pending_record_gave_up', `age_ms:${Number.isNaN(ageMs) ? 'unknown' : ageMs}`);
    return { boardId: record.boardId, status: 'gave-up' };
  }

  async function replayRecord(
    record: BoardReferenceSyncPendingRecord,
    { userId, client, expectedAccountScope }: ProjectUserWriteContext,
  ): Promise<ReplayedRecord> {
    const { boardId, accountUserId, revision, updatedAt, referenceClaims } = record;
    let isWriterReached = false;
    let outcome: BoardReferenceSyncMarkerResult | Skip;
    try {
      outcome = await runWrite({
        userId,
        expectedAccountScope,
        write: async () => {
          const skip = skipFor((await readShareMetadata(client, [{ id: boardId }])).get(boardId));
          if (skip) return skip;
          isWriterReached = true;
          return markerClient.markBoardReferencesSynced({
            userId: accountUserId,
            boardId,
            revision,
            expectedUpdatedAt: updatedAt,
            referenceClaims,
            timeoutMs: policy.requestTimeoutMs,
          });
        },
      });
    } catch (error) {
      const failureClass = classifyBoardReferenceSyncFailure(error);
      const countAttempt = isWriterReached && failureClass !== 'blocked';
      if (countAttempt && shouldDropPendingRecord(failureClass)) {
        const reason = codeOf(error) ?? (messageOf(error) || 'unknown');
        await drop(record, 'pending_record_dropped', `${failureClass}:${reason}`);
      } else if (countAttempt && shouldGiveUp(record)) {
        return giveUp(record);
      } else {
        await keep(record, { countAttempt });
      }
      return { boardId, status: 'failed', failureClass };
    }
    if (outcome === 'authority-unconfirmed') {
      await keep(record, { countAttempt: false });
      return { boardId, status: outcome };
    }
    if (typeof outcome === 'string') {
      await drop(record, 'pending_record_dropped', `replay_skipped:${outcome}`);
      return { boardId, status: outcome };
    }
    await clear(record);
    await publish(record);
    return { boardId, status: 'synced', replayed: outcome.replayed };
  }

  /**
   * Keeps the record for a later attempt. If the request did not reach the server's writer, the retry delay does not
   * grow.
   */
  async function keep(
    { boardId, revision, attempts }: BoardReferenceSyncPendingRecord,
    { countAttempt }: { countAttempt: boolean },
  ): Promise<void> {
    const delay = countAttempt ? replayBackoffMs(attempts + 1, policy) : policy.unsentRetryMs;
    const nextAttemptAt = new Date(nowMs() + delay).toISOString();
    await pendingStore
      .recordPendingBoardReferenceSyncAttempt({ boardId, revision, nextAttemptAt, countAttempt })
      .catch(warn('pending record update failed'));
  }

  async function drop(record: BoardReferenceSyncPendingRecord, code: string, reason: string): Promise<void> {
    await clear(record);
    reportBoardReferenceSyncFailure({ boardId: record.boardId, revision: record.revision, code, reason });
  }

  async function clear({ boardId, revision }: BoardReferenceSyncPendingRecord): Promise<void> {
    await pendingStore
      .clearPendingBoardReferenceSync({ boardId, revision })
      .catch(warn('pending record removal failed'));
  }

  /** Reports the recorded marker to the open board and the local database. The content of the board does not change. */
  async function publish({ boardId, revision, accountUserId }: BoardReferenceSyncPendingRecord): Promise<void> {
    await localCache
      .markBoardReferencesSyncedInSqlite({ boardId, userId: accountUserId, revision })
      .catch(warn('local mirror marker update failed'));
    try {
      sendToMainWindow({ boardId, revision, accountUserId });
    } catch (error) {
      warn('replayed marker receipt not delivered')(error);
    }
  }

  return Object.freeze({
    startBoardReferenceSyncReplay: start,
    /** Does nothing if an earlier pass is already scheduled. */
    scheduleBoardReferenceSyncReplay: schedule,
    /** Runs one pass immediately and resolves when it ends. */
    replayPendingBoardReferenceSyncs: replay,
    stopBoardReferenceSyncReplay() {
      disarm();
      unsubscribe?.();
      unsubscribe = null;
      return { stopped: true } as const;
    },
  });
}

export const boardReferenceSyncReplayService = createBoardReferenceSyncReplayService();

/** Shared boards store their content elsewhere, and saving them sends their references. */
function skipFor(state: { status: string; sharingMode: string | null } | undefined): Skip | null {
  if (state?.status === NOT_FOUND_STATUS) return 'board-absent';
  if (state?.status !== CONFIRMED_STATUS) return 'authority-unconfirmed';
  return state.sharingMode === 'private' ? null : 'collaboration-authority';
}

/** A record without a valid time is due immediately. */
function timeOf(nextAttemptAt: string | null): number {
  return Date.parse(nextAttemptAt ?? '') || 0;
}

function warn(what: string): (error: unknown) => void {
  return (error) => console.warn(`[project:asset-references] ${what}:`, messageOf(error));
}

function notifyMainWindow(receipt: { boardId: ProjectId; revision: number; accountUserId: string }): void {
  sendToMainWindow(IPC_CHANNELS.PROJECT.BOARD_REFERENCE_SYNC_REPLAYED, receipt);
}
