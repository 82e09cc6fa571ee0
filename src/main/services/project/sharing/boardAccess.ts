/** Functions for the owner of one board: its members, its invitations, and whether it can be shared at all. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import { isKnownBoardSharingMode, isSharedWithOthersMode } from '../../../../shared/board/access/boardSharingMode.ts';
import type { BoardShareAccessReceipt, BoardSharingModeReceipt } from '../../../../shared/channels/boardShare.ts';
import type { FolderId, ProjectId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { wholeNumber } from '../../../../shared/records/shapes.ts';
import { COUNTED, rowOf } from '../remote/remoteRows.ts';
import { listOwnedCollaborationMembers } from './boardPeople.ts';
import { listBoardCollaborationProfiles } from './boardProfiles.ts';
import { MAX_BOARD_ID_LENGTH, boardRules as rules } from './boardShareRules.ts';
import type { ResolveProfileCards } from './profileCards.ts';
import { each, rule, trimmedText } from './shareRules.ts';

const { none, same, boardId } = rules;

/**
 * The folder and revision that the page last saw. They are compared with the stored board before
 * any members are read.
 */
const expectedScope = z.object({
  boardId,
  expectedProjectId: rule(trimmedText(MAX_BOARD_ID_LENGTH), 'board_share_project_id_invalid'),
  expectedRevision: rule(wholeNumber(), 'board_share_revision_invalid'),
});
/**
 * Used for the version in the request as well as for the one in the answer.
 */
const sharingVersion = rule(wholeNumber(), 'board_share_state_version_invalid');
const modeChange = z.object({
  boardId,
  mode: rule(z.enum(['private', 'shared']), 'board_share_mode_invalid'),
  expectedStateVersion: sharingVersion,
});

/** An unknown mode from a newer version gets a separate error code, so that the window can ask for an update. */
const sharingMode = z
  .unknown()
  .optional()
  .transform((mode, context) => {
    // The value arrives here even if the column is missing, because the schema is optional, so
    // this step decides about each input.
    if (isKnownBoardSharingMode(mode)) return mode;
    // A missing or blank value, or one that is no text, cannot be the name of a newer mode and
    // counts as a broken answer.
    const isNewer = typeof mode === 'string' && mode.trim() !== '';
    context.addIssue({
      code: 'custom',
      message: isNewer ? 'board_share_mode_unsupported' : 'board_share_mode_invalid',
    });
    // The added issue makes the parse fail. This return value only keeps the output type free of
    // unknown modes.
    return z.NEVER;
  });
const count = rule(wholeNumber(), rules.wrongReceipt.error);
const flag = rule(z.boolean(), rules.wrongReceipt.error);
const off = rule(z.literal(false), rules.wrongReceipt.error);

/**
 * The answer is valid only for the folder and revision that the page named. If the board was moved or saved meanwhile,
 * this throws.
 */
export async function listOwnedBoardAccess(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
  resolveProfileCards: ResolveProfileCards,
): Promise<BoardShareAccessReceipt> {
  const asked = rules.read(expectedScope, input);
  // No row means that the board does not exist, is deleted or belongs to somebody else. The page
  // gets the same status for all three.
  const board = await fetchOwnedBoard(client, actor, asked.boardId);
  if (!board) return withoutSharing('board_not_found', { boardId: asked.boardId });
  // Read before the scope is compared, so that a scope_changed answer can already name the current
  // folder.
  const folder = await fetchFolderOf(client, actor, board);
  if (!folder) return withoutSharing('project_not_found', board);
  if (board.projectId !== asked.expectedProjectId || board.revision !== asked.expectedRevision) {
    return withoutSharing('scope_changed', { ...board, ...folder });
  }
  const [state, people] = await Promise.all([
    getOwnedShareState(client, asked.boardId),
    listOwnedCollaborationMembers(client, actor, asked.boardId),
  ]);
  if (state.status !== 'ready') return withoutSharing('board_not_found', { boardId: asked.boardId });
  // The sharing state and the people come from separate requests, so the board is read a second
  // time to make sure that they belong to the revision asked for. If revision 7 became 8
  // meanwhile, the lists are dropped and the answer is scope_changed with revision 8.
  const confirmed = await fetchOwnedBoard(client, actor, asked.boardId);
  // If the board has vanished, the first comparison is already true, so the revision of null is
  // never read.
  if (confirmed?.projectId !== board.projectId || confirmed.revision !== board.revision) {
    // A vanished board leaves current null, and the facts of the first read are used. If only the
    // folder is missing, spreading null adds nothing and projectIsDefault becomes null.
    const current = confirmed && { ...confirmed, ...(await fetchFolderOf(client, actor, confirmed)) };
    return withoutSharing('scope_changed', current ?? { ...board, ...folder });
  }
  const isShared = isSharedWithOthersMode(state.sharing_mode);
  // Names are loaded unless the page passes exactly false. For a board that is not shared they are
  // skipped, and its people get null for name and picture.
  const withNames = isShared && input.includeProfiles !== false;
  const cards = withNames
    ? (await listBoardCollaborationProfiles(client, actor, { boardId: asked.boardId }, resolveProfileCards)).profiles
    : [];
  // A person without a profile card stays in the list, with null for both fields.
  const withCard = <Person extends { memberUserId: string }>(person: Person) => {
    const card = cards.find(({ userId }) => userId === person.memberUserId);
    return { ...person, displayName: card?.displayName ?? null, avatarDataUrl: card?.avatarDataUrl ?? null };
  };
  return {
    status: 'ready',
    ...factsOf({ ...confirmed, ...folder }),
    sharingEnabled: isShared,
    sharingMode: state.sharing_mode,
    sharingStateVersion: state.sharing_state_version,
    documentReady: state.document_ready,
    assetReferencesReady: state.asset_references_ready,
    preparationRequired: state.sharing_mode === 'preparing',
    pending: people.pending.map(withCard),
    members: people.members.map(withCard),
  };
}

/**
 * Sends the version that the page last saw, so the server can refuse a change based on an old
 * state. The answer is then checked against the request: each status has its own form, and a
 * receipt for another board is rejected.
 */
export async function setBoardSharingMode(
  client: SupabaseClient,
  input: LooseRecord,
): Promise<BoardSharingModeReceipt> {
  const { boardId: id, mode, expectedStateVersion: expected } = rules.read(modeChange, input);
  const answer = await rules.call(client, 'set_board_sharing_mode', {
    p_board_id: id,
    p_mode: mode,
    p_expected_state_version: expected,
  });
  const form = z.object({
    board_id: same(boardId, id),
    revoked_invite_count: count,
    revoked_member_count: count,
  });
  // A change raises the version by one, and a request that changes nothing leaves it. With 4
  // expected, an answer of 4 or 5 is accepted, while 3 or 6 is rejected.
  const nowOrNext = sharingVersion.refine(
    (version) => version === expected || version === expected + 1,
    rules.wrongReceipt,
  );
  const done = form.extend({
    sharing_state_version: nowOrNext,
    document_ready: flag,
    asset_references_ready: flag,
  });
  // A completed change must name the mode that was asked for; preparing is the exception, because
  // the board is not in that mode yet. The refusals may name any known mode and any valid version,
  // since they describe the state that the server holds and not the one requested.
  const row = rules.change(answer, {
    preparing: done.extend({ sharing_mode: same(sharingMode, 'preparing') }),
    ...each(['private', 'shared', 'updated', 'unchanged'], done.extend({ sharing_mode: same(sharingMode, mode) })),
    board_not_found: form.extend({
      sharing_mode: none,
      sharing_state_version: none,
      document_ready: off,
      asset_references_ready: off,
    }),
    ...each(
      [
        'conflict',
        'asset_references_not_ready',
        'document_not_ready',
        'migration_in_progress',
        'solo_private_refused',
        'solo_sync_pending',
      ],
      form.extend({
        sharing_mode: sharingMode,
        sharing_state_version: sharingVersion,
        document_ready: z.unknown().optional(),
        asset_references_ready: z.unknown().optional(),
      }),
    ),
  });
  // Some refusals may omit the two readiness columns. Comparing with true turns a missing value
  // into false.
  return {
    status: row.status,
    boardId: id,
    sharingMode: row.sharing_mode,
    sharingEnabled: isSharedWithOthersMode(row.sharing_mode),
    preparationRequired: row.sharing_mode === 'preparing',
    documentReady: row.document_ready === true,
    assetReferencesReady: row.asset_references_ready === true,
    revokedInviteCount: row.revoked_invite_count,
    revokedMemberCount: row.revoked_member_count,
    sharingStateVersion: row.sharing_state_version,
  };
}

interface OwnedBoard {
  boardId: ProjectId;
  name: string;
  revision: number;
  projectId: FolderId;
}

/**
 * Gives null if no row matches, but throws if a row arrives that does not fit the filters or lacks
 * a usable name, folder or revision. So a result always belongs to this actor.
 */
async function fetchOwnedBoard(client: SupabaseClient, actor: string, id: string): Promise<OwnedBoard | null> {
  const row = await ownRow(
    client
      .from('boards')
      .select('id, user_id, project_id, revision, name', COUNTED)
      .eq('id', id)
      .eq('user_id', actor)
      .is('deleted_at', null)
      .limit(1),
  );
  if (!row) return null;
  const owned = z.object({
    id: z.literal(id),
    user_id: z.literal(actor),
    project_id: trimmedText(MAX_BOARD_ID_LENGTH),
    revision: wholeNumber(),
    name: z.string().trim().min(1),
  });
  // A failed parse leaves data undefined, so one check covers each wrong column.
  const { data: board } = owned.safeParse(row);
  if (!board) throw rules.refusal('board_scope_invalid');
  return { boardId: id, name: board.name, revision: board.revision, projectId: board.project_id };
}

/**
 * The query does not filter by owner. A folder of another user that comes back is therefore an
 * error, not a missing folder, and null is left for the case without a row.
 */
async function fetchFolderOf(client: SupabaseClient, actor: string, { projectId }: OwnedBoard) {
  const row = await ownRow(
    client.from('projects').select('id, user_id, is_default', COUNTED).eq('id', projectId).limit(1),
  );
  if (!row) return null;
  const owned = z.object({ id: z.literal(projectId), user_id: z.literal(actor), is_default: z.boolean() });
  const { data: folder } = owned.safeParse(row);
  if (!folder) throw rules.refusal('project_scope_invalid');
  return { projectIsDefault: folder.is_default };
}

/**
 * Both table reads go through here, so their failures are passed through rules.reduced before a
 * caller sees them.
 */
function ownRow(query: Parameters<typeof rowOf>[0]) {
  return rowOf(query).catch((error) => {
    throw rules.reduced(error);
  });
}

/**
 * An answer without a board must also have no mode, no version and zero people. One that says
 * board_not_found but counts a member is contradictory and is rejected.
 */
async function getOwnedShareState(client: SupabaseClient, id: string) {
  const answer = await rules.call(client, 'get_owned_board_share_state', { p_board_id: id });
  const form = z.object({ board_id: same(boardId, id) });
  const nobody = same(count, 0);
  return rules.change(answer, {
    board_not_found: form.extend({
      sharing_mode: none,
      sharing_state_version: none,
      document_ready: off,
      asset_references_ready: off,
      pending_invite_count: nobody,
      active_member_count: nobody,
    }),
    ready: form.extend({
      sharing_mode: sharingMode,
      document_ready: flag,
      asset_references_ready: flag,
      sharing_state_version: sharingVersion,
      pending_invite_count: count,
      active_member_count: count,
    }),
  });
}

/**
 * Only the board id is certain, because a receipt is also needed for a board that could not be
 * read.
 */
type KnownFacts = Partial<OwnedBoard & { projectIsDefault: boolean }> & { boardId: ProjectId };

/**
 * Unknown facts become null, while a revision of 0 stays 0.
 */
function factsOf({ boardId: id, name, revision, projectId, projectIsDefault }: KnownFacts) {
  return {
    boardId: id,
    boardName: name ?? null,
    boardRevision: revision ?? null,
    projectId: projectId ?? null,
    projectIsDefault: projectIsDefault ?? null,
  };
}

/**
 * Fills the complete receipt with closed values, so the page can read the same fields for each
 * status and never gets people from an outdated scope.
 */
function withoutSharing(
  status: 'board_not_found' | 'project_not_found' | 'scope_changed',
  board: KnownFacts,
): BoardShareAccessReceipt {
  return {
    status,
    ...factsOf(board),
    sharingEnabled: false,
    sharingMode: null,
    sharingStateVersion: null,
    documentReady: false,
    assetReferencesReady: false,
    preparationRequired: false,
    pending: [],
    members: [],
  };
}
