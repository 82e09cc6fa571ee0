/** The members of a board and its unanswered invitations, for its owner. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import type { BoardMembership, PendingBoardInvite } from '../../../../shared/channels/boardShare.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import { boardRules as rules } from './boardShareRules.ts';
import { rejectDuplicates, rule, timeOrNullRule, timeRule } from './shareRules.ts';

/**
 * The rows read here are not checked for a name or a picture, so the type states that both are
 * still absent.
 */
type Unnamed<Entry> = Omit<Entry, 'displayName' | 'avatarDataUrl'>;
export type BoardPeople = { pending: Unnamed<PendingBoardInvite>[]; members: Unnamed<BoardMembership>[] };

const MAX_ACCESS_ROWS = 200;
const CREATED_INVALID = 'board_share_created_at_invalid';
const UPDATED_INVALID = 'board_share_updated_at_invalid';
const EXPIRY_INVALID = 'board_share_expiry_invalid';
const INVITE_INVALID = 'board_share_invite_scope_invalid';
const MEMBERSHIP_INVALID = 'board_share_membership_scope_invalid';

const person = z.looseObject({
  member_kind: rule(z.enum(['invite', 'membership']), 'board_share_member_receipt_invalid'),
  source_invite_id: rules.inviteId,
  user_id: rules.userId,
  role: rules.role,
  email_label: rules.email,
});
/**
 * An invitation has no version: a missing one is read as null, and a number is refused. It must
 * have an expiry, while its update time may be null.
 */
const invite = z.object({
  status: rule(z.literal('pending'), INVITE_INVALID),
  state_version: rule(z.null().default(null), INVITE_INVALID),
  expires_at: timeRule(EXPIRY_INVALID),
  created_at: timeRule(CREATED_INVALID),
  updated_at: timeOrNullRule(UPDATED_INVALID),
});
/**
 * The reverse of an invitation: the version and the update time are required, and the expiry may
 * be null.
 */
const membership = z.object({
  status: rule(z.literal('active'), MEMBERSHIP_INVALID),
  state_version: rules.stateVersion,
  expires_at: timeOrNullRule(EXPIRY_INVALID),
  created_at: timeOrNullRule(CREATED_INVALID),
  updated_at: timeRule(UPDATED_INVALID),
});

export async function listOwnedCollaborationMembers(
  client: SupabaseClient,
  actor: string,
  boardId: ProjectId,
): Promise<BoardPeople> {
  const answer = await rules.call(client, 'list_board_collaboration_members', { p_board_id: boardId });
  const rows = rules.rows(answer, z.looseObject({}), {
    most: MAX_ACCESS_ROWS,
    code: 'board_share_members_receipt_invalid',
  });
  const people: BoardPeople = { pending: [], members: [] };
  // The callback fills the two lists itself. Each row is read completely before it is pushed, so a
  // row that throws leaves nothing behind in either list.
  validEntries(rows, (value) => {
    const row = recordOf(value);
    // A row may carry its invitation as invite_id. That value is used only if source_invite_id is
    // null or missing, so both kinds of rows can be read by one form.
    const named = rules.read(person, { ...row, source_invite_id: row.source_invite_id ?? row.invite_id });
    // The list is for the owner, who is not a member of their own board, so a row that names the
    // account itself is refused.
    if (named.user_id === actor) throw rules.refusal('membership_scope_invalid');
    const { source_invite_id: sourceInviteId, user_id: memberUserId, email_label: email, role } = named;
    const who = { sourceInviteId, memberUserId, email, role };
    if (named.member_kind === 'invite') {
      people.pending.push({ memberKind: 'invite', ...who, ...inCamelCase(rules.read(invite, row)) });
    } else {
      people.members.push({ memberKind: 'membership', ...who, ...inCamelCase(rules.read(membership, row)) });
    }
  });
  // Both lists are checked together: a user who has a pending invitation and also a membership
  // counts as a duplicate. This happens after the rows have been read, so a repeat fails the whole
  // list and not just one row.
  const all = [...people.pending, ...people.members];
  for (const field of ['sourceInviteId', 'memberUserId'] as const) {
    rejectDuplicates(
      all.map((entry) => entry[field]),
      'board_share_access_duplicate',
    );
  }
  return people;
}

/**
 * The type parameters keep the exact types of each form, so an invitation's status stays "pending"
 * and its version null, while a membership keeps "active" and a number.
 */
function inCamelCase<Status, Version, Expiry, Created, Updated>(row: {
  status: Status;
  state_version: Version;
  expires_at: Expiry;
  created_at: Created;
  updated_at: Updated;
}) {
  const {
    status,
    state_version: stateVersion,
    expires_at: expiresAt,
    created_at: createdAt,
    updated_at: updatedAt,
  } = row;
  return { status, stateVersion, expiresAt, createdAt, updatedAt };
}
