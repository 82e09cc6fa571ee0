/**
 * Sends the asset references of a revision that was just saved. Failed requests are persisted and repeated later, so
 * that neither a quit nor an outage loses them.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type AuthSessionProvider, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { reportBoardReferenceSyncFailure } from './boardReferenceSyncFailureLog.ts';
import {
  type BoardReferenceSyncMarkerResult,
  boardReferenceSyncMarkerServerClient,
} from './boardReferenceSyncMarkerServerClient.ts';
import { boardReferenceSyncPendingStore } from './boardReferenceSyncPendingStore.ts';
import { boardReferenceSyncReplayService } from './boardReferenceSyncReplayService.ts';
import {
  BOARD_REFERENCE_SYNC_INLINE_RETRY,
  type BoardReferenceSyncFailure,
  classifyBoardReferenceSyncFailure,
  type InlineRetryPolicy,
  isInlineRetryableBoardReferenceSyncFailure,
  nextInlineRetryDelayMs,
  replayBackoffMs,
  shouldDropPendingRecord,
} from './boardReferenceSyncRetryPolicy.ts';

export interface BoardReferenceSync {
  userId: string;
  boardId: ProjectId;
  revision: number;
  expectedUpdatedAt: string;
  referenceClaims?: readonly object[];
}

export interface BoardReferenceSyncOptions {
  markerClient?: Pick<typeof boardReferenceSyncMarkerServerClient, 'markBoardReferencesSynced'>;
  pendingStore?: Pick<
    typeof boardReferenceSyncPendingStore,
    'recordPendingBoardReferenceSync' | 'clearPendingBoardReferenceSync' | 'recordPendingBoardReferenceSyncAttempt'
  >;
  accountScopeProvider?: Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
  scheduleReplay?: (replay: { delayMs: number; reason: string }) => unknown;
  sleep?: (ms: number) => Promise<unknown>;
  nowMs?: () => number;
  policy?: InlineRetryPolicy;
  /** Can only lower the value of the policy. */
  maxAttempts?: number;
  timeoutMs?: number;
}

/** Returns the result of the marker request, or throws its last error unchanged. */
export async function syncBoardReferencesWithRetry(
  sync: BoardReferenceSync,
  options: BoardReferenceSyncOptions = {},
): Promise<BoardReferenceSyncMarkerResult> {
  const {
    markerClient = boardReferenceSyncMarkerServerClient,
    accountScopeProvider: accounts = authSessionProvider,
    sleep = wait,
    nowMs = Date.now,
    policy: givenPolicy = BOARD_REFERENCE_SYNC_INLINE_RETRY,
    maxAttempts = givenPolicy.maxAttempts,
    timeoutMs,
  } = options;
  const policy = { ...givenPolicy, maxAttempts: Math.min(maxAttempts, givenPolicy.maxAttempts) };
  const { userId, boardId, revision, expectedUpdatedAt, referenceClaims = [] } = sync;
  const pending = await writePendingRecord(sync, policy, options);

  const startedAt = nowMs();
  const scope = accounts.captureAccountScope();
  for (let attempt = 1; ; attempt += 1) {
    const attemptStartedAt = nowMs();
    try {
      const marker = { userId, boardId, revision, expectedUpdatedAt, referenceClaims };
      const result = await markerClient.markBoardReferencesSynced({ ...marker, ...(timeoutMs && { timeoutMs }) });
      await pending.settle();
      return result;
    } catch (error) {
      const failureClass = classifyBoardReferenceSyncFailure(error);
      const isSameAccount = scope.userId === userId && accounts.isAccountScopeCurrent(scope);
      const mayRetry = isSameAccount && isInlineRetryableBoardReferenceSyncFailure(failureClass, error);
      const times = { attempt, elapsedMs: nowMs() - startedAt, lastAttemptMs: nowMs() - attemptStartedAt };
      const delay = mayRetry ? nextInlineRetryDelayMs(times, policy) : null;
      if (delay === null) {
        await pending.leave(failureClass, error);
        throw error;
      }
      await sleep(delay);
    }
  }
}

/** If writing the record fails, the requests are sent anyway; only the retry after a restart is lost. */
async function writePendingRecord(
  { userId, boardId, revision, expectedUpdatedAt, referenceClaims = [] }: BoardReferenceSync,
  { windowMs }: InlineRetryPolicy,
  options: BoardReferenceSyncOptions,
) {
  const { pendingStore = boardReferenceSyncPendingStore, nowMs = Date.now } = options;
  const { scheduleReplay = boardReferenceSyncReplayService.scheduleBoardReferenceSyncReplay } = options;
  const isoIn = (ms: number) => new Date(nowMs() + ms).toISOString();
  const reportStoreFailure = (error: unknown) =>
    reportBoardReferenceSyncFailure({
      boardId,
      revision,
      code: 'pending_record_write_failed',
      reason: messageOf(error),
    });

  const isWritten = await pendingStore
    .recordPendingBoardReferenceSync({
      accountUserId: userId,
      boardId,
      revision,
      updatedAt: expectedUpdatedAt,
      referenceClaims,
      // The background replay must not send this record while the requests here may still run.
      nextAttemptAt: isoIn(windowMs),
    })
    .then(({ ok }) => ok, reportStoreFailure);

  async function drop(failureClass: BoardReferenceSyncFailure, error: unknown): Promise<void> {
    await pendingStore.clearPendingBoardReferenceSync({ boardId, revision });
    const reason = `${failureClass}:${shortFormOf(error)}`;
    reportBoardReferenceSyncFailure({ boardId, revision, code: 'pending_record_dropped', reason });
  }

  async function keep(): Promise<void> {
    const delayMs = replayBackoffMs(1);
    await pendingStore.recordPendingBoardReferenceSyncAttempt({ boardId, revision, nextAttemptAt: isoIn(delayMs) });
    try {
      scheduleReplay({ delayMs, reason: 'sync-failed' });
    } catch (error) {
      console.warn('[project:asset-references] replay could not be scheduled:', messageOf(error));
    }
  }

  return {
    async settle(): Promise<void> {
      if (!isWritten) return;
      await pendingStore.clearPendingBoardReferenceSync({ boardId, revision }).catch((error: unknown) => {
        // The server already has the marker. The leftover record causes only one unnecessary request.
        console.warn('[project:asset-references] pending record could not be cleared:', messageOf(error));
      });
    },
    async leave(failureClass: BoardReferenceSyncFailure, error: unknown): Promise<void> {
      if (!isWritten) return;
      await (shouldDropPendingRecord(failureClass) ? drop(failureClass, error) : keep()).catch(reportStoreFailure);
    },
  };
}

function shortFormOf(error: unknown): string {
  const { status } = (error ?? {}) as { status?: unknown };
  const code = codeOf(error);
  if (code === null) return messageOf(error);
  return status === undefined || status === null ? code : `${code}:${status}`;
}
