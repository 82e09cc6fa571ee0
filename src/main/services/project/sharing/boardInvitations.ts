/** Invitations to a board, from searching a user to their answer. The server decides who may invite whom. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import type {
  BoardInviteCandidate,
  BoardInviteReceipt,
  BoardInviteResponseReceipt,
  BoardShareInboxItem,
} from '../../../../shared/channels/boardShare.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import { boardRules as rules } from './boardShareRules.ts';
import type { ResolveProfileCards } from './profileCards.ts';
import { each, rejectDuplicates, rule, timeRule } from './shareRules.ts';

/**
 * Sent to the server as the limit and also applied to its answer, so a longer list is not
 * accepted.
 */
const MAX_CANDIDATES = 20;
const MAX_INBOX_ITEMS = 100;
const SEARCH_RECEIPT = 'board_member_search_receipt_invalid';

const expiry = timeRule('board_share_expiry_invalid');
const ofBoard = z.object({ boardId: rules.boardId });
const invitation = z.object({
  boardId: rules.boardId,
  // Accepts addresses in any letter case and with spaces around them.
  email: z.preprocess((value) => textOf(value).toLowerCase(), rules.email),
  role: rules.role,
  expiresAt: expiry,
  requestId: rules.requestId,
});
const response = z.object({
  accept: rule(z.boolean(), 'board_share_response_invalid'),
  inviteId: rules.inviteId,
});

/**
 * Columns about the match and the availability report the code of the search receipt, while the
 * others keep the codes of the shared rules.
 */
const candidateRow = z.object({
  availability: rule(z.enum(['available', 'member', 'pending']), SEARCH_RECEIPT),
  match_kind: rule(z.enum(['exact_email', 'exact_name', 'email_prefix', 'name_prefix']), SEARCH_RECEIPT),
  candidate_user_id: rules.userId,
  display_name: rules.displayName,
  email: rules.email,
  avatar_source_url: rules.avatarSource,
});
/**
 * The few columns needed to check the owner and the expiry. They are read first, so an expired
 * invitation is sorted out before its other columns matter.
 */
const inboxHead = z.object({ invite_id: rules.inviteId, owner_user_id: rules.userId, expires_at: expiry });
const inboxRow = inboxHead.extend({
  board_name: rule(z.string().trim().min(1), 'board_share_board_name_invalid'),
  board_id: rules.boardId,
  owner_email: rules.email,
  owner_display_name: rules.displayName,
  owner_avatar_source_url: rules.avatarSource,
  role: rules.role,
  created_at: timeRule('board_share_created_at_invalid'),
});

/**
 * Asks the server for matching users, checks the rows and then adds the pictures. Nothing is
 * resolved for an answer that fails a check.
 */
export async function searchBoardInviteCandidates(
  client: SupabaseClient,
  input: LooseRecord,
  resolveProfileCards: ResolveProfileCards,
): Promise<{ boardId: ProjectId; candidates: BoardInviteCandidate[] }> {
  const { boardId } = rules.read(ofBoard, input);
  const query = textOf(input.query);
  // 2 and 120 characters are both still accepted. The check runs before the request, so typing a
  // single letter never reaches the server.
  if (query.length < 2 || query.length > 120) throw codedError('board_member_search_query_invalid');
  const parameters = { p_board_id: boardId, p_query: query, p_limit: MAX_CANDIDATES };
  const answer = await rules.call(client, 'search_board_invite_candidates', parameters);
  const rows = rules.rows(answer, candidateRow, { most: MAX_CANDIDATES, code: SEARCH_RECEIPT });
  // The pictures are looked up by user id below, so each user may appear once. A repeated one
  // rejects the whole answer.
  rejectDuplicates(
    rows.map((row) => row.candidate_user_id),
    SEARCH_RECEIPT,
  );
  const avatars = await resolveProfileCards(
    rows.map((row) => ({ userId: row.candidate_user_id, avatarSourceUrl: row.avatar_source_url })),
  );
  // Keeps the order of the server. A user without a resolved picture gets null and stays in the
  // list.
  const candidates = rows.map((row) => ({
    candidateUserId: row.candidate_user_id,
    displayName: row.display_name,
    email: row.email,
    avatarDataUrl: avatars.get(row.candidate_user_id) ?? null,
    matchKind: row.match_kind,
    availability: row.availability,
  }));
  return { boardId, candidates };
}

/**
 * The caller supplies the request id, which lets the answer be tied to this very request. The
 * receipt is built from checked columns, and the board id is the one that was asked for.
 */
export async function createBoardInvite(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<BoardInviteReceipt> {
  const { boardId, email, role, expiresAt, requestId } = rules.read(invitation, input);
  const answer = await rules.call(client, 'create_board_invite', {
    p_board_id: boardId,
    p_invitee_email: email,
    p_role: role,
    p_expires_at: expiresAt,
    p_request_id: requestId,
  });
  const { none, same } = rules;
  const form = z.object({ board_id: same(rules.boardId, boardId) });
  // Nobody can invite themselves, so an answer that names the actor as the invited user is
  // rejected.
  const invitee_user_id = rules.anybodyBut(actor);
  // The status decides which columns must be filled. Without an invitation there is no id and no
  // expiry, and already_member still names the user and the role. The role is checked for validity
  // but not compared with the requested one, so callers should show the role from the receipt.
  const row = rules.change(answer, {
    ...each(
      ['board_not_found', 'invitee_unavailable', 'sharing_disabled'],
      form.extend({ invite_id: none, invitee_user_id: none, role: none, expires_at: none }),
    ),
    already_member: form.extend({ invite_id: none, invitee_user_id, role: rules.role, expires_at: none }),
    // The request id is also the id of the invitation, so an answer with another id is rejected.
    ...each(
      ['pending', 'accepted', 'declined', 'expired', 'revoked'],
      form.extend({
        invite_id: same(rules.inviteId, requestId),
        invitee_user_id,
        role: rules.role,
        expires_at: same(expiry, expiresAt),
      }),
    ),
  });
  return {
    status: row.status,
    inviteId: row.invite_id,
    boardId,
    memberUserId: row.invitee_user_id,
    role: row.role,
    expiresAt: row.expires_at,
  };
}

/**
 * Reads the rows in two passes, first the heads and then the full rows of the invitations that are
 * still open. The time is a parameter, so a caller can fix the moment against which the expiry is
 * measured.
 */
export async function listBoardShareInbox(
  client: SupabaseClient,
  actor: string,
  resolveProfileCards: ResolveProfileCards,
  now = Date.now(),
): Promise<{ inbox: BoardShareInboxItem[] }> {
  const answer = await rules.call(client, 'list_board_share_inbox');
  const most = { most: MAX_INBOX_ITEMS, code: 'board_share_inbox_receipt_invalid' };
  // The loose form keeps the columns that inboxHead does not name. Without it they would be
  // stripped, and the second pass could not find the board name or the role.
  const heads = rules.rows(answer, inboxHead.loose(), most);
  // An invitation from the actor to the actor means that the list is not theirs, so the whole
  // answer is refused, even if that entry has expired.
  if (heads.some((head) => head.owner_user_id === actor)) throw rules.refusal('inbox_scope_invalid');
  // Remove expired invitations before validating the rest.
  const open = heads.filter((head) => Date.parse(head.expires_at) > now);
  const rows = validEntries(open, (head) => rules.read(inboxRow, head));
  // There may be one open invitation for each board. Because the expired ones are gone by now, an
  // old invitation and its replacement for the same board do not count as duplicates.
  for (const ids of [rows.map((row) => row.invite_id), rows.map((row) => row.board_id)]) {
    rejectDuplicates(ids, 'board_share_inbox_duplicate');
  }
  // Pictures belong to owners, so somebody who invites to two boards is listed twice here and both
  // entries later find the same picture.
  const cards = rows.map((row) => ({ userId: row.owner_user_id, avatarSourceUrl: row.owner_avatar_source_url }));
  const avatars = await resolveProfileCards(cards);
  const inbox = rows.map((row) => ({
    inviteId: row.invite_id,
    boardId: row.board_id,
    boardName: row.board_name,
    ownerUserId: row.owner_user_id,
    ownerEmail: row.owner_email,
    ownerDisplayName: row.owner_display_name,
    ownerAvatarSourceUrl: row.owner_avatar_source_url,
    ownerAvatarDataUrl: avatars.get(row.owner_user_id) ?? null,
    role: row.role,
    expiresAt: row.expires_at,
    createdAt: row.created_at,
  }));
  return { inbox };
}

/**
 * Sends the answer of the invited user. The status is not compared with accept, so a caller that
 * accepted must still read it: the result can also be expired or revoked.
 */
export async function respondBoardInvite(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<BoardInviteResponseReceipt> {
  const { accept, inviteId } = rules.read(response, input);
  const answer = await rules.call(client, 'respond_board_invite', { p_invite_id: inviteId, p_accept: accept });
  const { none, same, stateVersion, role } = rules;
  // The invitation and the member must be the ones of this request, whatever the status is.
  const form = z.object({ invite_id: same(rules.inviteId, inviteId), member_user_id: same(rules.userId, actor) });
  // Once the invitation was found, its board and owner must be named, and the owner must be
  // somebody other than the actor.
  const found = form.extend({ board_id: rules.boardId, owner_user_id: rules.anybodyBut(actor) });
  // A state version belongs to a membership. It is required after accepting, may be null if access
  // was revoked or sharing is off, and must be absent if the invitation did not lead to a
  // membership.
  const row = rules.change(answer, {
    invite_not_found: form.extend({ board_id: none, owner_user_id: none, role: none, state_version: none }),
    accepted: found.extend({ role, state_version: stateVersion }),
    ...each(
      ['access_revoked', 'sharing_disabled'],
      found.extend({ role: none, state_version: rules.stateVersionOrNull }),
    ),
    ...each(['declined', 'expired', 'revoked'], found.extend({ role, state_version: none })),
  });
  return {
    status: row.status,
    inviteId,
    boardId: row.board_id,
    ownerUserId: row.owner_user_id,
    memberUserId: actor,
    role: row.role,
    stateVersion: row.state_version,
  };
}
