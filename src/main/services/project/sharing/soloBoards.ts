/**
 * Converts the account's own boards to collaboration documents that only the account uses. Windows distinguish three
 * results: done, refused and unknown. After "unknown", they must read the board's sharing state.
 */
import { z } from 'zod';
import type {
  SoloEligibilityAnswer,
  SoloFailure,
  SoloMigrationAnswer,
  SoloSettleAnswer,
} from '../../../../shared/channels/boardShare.ts';
import { isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { wholeNumber } from '../../../../shared/records/shapes.ts';
import {
  type RequestDependencies,
  requestCollaborationServer,
  requestingAccount,
  type ServerAnswer,
} from './collaborationRequests.ts';

const SOLO_ROUTE = '/api/collaboration/solo';
const ELIGIBILITY_TIMEOUT_MS = 5_000;
const CHANGE_TIMEOUT_MS = 8_000;
const SETTLE_RETRY_AFTER_MS = 1_000;
const SETTLE_RETRY_AFTER_MAX_MS = 5_000;
/**
 * Used when the server's answer is missing or must not be used because of the account. It has no
 * "answered" field, unlike the results built from a server request.
 */
const NOBODY_ELIGIBLE: SoloEligibilityAnswer = Object.freeze({ success: true, eligible: false });

const boardId = z.string().min(1);
const eligibility = z.looseObject({ success: z.literal(true), eligible: z.boolean() });
const migrated = z.looseObject({
  success: z.literal(true),
  status: z.enum(['migrated', 'already_solo']),
  boardId,
  sharingMode: z.literal('solo'),
  sharingStateVersion: wholeNumber(),
  boardRevision: wholeNumber(),
});
/**
 * A missing, negative or otherwise invalid count becomes 0, so a bad statistic does not discard
 * the whole answer.
 */
const count = wholeNumber().catch(0);
/**
 * Only success, boardId and settled can make this answer unreadable. The other fields fall back to
 * a default.
 */
const settled = z.looseObject({
  success: z.literal(true),
  boardId,
  settled: z.boolean(),
  sharingMode: z.string().nullable().catch(null),
  compacted: count,
  pending: count,
  retryAfterMs: wholeNumber().catch(SETTLE_RETRY_AFTER_MS),
});

/**
 * Every result has success true, even if the account is unavailable or the request fails. Callers
 * see from "answered" whether the server gave a usable reply.
 */
export async function getBoardSoloMigrationEligibility(
  input: LooseRecord,
  surroundings?: RequestDependencies,
): Promise<SoloEligibilityAnswer> {
  const account = requestingAccount(input.expectedUserId, surroundings);
  if (!account) return NOBODY_ELIGIBLE;
  const { accessToken } = account;
  const request = { path: `${SOLO_ROUTE}/eligibility`, accessToken, timeoutMs: ELIGIBILITY_TIMEOUT_MS };
  const answer = await requestCollaborationServer(request, surroundings);
  if (!account.isStillSignedIn()) return NOBODY_ELIGIBLE;
  // For a timeout or a status other than 200 the body is null, which fails the schema just as
  // eligible: 'yes' does. Both give answered false and eligible false.
  const { data } = eligibility.safeParse(bodyOf(answer));
  return { success: true, answered: data !== undefined, eligible: data?.eligible === true };
}

export async function requestBoardSoloMigration(
  input: LooseRecord,
  surroundings?: RequestDependencies,
): Promise<SoloMigrationAnswer> {
  const { canvasId } = input;
  const request = z.object({ boardId, boardRevision: wholeNumber() }).safeParse(input);
  // Invalid input leaves the body undefined, which change() refuses without sending. The canvas id
  // is optional and is added only as a non-empty string.
  const body = request.data && { ...request.data, ...(typeof canvasId === 'string' && canvasId && { canvasId }) };
  const answer = await change({ area: 'board_solo_migration', path: '/migrate', body, input }, surroundings);
  // Only failures have an "error" key; a successful change returns just a body.
  if ('error' in answer) return answer;
  const { data } = migrated.safeParse(answer.body);
  // An answer about another board says nothing about this one. The result is "unknown" and not
  // "refused", because the server did answer with 200.
  if (data?.boardId !== body?.boardId || !data) return unreadable('board_solo_migration');
  const { status, boardId: id, sharingMode, sharingStateVersion, boardRevision, documentSeeded } = data;
  const facts = { status, boardId: id, sharingMode, sharingStateVersion, boardRevision };
  // The schema does not check documentSeeded, so only a literal true counts; a missing value
  // becomes false.
  return { success: true, outcome: 'moved', ...facts, documentSeeded: documentSeeded === true };
}

/** Writes the newest edits of a board's document into its saved body. */
export async function requestBoardSoloSettle(
  input: LooseRecord,
  surroundings?: RequestDependencies,
): Promise<SoloSettleAnswer> {
  const { data: body } = z.object({ boardId }).safeParse(input);
  const answer = await change({ area: 'board_solo_settle', path: '/settle', body, input }, surroundings);
  if ('error' in answer) return answer;
  const { data } = settled.safeParse(answer.body);
  if (data?.boardId !== body?.boardId || !data) return unreadable('board_solo_settle');
  const { boardId: id, settled: isSettled, sharingMode, compacted, pending, retryAfterMs } = data;
  const facts = { boardId: id, settled: isSettled, sharingMode, compacted, pending };
  if (isSettled) return { success: true, outcome: 'settled', ...facts };
  // Limits how long a window waits before it asks again: 60,000 ms becomes 5,000. If the server
  // sends no usable delay, the schema has already filled in 1,000.
  const again = { retryAfterMs: Math.min(retryAfterMs, SETTLE_RETRY_AFTER_MAX_MS) };
  return { success: true, outcome: 'pending', ...facts, ...again };
}

interface SoloChange {
  area: 'board_solo_migration' | 'board_solo_settle';
  path: string;
  /** Undefined if the input is invalid. */
  body: object | undefined;
  input: LooseRecord;
}

/**
 * Shared path of both changes. It returns the raw body of a 200 answer, which the caller must
 * still validate, or a failure. "Refused" is used if nothing was sent or the server declined,
 * "unknown" if the change may have happened.
 */
async function change(
  { area, path, body, input }: SoloChange,
  surroundings?: RequestDependencies,
): Promise<SoloFailure | { body: unknown }> {
  const account = requestingAccount(input.expectedUserId, surroundings);
  if (!account) return failure('refused', `${area}_auth_unavailable`);
  // Checked after the account, so a request with both problems reports the missing sign-in.
  if (!body) return failure('refused', `${area}_request_invalid`);
  const { accessToken } = account;
  const request = { path: SOLO_ROUTE + path, accessToken, body, timeoutMs: CHANGE_TIMEOUT_MS };
  const answer = await requestCollaborationServer(request, surroundings);
  // The request may have been carried out, but the result must not be used for this account.
  if (!account.isStillSignedIn()) return failure('unknown', 'project_write_account_changed');
  // These codes are the same for both areas.
  if (answer.kind === 'unconfigured') return failure('refused', 'board_solo_migration_server_unconfigured');
  // Without an answer nobody can tell whether the server finished the change, so a timeout must
  // not be reported as a refusal.
  if (answer.kind === 'timeout') return failure('unknown', 'board_solo_migration_timeout');
  if (answer.kind === 'failed') return failure('unknown', 'board_solo_migration_transport_failed');
  // Only 200 counts as done. Another success status, such as 204, falls through and ends as
  // "unknown" with an http_204 code.
  if (answer.status === 200) return { body: answer.body };
  const { error, details } = recordOf(answer.body);
  const code = typeof error === 'string' && error ? error : `${area}_http_${answer.status}`;
  // 4xx and 503 mean that the server declined the change. Other statuses, such as 500, leave it
  // open: 409 gives "refused", 500 gives "unknown".
  const isRefusal = (answer.status >= 400 && answer.status < 500) || answer.status === 503;
  // Details are passed on only for a refused migration and only if they are a record.
  const told = isRefusal && isRecord(details) && area === 'board_solo_migration' ? { details } : {};
  return { ...failure(isRefusal ? 'refused' : 'unknown', code, answer.status), ...told };
}

function bodyOf(answer: ServerAnswer): unknown {
  return answer.kind === 'answered' && answer.status === 200 ? answer.body : null;
}

/**
 * The status is fixed at 200 because callers get here only after change() has returned the body of
 * a 200 answer.
 */
function unreadable(area: string): SoloFailure {
  return failure('unknown', `${area}_response_invalid`, 200);
}

/**
 * The status stays null when no HTTP answer was used, for example after a timeout or before
 * sending.
 */
function failure(outcome: SoloFailure['outcome'], error: string, httpStatus: number | null = null): SoloFailure {
  return { success: false, outcome, error, httpStatus };
}
