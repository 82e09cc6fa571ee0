/** Lists the members of a folder, users who could be invited, and the account's invitations to other folders. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import { withDeadline } from '../../../../shared/async/deadline.ts';
import type {
  ProjectShareCandidate,
  ProjectShareInvite,
  ProjectShareMember,
  ProjectShareProfiles,
} from '../../../../shared/channels/projectShare.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { FolderId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { wholeNumber } from '../../../../shared/records/shapes.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import { folderLabel, folderTime, folderRules as rules } from './folderShareRules.ts';
import type { ResolveProfileCards } from './profileCards.ts';
import { idRule, rejectDuplicates, rule } from './shareRules.ts';

/**
 * Both the highest limit a search can ask for and the limit used when it names none.
 */
const MAX_CANDIDATES = 10;
const MAX_PEOPLE = 500;
const MAX_INBOX_ITEMS = 100;
/**
 * Covers only the request for the cards, not the loading of the pictures afterwards.
 */
const PROFILE_CARDS_RPC_TIMEOUT_MS = 1_500;
const SEARCH_RECEIPT = 'project_share_search_receipt_invalid';
const MEMBER_RECEIPT = 'project_share_member_receipt_invalid';
const MEMBERS_SCOPE = 'project_share_members_scope_invalid';
const CARDS_SCOPE = 'project_share_profile_cards_scope_invalid';

const ofProject = z.object({ projectId: rules.projectId });
/**
 * Two Korean syllables are as specific as three letters. The wildcard characters "%" and "\" are refused, but not
 * "_", because many addresses contain it.
 */
const search = ofProject.extend({
  query: rule(
    z.string().regex(/^(?!\s)(?:[가-힣]{2}|[^%\\\u0000-\u001f\u007f-\u009f]{3,120})(?<!\s)$/),
    'project_share_search_query_invalid',
  ),
  limit: rule(wholeNumber(1, MAX_CANDIDATES).default(MAX_CANDIDATES), 'project_share_search_limit_invalid'),
});

const candidateRow = z.object({
  match_kind: rule(z.enum(['exact_email', 'exact_name', 'name_prefix', 'email_prefix']), SEARCH_RECEIPT),
  availability: rule(z.enum(['available', 'member', 'pending']), SEARCH_RECEIPT),
  candidate_user_id: rules.candidateId,
  display_name: rules.displayName,
  email_label: rules.email,
});

/**
 * Holds the columns that every kind of person has. The object is loose because the row has further
 * columns, whose rules depend on member_kind and are checked with standing.
 */
const person = z.looseObject({
  member_kind: rule(z.enum(['owner', 'member', 'invite']), 'project_share_member_kind_invalid'),
  user_id: rules.userId,
  display_name: rules.displayName,
  email_label: rules.email,
  activity_at: folderTime('project_share_activity_at_invalid'),
});
const nothing = rule(z.null(), MEMBER_RECEIPT);
const active = rule(z.literal('active'), MEMBER_RECEIPT);
const editor = rule(z.literal('editor'), MEMBER_RECEIPT);
/**
 * Fixes which columns go together for each kind. The owner has no role, invitation or version, a
 * member has all three, and a pending invitation has no version yet because there is no
 * membership. Any other combination is refused.
 */
const standing = {
  owner: z.object({ role: nothing, status: active, invite_id: nothing, state_version: nothing }),
  member: z.object({ role: editor, status: active, invite_id: rules.inviteId, state_version: rules.stateVersion }),
  invite: z.object({
    role: editor,
    status: rule(z.literal('pending'), MEMBER_RECEIPT),
    invite_id: rules.inviteId,
    state_version: nothing,
  }),
};

/**
 * The picture address may be null, but not blank: the text is trimmed first, so spaces alone fail
 * the minimum length.
 */
const card = z.object({
  user_id: idRule('project_share_profile_user_id_invalid'),
  display_name: rules.displayName,
  avatar_source_url: rule(z.string().trim().min(1).max(2_048).nullable(), 'project_share_avatar_source_invalid'),
  source_invite_id: rules.inviteIdOrNull,
  state_version: rules.stateVersionOrNull,
});

export async function searchInviteCandidates(
  client: SupabaseClient,
  input: LooseRecord,
): Promise<{ projectId: FolderId; candidates: ProjectShareCandidate[] }> {
  const { projectId, query, limit } = rules.read(search, input);
  const parameters = { p_project_id: projectId, p_query: query, p_limit: limit };
  const answer = await rules.call(client, 'search_project_invite_candidates', parameters);
  // The answer may not hold more rows than this search asked for, even if that is below
  // MAX_CANDIDATES.
  const candidates = rules.rows(answer, candidateRow, { most: limit, code: SEARCH_RECEIPT }).map((row) => ({
    candidateUserId: row.candidate_user_id,
    displayName: row.display_name,
    emailLabel: row.email_label,
    matchKind: row.match_kind,
    availability: row.availability,
  }));
  // A user who matches by both name and email must still appear once, since the id identifies the
  // candidate.
  rejectDuplicates(
    candidates.map((candidate) => candidate.candidateUserId),
    'project_share_search_duplicate',
  );
  return { projectId, candidates };
}

/** Only for the owner, who is the first in the list. */
export async function listMembers(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
  resolveProfileCards: ResolveProfileCards,
): Promise<{ status: 'ready' | 'project_not_found'; projectId: FolderId; members: ProjectShareMember[] }> {
  const { projectId } = rules.read(ofProject, input);
  const answer = await rules.call(client, 'list_project_collaboration_members', { p_project_id: projectId });
  // Accepts rows with any columns at first. Their contents are checked one row at a time by
  // readMember below.
  const rows = rules.rows(answer, z.looseObject({}), {
    most: MAX_PEOPLE,
    code: 'project_share_members_receipt_invalid',
  });
  const members = validEntries(rows, (row) => readMember(recordOf(row)));
  const [owner, ...others] = members;
  // An existing folder has at least its owner, so an empty list means that there is no such folder
  // for this account.
  if (!owner) return { status: 'project_not_found', projectId, members };
  // Relies on the order of the rows: the first must be the actor as owner, and no later row may be
  // an owner. Sorting the rows before this check would break it.
  const isOwn = owner.memberKind === 'owner' && owner.userId === actor;
  if (!isOwn || others.some(({ memberKind }) => memberKind === 'owner')) throw codedError(MEMBERS_SCOPE);
  rejectDuplicates(
    members.map(({ userId }) => userId),
    MEMBERS_SCOPE,
  );
  // Pictures come last, when the list has passed its checks, because the cards are compared with
  // these members.
  const avatars = await picturesOf(client, { projectId, members, resolveProfileCards });
  // A member without a picture gets null, which also covers the empty map that picturesOf returns
  // after an error.
  const decorated = members.map((member) => ({ ...member, avatarDataUrl: avatars.get(member.userId) ?? null }));
  return { status: 'ready', projectId, members: decorated };
}

/**
 * Reads the row twice: first the columns that all kinds share, then those of its own kind. The
 * first result has to come first, because its member_kind selects the second form.
 */
function readMember(row: LooseRecord): ProjectShareMember {
  const who = rules.read(person, row);
  const base = {
    userId: who.user_id,
    displayName: who.display_name,
    emailLabel: who.email_label,
    activityAt: who.activity_at,
    avatarDataUrl: null,
  };
  // Only the two names with underscores are changed here; role and status pass through in rest.
  // The cast is needed because the compiler does not connect member_kind with the form that was
  // chosen by it.
  const { invite_id: inviteId, state_version: stateVersion, ...rest } = rules.read(standing[who.member_kind], row);
  return { memberKind: who.member_kind, ...base, ...rest, inviteId, stateVersion } as ProjectShareMember;
}

/** Returns no images on an error, because the list is useful without them. */
async function picturesOf(
  client: SupabaseClient,
  {
    projectId,
    members,
    resolveProfileCards,
  }: { projectId: FolderId; members: ProjectShareMember[]; resolveProfileCards: ResolveProfileCards },
): Promise<ReadonlyMap<string, string>> {
  try {
    const cards = await withDeadline(() => readCards(client, projectId), {
      ms: PROFILE_CARDS_RPC_TIMEOUT_MS,
      code: 'project_share_profile_cards_timeout',
    });
    // Someone with a pending invitation is not yet a member, so a card for them counts as outside
    // the folder. One such card discards all pictures, since the error is caught below. Members
    // without a card are accepted.
    const inside = new Set(members.flatMap((one) => (one.memberKind === 'invite' ? [] : one.userId)));
    if (!cards.every(({ userId }) => inside.has(userId))) throw codedError(CARDS_SCOPE);
    return await resolveProfileCards(cards);
  } catch (error) {
    // Logs the code alone, so that no names or addresses from the cards get into the log.
    const code = codeOf(error) ?? 'project_share_profile_cards_failed';
    console.warn('[project-share] profile decoration skipped:', { code });
    return new Map();
  }
}

/** For all members of the folder. */
export async function listProfileCards(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
  resolveProfileCards: ResolveProfileCards,
): Promise<ProjectShareProfiles> {
  const { projectId } = rules.read(ofProject, input);
  // Unlike in picturesOf, an error here reaches the caller, because the cards are the result
  // itself and not an addition to it.
  const cards = await readCards(client, projectId);
  if (!cards.length) return { status: 'project_not_found', projectId, profiles: [] };
  // The actor must be among the people in the folder. If not, the answer is refused as a whole.
  const own = cards.find(({ userId }) => userId === actor);
  if (!own) throw codedError(CARDS_SCOPE);
  const avatars = await resolveProfileCards(cards);
  const profiles = cards.map(({ userId, displayName }) => ({
    userId,
    displayName,
    avatarDataUrl: avatars.get(userId) ?? null,
  }));
  // Spreading null adds nothing, so ownMembership is absent, not null, when the actor's card has
  // no membership.
  return { status: 'ready', projectId, profiles, ...(own.membership && { ownMembership: own.membership }) };
}

/**
 * Shared by listMembers, through picturesOf, and listProfileCards. It checks the form of the cards
 * and that no user occurs twice; whether the users belong there is left to the callers.
 */
async function readCards(client: SupabaseClient, folderId: FolderId) {
  const answer = await rules.call(client, 'list_project_collaboration_profile_cards', { p_project_id: folderId });
  const rows = rules.rows(answer, card, { most: MAX_PEOPLE, code: 'project_share_profile_cards_invalid' });
  rejectDuplicates(
    rows.map((row) => row.user_id),
    CARDS_SCOPE,
  );
  // A membership needs both its invitation and its version; with just one of them it becomes null.
  // The two property names are those that leaveAccess expects, so the object can be used in its
  // input.
  return rows.map((row) => ({
    userId: row.user_id,
    displayName: row.display_name,
    avatarSourceUrl: row.avatar_source_url,
    membership:
      row.source_invite_id && row.state_version
        ? { expectedSourceInviteId: row.source_invite_id, expectedStateVersion: row.state_version }
        : null,
  }));
}

export async function listInbox(client: SupabaseClient, actor: string): Promise<{ inbox: ProjectShareInvite[] }> {
  const answer = await rules.call(client, 'list_project_share_inbox');
  // Built on each call because the owner rule depends on the actor: an invitation from oneself
  // makes the answer invalid.
  const inboxRow = z.object({
    owner_user_id: rules.userId.refine((id) => id !== actor, { error: 'project_share_inbox_scope_invalid' }),
    invite_id: rules.inviteId,
    project_id: rules.projectId,
    project_name: folderLabel(200, 'project_share_project_name_invalid'),
    owner_display_name: rules.displayName,
    owner_email_label: rules.email,
    role: rules.role,
    expires_at: rules.expiry,
    created_at: folderTime('project_share_created_at_invalid'),
  });
  const rows = rules.rows(answer, inboxRow, { most: MAX_INBOX_ITEMS, code: 'project_share_inbox_receipt_invalid' });
  // Compares invitations and not folders, because the invitation id is what respondInvite needs to
  // find the right one.
  rejectDuplicates(
    rows.map((row) => row.invite_id),
    'project_share_inbox_duplicate',
  );
  const inbox = rows.map((row) => ({
    inviteId: row.invite_id,
    projectId: row.project_id,
    projectName: row.project_name,
    ownerUserId: row.owner_user_id,
    ownerDisplayName: row.owner_display_name,
    ownerEmailLabel: row.owner_email_label,
    role: row.role,
    expiresAt: row.expires_at,
    createdAt: row.created_at,
  }));
  return { inbox };
}
