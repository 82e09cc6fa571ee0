/**
 * Validated calls for sharing a board: requests are checked before they are sent, and an answer is accepted only if it
 * belongs to the request. Tests can replace the client.
 */

import { z } from 'zod';
import { isBoundedId } from '../../../shared/board/content/recordRules.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import { isCanvasIdOfBoard } from '../../../shared/board/rows/boardCanvasIds.ts';
import type { Calls } from '../../../shared/channels/index.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { readExact } from '../../../shared/records/exactRecord.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { readableTime, sha256Hex, uuid, wholeNumber } from '../../../shared/records/shapes.ts';
import { invokeMain } from '../../bridge/index.ts';

interface ShareRequests {
  startBoardSharePreparation: Calls['board-share:start-preparation']['argument'];
  revokeBoardShareAccess: Calls['board-share:revoke-access']['argument'];
  readBoardSelfLeaveSnapshot: Calls['board-share:read-self-leave-snapshot']['argument'];
}
/**
 * Each method is optional, so a replacement can supply just the ones it needs. `call` throws if
 * the one it wants is absent.
 */
export type BoardShareClient = {
  [Method in keyof ShareRequests]?: (request: ShareRequests[Method]) => Promise<unknown>;
};

export const boardShareClient: BoardShareClient = {
  startBoardSharePreparation: (request) => invokeMain('board-share:start-preparation', request),
  revokeBoardShareAccess: (request) => invokeMain('board-share:revoke-access', request),
  readBoardSelfLeaveSnapshot: (request) => invokeMain('board-share:read-self-leave-snapshot', request),
};

/**
 * The largest signed 32-bit integer. It limits the revision in a request, while the revisions in a
 * receipt are not held to it.
 */
const MAX_REVISION = 2_147_483_647;
const id = z.string().refine(isBoundedId);
const stateVersion = wholeNumber(1);
/**
 * Stays a string, because a number would lose digits above 2^53. An empty string, a sign or a
 * decimal point is refused.
 */
const decimalDigits = z.string().regex(/^\d+$/);

/**
 * The snapshot is only checked to be a non-null object; its fields are not looked at here.
 */
const preparationRequest = z.object({
  accountUserId: id,
  operationId: uuid,
  boardId: id,
  projectId: id,
  boardRevision: wholeNumber(0, MAX_REVISION),
  expectedSharingStateVersion: wholeNumber(),
  canvasId: z.string().nullish(),
  snapshot: z.custom<Partial<BoardRecord>>((value) => typeof value === 'object' && value !== null),
});
export type SharePreparation = z.input<typeof preparationRequest>;

/**
 * An answer must satisfy the common fields and those of its phase. A `complete` receipt therefore
 * can't arrive without a document id or with `documentReady` false, and a `failed` one names its
 * stage and code. The loose objects keep fields that aren't listed.
 */
const preparationReceipt = z
  .looseObject({
    success: z.literal(true),
    boardId: id,
    projectId: id,
    operationId: uuid,
    expectedBoardRevision: wholeNumber(),
    boardRevision: wholeNumber(),
    documentReady: z.boolean(),
    resumable: z.boolean(),
  })
  .and(
    z.discriminatedUnion('phase', [
      z.looseObject({ phase: z.enum(['requested', 'document_bootstrap', 'unavailable']) }),
      z.looseObject({ phase: z.literal('failed'), errorStage: z.string(), errorCode: z.string() }),
      z.looseObject({
        phase: z.literal('complete'),
        documentReady: z.literal(true),
        sharingMode: z.literal('shared'),
        documentId: z.string().min(1),
        sharingStateVersion: wholeNumber(),
        serverStateRevision: decimalDigits,
        boardUpdatedAt: readableTime,
        serverUpdatedAt: readableTime,
      }),
    ]),
  );
export type SharePreparationReceipt = z.output<typeof preparationReceipt>;

export async function sendBoardSharePreparation(
  input: SharePreparation,
  client: BoardShareClient = boardShareClient,
): Promise<SharePreparationReceipt> {
  const request = readExact(preparationRequest, input, () => codedError('board_share_preparation_input_invalid'));
  // `canvasId` is taken out of the scope so that a null or empty one is left out of the request
  // instead of being sent.
  const { accountUserId, canvasId, ...scope } = request;
  if (canvasId && !isCanvasIdOfBoard(scope.boardId, canvasId)) throw codedError('board_share_canvas_id_invalid');
  const answer = await call(client, 'startBoardSharePreparation', {
    expectedUserId: accountUserId,
    ...scope,
    ...(canvasId && { canvasId }),
  });
  const receipt = checked(preparationReceipt, answer, 'board_share_preparation_receipt_invalid');
  const { boardId, projectId, operationId, boardRevision } = scope;
  // The server may have saved the board since, so its revision can be higher. For a request with
  // revision 7, the receipt must repeat 7 as the expected revision, and may report 7 or 9 as the
  // current one, but not 6.
  const isOfRequest =
    isEcho(receipt, { boardId, projectId, operationId, expectedBoardRevision: boardRevision }) &&
    receipt.boardRevision >= boardRevision;
  if (!isOfRequest) throw codedError('board_share_preparation_receipt_invalid');
  return receipt;
}

/**
 * `expectedStateVersion` matters only for a membership and is ignored for an invitation.
 * `expectedSourceInviteId` is checked as a uuid for both kinds.
 */
export interface ShareRevocation {
  accountUserId: string;
  boardId: ProjectId;
  memberUserId: string;
  memberKind: 'invite' | 'membership';
  expectedStateVersion?: number | null;
  expectedSourceInviteId?: string | null;
}

/**
 * Conflicts and missing records also count as valid answers. A resolved call therefore doesn't
 * mean that access was revoked: the caller has to look at `status`.
 */
const revocationAnswer = z.looseObject({
  success: z.literal(true),
  status: z.enum([
    'revoked',
    'invite_revoked',
    'conflict',
    'board_not_found',
    'invite_not_found',
    'membership_not_found',
  ]),
  boardId: id,
  memberUserId: id,
});

export async function sendBoardShareRevoke(input: ShareRevocation, client: BoardShareClient = boardShareClient) {
  const { accountUserId, memberKind } = input;
  const boardId = checked(id, input.boardId, 'board_share_board_id_invalid');
  const memberUserId = checked(id, input.memberUserId, 'board_share_user_id_invalid');
  // The type already excludes other kinds, but without this check an unknown one at run time would
  // be treated as a membership below.
  if (memberKind !== 'invite' && memberKind !== 'membership') throw codedError('board_share_member_kind_invalid');
  const answer = await call(client, 'revokeBoardShareAccess', {
    expectedUserId: accountUserId,
    boardId,
    memberUserId,
    // Invitations have no state version.
    expectedStateVersion:
      memberKind === 'invite'
        ? null
        : checked(stateVersion, input.expectedStateVersion, 'board_share_state_version_invalid'),
    expectedSourceInviteId: checked(uuid, input.expectedSourceInviteId, 'board_share_invite_id_invalid'),
  });
  const revoked = checked(revocationAnswer, answer, 'board_share_revoke_unconfirmed');
  // A well-formed answer about another board or member confirms nothing about this request, so it
  // gets the same code as a malformed one.
  if (!isEcho(revoked, { boardId, memberUserId })) throw codedError('board_share_revoke_unconfirmed');
  return revoked;
}

/**
 * A revoked membership passes too, so the caller must check `status` before it asks to leave.
 * Access with an origin other than the board itself is refused as an invalid snapshot.
 */
const leaveSnapshot = z.looseObject({
  success: z.literal(true),
  boardId: id,
  ownerUserId: id,
  memberUserId: id,
  status: z.enum(['active', 'revoked']),
  accessOrigin: z.literal('board'),
  snapshotDigest: sha256Hex,
  stateVersion,
  sourceInviteId: uuid,
});

/** Returns the membership that the account is about to leave. The request to leave must repeat its values. */
export async function fetchBoardSelfLeaveSnapshot(
  input: { accountUserId: string; boardId: ProjectId; sessionIncarnation: number },
  client: BoardShareClient = boardShareClient,
) {
  // The id and the session number are both checked before anything is sent, so a bad value fails
  // with its own code and costs no request.
  const boardId = checked(id, input.boardId, 'board_share_board_id_invalid');
  const answer = await call(client, 'readBoardSelfLeaveSnapshot', {
    expectedUserId: input.accountUserId,
    expectedSessionIncarnation: checked(wholeNumber(1), input.sessionIncarnation, 'board_share_session_fence_required'),
    boardId,
  });
  const snapshot = checked(leaveSnapshot, answer, 'board_share_self_leave_snapshot_invalid');
  if (!isEcho(snapshot, { boardId })) throw codedError('board_share_self_leave_snapshot_invalid');
  return snapshot;
}

/**
 * The method name determines the request type, so a request can't be paired with the wrong method.
 * The answer stays `unknown` until the caller has checked it against a schema.
 */
async function call<Method extends keyof ShareRequests>(
  client: BoardShareClient,
  method: Method,
  request: ShareRequests[Method],
): Promise<unknown> {
  const send = client[method];
  if (typeof send !== 'function') throw codedError('board_share_client_unavailable');
  const answer = await send(request);
  // A null answer is read as an empty object here, so that it doesn't throw a `TypeError`. It is
  // then returned as it came and fails the caller's schema.
  const { success, error } = (answer ?? {}) as { success?: unknown; error?: unknown };
  // The server's own code must surface before the schema check replaces it with a general one.
  // Leaving a board relies on this to recognize `board_share_self_leave_snapshot_missing`. A
  // failure without an error text falls through and is refused by the schema, which requires
  // `success: true`.
  if (success !== true && typeof error === 'string' && error) throw codedError(error);
  return answer;
}

function checked<Schema extends z.ZodType>(schema: Schema, value: unknown, code: string): z.output<Schema> {
  return readExact(schema, value, () => codedError(code));
}

/**
 * Compares only the keys that were asked, with strict equality, so further fields in the answer
 * don't matter. The values must be strings or numbers, since two equal objects would count as
 * different.
 */
function isEcho(answer: LooseRecord, asked: LooseRecord): boolean {
  return Object.entries(asked).every(([key, value]) => answer[key] === value);
}
