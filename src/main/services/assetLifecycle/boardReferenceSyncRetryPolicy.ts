/**
 * Decides whether a failed reference marker is sent again. Repeating a request is always safe: the server recognizes
 * its idempotency key and accepts it only for the exact revision.
 */
import { codeOf } from '../../../shared/errors/codedError.ts';

/**
 * "transient" errors are retried. "superseded" and "rejected" requests can never succeed. "blocked" means that the
 * request is valid, but this computer can't send it now.
 */
export type BoardReferenceSyncFailure = 'transient' | 'superseded' | 'rejected' | 'blocked';

/**
 * Checked before the status: a request that an account change aborted also has status 409, which would look like a
 * conflict.
 */
const CODE_CLASSES: Readonly<Record<string, BoardReferenceSyncFailure>> = {
  auth_account_changed: 'blocked',
  missing_auth_account_scope: 'blocked',
  auth_session_expired: 'blocked',
  auth_session_unavailable: 'blocked',
  not_authenticated: 'blocked',
  paid_ai_server_not_configured: 'blocked',
  fetch_unavailable: 'blocked',
  board_reference_sync_client_input_invalid: 'rejected',
  board_reference_sync_response_invalid: 'rejected',
  board_reference_writer_v2_payload_invalid: 'rejected',
  board_reference_writer_v2_data_rejected: 'rejected',
  board_reference_writer_v2_conflict: 'superseded',
  board_reference_writer_v2_asset_not_live: 'transient',
  paid_ai_server_timeout: 'transient',
  invalid_server_response: 'transient',
  board_reference_writer_v2_repository_failed: 'transient',
  board_reference_writer_v2_authenticator_failed: 'transient',
  board_reference_writer_v2_repository_invalid: 'transient',
};
/** Statuses that a firewall returns, or a server on which the route is not deployed yet. */
const BLOCKED_STATUSES = [401, 403, 404, 405];
const TRANSIENT_STATUSES = [408, 425, 429];
/** These errors may last too long to retry them during a save. */
const REPLAY_ONLY_CODES = ['board_reference_writer_v2_repository_failed', 'board_reference_writer_v2_asset_not_live'];

export interface InlineRetryPolicy {
  /** Including the first request. */
  maxAttempts: number;
  delaysMs: readonly number[];
  /** The time for all attempts together, because a user may be waiting for the save. */
  windowMs: number;
}

export const BOARD_REFERENCE_SYNC_INLINE_RETRY: InlineRetryPolicy = Object.freeze({
  maxAttempts: 3,
  delaysMs: Object.freeze([400, 1_200]),
  windowMs: 2_500,
});

const MINUTE_MS = 60_000;

export const BOARD_REFERENCE_SYNC_REPLAY = Object.freeze({
  backoffMs: Object.freeze([0.5, 2, 5, 15, 30, 60].map((minutes) => minutes * MINUTE_MS)),
  giveUpAfterMs: 24 * 60 * MINUTE_MS,
  /** The delay after a pass that did not reach the server's writer. */
  unsentRetryMs: 5 * MINUTE_MS,
  batchSize: 5,
  requestTimeoutMs: 4_000,
});

export type ReplayPolicy = typeof BOARD_REFERENCE_SYNC_REPLAY;

export function classifyBoardReferenceSyncFailure(error: unknown): BoardReferenceSyncFailure {
  const code = codeOf(error);
  if (code !== null && Object.hasOwn(CODE_CLASSES, code)) return CODE_CLASSES[code] ?? 'transient';
  const status = (error as { status?: unknown } | null | undefined)?.status;
  if (typeof status !== 'number' || TRANSIENT_STATUSES.includes(status)) return 'transient';
  if (status === 409) return 'superseded';
  if (BLOCKED_STATUSES.includes(status)) return 'blocked';
  return status >= 400 && status < 500 ? 'rejected' : 'transient';
}

export function isRetryableBoardReferenceSyncFailure(failureClass: BoardReferenceSyncFailure): boolean {
  return failureClass === 'transient';
}

export function isInlineRetryableBoardReferenceSyncFailure(
  failureClass: BoardReferenceSyncFailure,
  error: unknown,
): boolean {
  return isRetryableBoardReferenceSyncFailure(failureClass) && !REPLAY_ONLY_CODES.includes(codeOf(error) ?? '');
}

export function shouldDropPendingRecord(failureClass: BoardReferenceSyncFailure): boolean {
  return failureClass === 'superseded' || failureClass === 'rejected';
}

/** Returns null if no further request may start. Assumes that the next request takes as long as the last one. */
export function nextInlineRetryDelayMs(
  { attempt, elapsedMs, lastAttemptMs = 0 }: { attempt: number; elapsedMs: number; lastAttemptMs?: number },
  policy: InlineRetryPolicy = BOARD_REFERENCE_SYNC_INLINE_RETRY,
): number | null {
  const delay = attempt < policy.maxAttempts ? policy.delaysMs[attempt - 1] : undefined;
  if (delay === undefined || elapsedMs + delay + lastAttemptMs > policy.windowMs) return null;
  return delay;
}

export function replayBackoffMs(attempts: number, { backoffMs }: ReplayPolicy = BOARD_REFERENCE_SYNC_REPLAY): number {
  const position = Math.min(Math.max(attempts, 1), backoffMs.length);
  return backoffMs[position - 1] ?? 0;
}
