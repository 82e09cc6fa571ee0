/** Reads the profiles of the users on a board, and what they may delete. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import type { BoardCollaborationProfile } from '../../../../shared/channels/boardShare.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { boardRules as rules } from './boardShareRules.ts';
import type { ResolveProfileCards } from './profileCards.ts';
import { rejectDuplicates, rule } from './shareRules.ts';

const MAX_PROFILES = 64;
const RECEIPT_INVALID = 'board_share_profiles_receipt_invalid';
const SCOPE_INVALID = 'board_share_profiles_scope_invalid';

const ofBoard = z.object({ boardId: rules.boardId });
/**
 * The length is checked before the ids, and each stage has its own error: a list of 65 entries is
 * refused as a whole, whatever it contains.
 */
const participants = ofBoard.extend({
  participantUserIds: rule(z.array(z.unknown()).max(MAX_PROFILES), RECEIPT_INVALID).pipe(z.array(rules.userId)),
});
const deletion = ofBoard.extend({
  nodeIds: rule(z.array(z.string().min(1).max(256)).min(1).max(10_000), 'team_node_delete_input_invalid'),
});

const identityRow = z.object({
  // With any other relation, the e-mail address must not be shown.
  relation: rule(
    z.enum(['owner', 'active_board_member', 'outbound_pending_invite']),
    'board_share_profile_relation_invalid',
  ),
  user_id: rules.profileUserId,
  display_name: rules.displayName,
  email: rules.email,
  avatar_source_url: rules.avatarSource,
});
/**
 * The id is accepted as any text here, because listParticipants lowers its case and then compares
 * it with the requested ids, which is a stricter check than its form.
 */
const participantRow = z.object({ user_id: rule(z.string(), SCOPE_INVALID), display_name: rules.displayName });

export interface BoardProfiles {
  status: 'ready' | 'board_not_found';
  boardId: ProjectId;
  profiles: BoardCollaborationProfile[];
}

/**
 * For team boards, the page lists the users that it has seen. For other boards, the server returns everyone on the
 * board.
 */
export function listBoardCollaborationProfiles(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
  resolveProfileCards: ResolveProfileCards,
): Promise<BoardProfiles> {
  // The presence of the key decides, not its value. An input with participantUserIds set to
  // undefined therefore goes to listParticipants and fails its check there, instead of silently
  // returning everyone.
  return 'participantUserIds' in input
    ? listParticipants(client, input)
    : listPeople(client, actor, input, resolveProfileCards);
}

async function listParticipants(client: SupabaseClient, input: LooseRecord): Promise<BoardProfiles> {
  const { boardId, participantUserIds } = rules.read(participants, input);
  // Without repeats, the number of ids is also the highest number of rows that the answer may
  // have.
  const ids = [...new Set(participantUserIds)];
  const answer = await rules.call(client, 'list_team_board_presence_profiles', {
    p_board_id: boardId,
    p_user_ids: ids,
  });
  const rows = rules.rows(answer, participantRow, { most: ids.length, code: RECEIPT_INVALID });
  // Case is lowered before the comparison, so two rows that differ only in the case of their id
  // are found to be duplicates.
  const found = rows.map((row) => row.user_id.toLowerCase());
  rejectDuplicates(found, SCOPE_INVALID);
  // Fewer profiles than requested are fine, but a profile that nobody asked for makes the whole
  // answer invalid.
  if (!found.every((id) => ids.includes(id))) throw codedError(SCOPE_INVALID);
  // These rows are checked for an id and a name only, so e-mail address and picture are null. The
  // ids in found have the same positions as the rows.
  const profiles = rows.map((row, index) => ({
    userId: found[index] as string,
    displayName: row.display_name,
    email: null,
    avatarDataUrl: null,
    relation: 'active_team_board_participant' as const,
  }));
  return { status: 'ready', boardId, profiles };
}

async function listPeople(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
  resolveProfileCards: ResolveProfileCards,
): Promise<BoardProfiles> {
  const { boardId } = rules.read(ofBoard, input);
  const answer = await rules.call(client, 'list_board_collaboration_identity_projection', { p_board_id: boardId });
  const rows = rules.rows(answer, identityRow, { most: MAX_PROFILES, code: RECEIPT_INVALID });
  // A valid answer contains at least the account itself, as checked below, so no rows at all means
  // that there is no such board for this account. This is a normal result, not an error.
  if (!rows.length) return { status: 'board_not_found', boardId, profiles: [] };
  const ids = rows.map((row) => row.user_id);
  rejectDuplicates(ids, SCOPE_INVALID);
  // The account must be among the people on the board. If it is not, the answer doesn't fit the
  // request, and no profile from it is returned.
  if (!ids.includes(actor)) throw codedError(SCOPE_INVALID);
  // All pictures are resolved in one call and only after the rows have passed the checks. A user
  // without an entry in the result gets null and keeps the rest of the profile.
  const avatars = await resolveProfileCards(
    rows.map((row) => ({ userId: row.user_id, avatarSourceUrl: row.avatar_source_url })),
  );
  const profiles = rows.map((row) => ({
    userId: row.user_id,
    displayName: row.display_name,
    email: row.email,
    avatarDataUrl: avatars.get(row.user_id) ?? null,
    relation: row.relation,
  }));
  return { status: 'ready', boardId, profiles };
}

export async function checkTeamNodeDelete(
  client: SupabaseClient,
  input: LooseRecord,
): Promise<{ boardId: ProjectId; allowed: boolean }> {
  const { boardId, nodeIds } = rules.read(deletion, input);
  // Repeated node ids are sent once. The form has already refused an empty list, so the server is
  // never asked about nothing.
  const parameters = { p_board_id: boardId, p_node_ids: [...new Set(nodeIds)] };
  const allowed = await rules.call(client, 'team_board_nodes_delete_allowed', parameters);
  // Only a real boolean counts as an answer. A null or the text "false" is an error, because a
  // caller could otherwise take it for a permission or a refusal.
  if (typeof allowed !== 'boolean') throw codedError('team_node_delete_receipt_invalid');
  return { boardId, allowed };
}
