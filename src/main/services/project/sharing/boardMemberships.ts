/**
 * Changes a single membership. Each request names the version and the invitation that the window has seen, so that only
 * one of two simultaneous changes succeeds. Leaving a board is verified by reading the membership before and after it.
 */
import { createHash } from 'node:crypto';
import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import type {
  BoardAccessRevokeReceipt,
  BoardLeaveReceipt,
  BoardMemberRoleReceipt,
  BoardSelfLeaveSnapshot,
} from '../../../../shared/channels/boardShare.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { sha256Hex } from '../../../../shared/records/shapes.ts';
import { remoteFailure } from '../remote/remoteRows.ts';
import { boardRules as rules } from './boardShareRules.ts';
import { each, rule } from './shareRules.ts';

const { none, same, boardId, inviteId, stateVersion } = rules;
const MISSING = 'self_leave_snapshot_missing';

/**
 * Shared by the role change and the leave request. Revoking builds its own form, because there the
 * version may be null.
 */
const membership = z.object({ boardId, expectedSourceInviteId: inviteId, expectedStateVersion: stateVersion });
/**
 * The digest comes from an earlier readBoardSelfLeaveSnapshot and ties the request to every fact
 * of that snapshot, not just to its version and invitation.
 */
const leaving = membership.extend({
  expectedSnapshotDigest: rule(sha256Hex, 'board_share_self_leave_snapshot_digest_invalid'),
});
/** The server sends large numbers as text. */
const catalogVersion = z.preprocess(
  (value) => (typeof value === 'string' && /^[1-9]\d{0,8}$/.test(value) ? Number(value) : value),
  stateVersion,
);
const SNAPSHOT_INVALID = 'board_share_self_leave_snapshot_invalid';

/**
 * One call ends either an accepted membership or an unanswered invitation. A null expected version
 * means an invitation, and the receipt is then held to that choice: only a request with a version
 * may be answered with "revoked", and only one without may be answered with "invite_revoked".
 */
export async function revokeBoardAccess(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<BoardAccessRevokeReceipt> {
  const target = z.object({
    boardId,
    memberUserId: rules.anybodyBut(actor, 'board_share_user_id_invalid'),
    // An invitation has no version.
    expectedStateVersion: rules.stateVersionOrNull,
    expectedSourceInviteId: inviteId,
  });
  const asked = rules.read(target, input);
  const expected = asked.expectedStateVersion;
  const answer = await rules.call(client, 'revoke_board_access', {
    p_board_id: asked.boardId,
    p_target_user_id: asked.memberUserId,
    p_expected_state_version: expected,
    p_expected_source_invite_id: asked.expectedSourceInviteId,
  });
  const form = z.object({
    board_id: same(boardId, asked.boardId),
    member_user_id: same(rules.userId, asked.memberUserId),
  });
  // With expected version 4, a receipt may report 4 or 5, while 3 or 6 is refused. If the expected
  // version is null, no number passes, so an invitation can't be reported as a revoked membership.
  const isNext = (version: number) => expected !== null && (version === expected || version === expected + 1);
  // The status decides which version the receipt must carry. A conflict may carry any valid
  // version, because the membership may have moved on by more than one step. The "not found"
  // statuses must carry none.
  const row = rules.change(answer, {
    revoked: form.extend({ state_version: stateVersion.refine(isNext, rules.wrongReceipt) }),
    invite_revoked: form.extend({ state_version: none.refine(() => expected === null, rules.wrongReceipt) }),
    conflict: form.extend({ state_version: stateVersion }),
    ...each(['board_not_found', 'invite_not_found', 'membership_not_found'], form.extend({ state_version: none })),
  });
  const { boardId: id, memberUserId } = asked;
  return { status: row.status, boardId: id, memberUserId, stateVersion: row.state_version };
}

/**
 * The board and the member in the receipt must equal those in the request, so an answer about
 * another membership is refused instead of being passed on.
 */
export async function updateBoardMemberRole(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<BoardMemberRoleReceipt> {
  const asked = rules.read(
    membership.extend({ memberUserId: rules.anybodyBut(actor, 'board_share_user_id_invalid'), role: rules.role }),
    input,
  );
  const answer = await rules.call(client, 'update_board_member_role', {
    p_board_id: asked.boardId,
    p_target_user_id: asked.memberUserId,
    p_role: asked.role,
    p_expected_state_version: asked.expectedStateVersion,
    p_expected_source_invite_id: asked.expectedSourceInviteId,
  });
  const form = z.object({
    board_id: same(boardId, asked.boardId),
    member_user_id: same(rules.userId, asked.memberUserId),
  });
  const withRole = form.extend({ role: rules.role });
  // With expected version 4, "updated" must report 5 and "unchanged" must report 4. A conflict may
  // report any valid version, and the role and version returned to the caller are then those of
  // the receipt, not those that were asked for.
  const row = rules.change(answer, {
    updated: withRole.extend({ state_version: same(stateVersion, asked.expectedStateVersion + 1) }),
    unchanged: withRole.extend({ state_version: same(stateVersion, asked.expectedStateVersion) }),
    conflict: withRole.extend({ state_version: stateVersion }),
    ...each(['board_not_found', 'membership_not_found'], form.extend({ role: none, state_version: none })),
  });
  const { boardId: id, memberUserId } = asked;
  return { status: row.status, boardId: id, memberUserId, role: row.role, stateVersion: row.state_version };
}

/** Members find their own membership only in the list of boards that are shared with them. */
export async function readBoardSelfLeaveSnapshot(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<BoardSelfLeaveSnapshot> {
  // Only the board id is picked from the input, so the leave request can pass its larger, already
  // checked input here unchanged.
  const { boardId: id } = rules.read(z.object({ boardId }), input);
  // The call takes no board id and returns the whole list, so the wanted row has to be picked out
  // below.
  const { data, error } = await client.rpc('list_active_shared_board_catalog');
  if (error) throw remoteFailure(error);
  if (!Array.isArray(data)) throw rules.refusal('self_leave_snapshot_invalid');
  // Two rows for one board would leave it open which one is current, so this counts as an invalid
  // answer and not as a choice of the first.
  const [found, ...more] = data.filter((row) => recordOf(row).board_id === id);
  if (more.length) throw rules.refusal('self_leave_snapshot_invalid');
  // Absence has its own code because leaveBoardAccessWithDurablePostRead must tell it apart from a
  // failed read: after leaving, a missing row is a good outcome.
  if (!found) throw rules.refusal(MISSING);
  // A revoked row is accepted as well as an active one, because the read after leaving may still
  // find the membership with its new status. The member must be the account itself.
  const ownRow = z.object({
    board_id: boardId,
    owner_user_id: rules.userId,
    member_user_id: same(rules.userId, actor),
    source_invite_id: inviteId,
    state_version: catalogVersion,
    status: rule(z.enum(['active', 'revoked']), SNAPSHOT_INVALID),
    access_origin: rule(z.literal('board'), SNAPSHOT_INVALID),
  });
  const row = rules.read(ownRow, found);
  // An owner doesn't hold a membership in their own board, so such a row can't describe something
  // to leave.
  if (row.owner_user_id === actor) throw rules.refusal('self_leave_snapshot_invalid');
  return snapshotOf({
    boardId: row.board_id,
    ownerUserId: row.owner_user_id,
    memberUserId: row.member_user_id,
    status: row.status,
    sourceInviteId: row.source_invite_id,
    stateVersion: row.state_version,
    accessOrigin: row.access_origin,
  });
}

/**
 * The steps must stay in this order: read the membership, compare it with what the user saw, send
 * the request, then read again. The receipt alone is not enough for success; the second read must
 * agree with it.
 */
export async function leaveBoardAccessWithDurablePostRead(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<BoardLeaveReceipt> {
  const asked = rules.read(leaving, input);
  const before = await readBoardSelfLeaveSnapshot(client, actor, asked);
  // This is the state that must exist afterwards. It is predicted from the current row by changing
  // nothing but status and version: with expected version 4, it is revoked at version 5.
  const left = snapshotOf({ ...before, status: 'revoked', stateVersion: asked.expectedStateVersion + 1 });
  // The snapshot that the user saw is rebuilt from the current row, here active at version 4. If
  // the owner or the invitation has changed since, its digest differs from the expected one, even
  // when the row is already revoked.
  const seen = snapshotOf({ ...before, status: 'active', stateVersion: asked.expectedStateVersion });
  // Accept exactly the state that the user has seen, or the state after their first request.
  const isAsSeen =
    seen.snapshotDigest === asked.expectedSnapshotDigest &&
    before.sourceInviteId === asked.expectedSourceInviteId &&
    [seen.snapshotDigest, left.snapshotDigest].includes(before.snapshotDigest);
  // With expected version 4, a row that is active at 4 or revoked at 5 goes on. A row that is
  // active at 5 is refused here, before anything is sent.
  if (!isAsSeen) throw rules.refusal('self_leave_snapshot_stale');

  // The request is also sent when the row is already revoked. A repeated attempt thus gets
  // "already_left" and passes through the same confirmation as the first.
  const receipt = await leaveBoardAccess(client, actor, asked);
  if (receipt.status !== 'left' && receipt.status !== 'already_left') {
    throw rules.refusal(`self_leave_${receipt.status}`);
  }
  // Only the code for a missing row becomes null. Any other error is thrown again, because a read
  // that failed proves nothing about the membership.
  const after = await readBoardSelfLeaveSnapshot(client, actor, asked).catch((error) => {
    if (codeOf(error) === `board_share_${MISSING}`) return null; // as it should be
    throw error;
  });
  // If a row is still listed, its whole digest must match the predicted state, so a row that is
  // still active fails. If the row is gone, the receipt's owner is compared instead;
  // leaveBoardAccess has already checked the receipt's board, member and version.
  const isConfirmed = after ? after.snapshotDigest === left.snapshotDigest : receipt.ownerUserId === left.ownerUserId;
  if (!isConfirmed) throw rules.refusal('self_leave_postcondition_unconfirmed');
  // The facts come from the predicted state because the second read may have found no row.
  const { boardId: id, ownerUserId, memberUserId, stateVersion: version, snapshotDigest } = left;
  const facts = { boardId: id, ownerUserId, memberUserId, stateVersion: version, snapshotDigest };
  return Object.freeze({ status: receipt.status, ...facts, durablePostRead: true });
}

/**
 * The type of the request leaves out the digest: it is compared on this side only and isn't sent
 * to the server.
 */
async function leaveBoardAccess(client: SupabaseClient, actor: string, asked: z.output<typeof membership>) {
  const answer = await rules.call(client, 'leave_board_access', {
    p_board_id: asked.boardId,
    p_expected_source_invite_id: asked.expectedSourceInviteId,
    p_expected_state_version: asked.expectedStateVersion,
  });
  const form = z.object({ board_id: same(boardId, asked.boardId), member_user_id: same(rules.userId, actor) });
  const owned = form.extend({ owner_user_id: rules.anybodyBut(actor) });
  // "left" and "already_left" must both report the expected version plus one, so repeating a
  // request with version 4 still yields 5. The owner must be somebody else in each status that
  // names one, except in "owner_cannot_leave", where it must be the account itself.
  const row = rules.change(answer, {
    ...each(
      ['left', 'already_left'],
      owned.extend({ state_version: same(stateVersion, asked.expectedStateVersion + 1) }),
    ),
    conflict: owned.extend({ state_version: stateVersion }),
    ...each(['board_not_found', 'membership_not_found'], form.extend({ owner_user_id: none, state_version: none })),
    owner_cannot_leave: form.extend({ owner_user_id: same(rules.userId, actor), state_version: none }),
  });
  return { status: row.status, ownerUserId: row.owner_user_id };
}

function snapshotOf(facts: Omit<BoardSelfLeaveSnapshot, 'snapshotDigest'>): BoardSelfLeaveSnapshot {
  const { boardId: id, ownerUserId, memberUserId, status, sourceInviteId, stateVersion: version, accessOrigin } = facts;
  // The digest depends on the order and the type of these values: 5 and "5" give different
  // digests, which is why the catalog's version is turned into a number first. Changing this list
  // makes every digest that a window still holds count as stale.
  const inOrder = [id, ownerUserId, memberUserId, status, sourceInviteId, version, accessOrigin];
  const snapshotDigest = createHash('sha256').update(JSON.stringify(inOrder)).digest('hex');
  // The digest must come last. Callers spread an existing snapshot into the facts, so an old
  // digest may be among them and has to be overwritten.
  return Object.freeze({ ...facts, snapshotDigest });
}
