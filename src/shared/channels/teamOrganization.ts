/**
 * Teams: their people, folders and boards.
 *
 * The API server answers every call. A refusal is an answer with `success: false` and a `TeamRefusalCode`. The call
 * is rejected, with the code as its message, when the input is invalid ("…_input_invalid"), when somebody else has signed
 * in ("…_account_changed") and when the server cannot be reached.
 *
 * "board-share:invites-changed" tells a window what to read again: after "changed" the invitations of the account, after
 * "team_catalog_changed" the membership and the list of projects, after "team_board_name_changed" the list alone.
 */
import type { Call } from './form.ts';
import type { OfAccountScope, OfKnownAccount, ProjectRefusal } from './projectAnswers.ts';

export type TeamRole = 'owner' | 'admin' | 'editor';
export type AssignableTeamRole = Exclude<TeamRole, 'owner'>;

export type TeamAnswer<Done extends object> = ({ success: true } & Done) | ProjectRefusal;

/** The codes with which the server refuses the calls of teams and of their external editors. */
export type TeamRefusalCode =
  /** The account is not a member, or the team is gone. */
  | 'team_not_found'
  /** Editors change boards and folders. Only the owner and admins manage people and delete. */
  | 'team_permission_denied'
  | 'team_project_not_found'
  | 'team_folder_not_found'
  /** The general folder stays. */
  | 'team_folder_default'
  | 'team_board_not_found'
  /** Somebody else renamed or moved the board after `expectedRevision`. */
  | 'team_board_stale'
  /** Empty, longer than 120 UTF-16 units, or with control characters. */
  | 'team_name_invalid'
  /** The request id was used for another command. */
  | 'team_request_reused'
  /** The person is a member already, or edits the board already. */
  | 'team_member_exists'
  | 'team_member_not_found'
  /** There is no confirmed account with this id. An invitation by address still works. */
  | 'team_invitee_unavailable'
  | 'team_invite_not_found'
  /** The account has boards of this team open as an external editor, and must close them before it joins. */
  | 'team_invite_board_close_required'
  /** The owner can't be removed, leave or get another role before somebody else has accepted the ownership. */
  | 'team_owner_fixed'
  | 'team_transfer_not_found'
  | 'team_external_access_not_found';

/** Everything that the panel and the team settings show of the people of the account's teams. */
export interface TeamMembership {
  /** The oldest first. Two teams may have one name; tell them apart by `organizationId`. */
  organizations: readonly TeamOrganization[];
  /** Teams that the account may join. */
  invitations: readonly TeamInvitation[];
}

export interface TeamOrganization {
  organizationId: string;
  name: string;
  /** Of the signed-in account. */
  role: TeamRole;
  createdAt: string;
  /** Where new folders go. */
  projectId: string;
  /** The owner first, then by name. */
  members: readonly TeamMember[];
  /** Empty for editors. */
  sentInvitations: readonly SentTeamInvitation[];
  /** Only the owner and the person who is to become it see it. */
  ownerTransfer: TeamOwnerTransfer | null;
  /** Empty for editors. */
  usage: TeamUsagePage;
}

export interface TeamMember {
  userId: string;
  displayName: string | null;
  /** Null for an account that is being deleted. */
  email: string | null;
  role: TeamRole;
  joinedAt: string;
}

export interface SentTeamInvitation {
  inviteId: string;
  email: string;
  role: AssignableTeamRole;
  createdAt: string;
  expiresAt: string;
}

export interface TeamInvitation {
  inviteId: string;
  organizationId: string;
  organizationName: string;
  role: AssignableTeamRole;
  invitedByName: string | null;
  createdAt: string;
  expiresAt: string;
}

export interface TeamOwnerTransfer {
  requestId: string;
  targetUserId: string;
  createdAt: string;
}

/** What the team's people made with the AI, the newest first, 50 at a time. */
export interface TeamUsagePage {
  entries: readonly TeamUsageEntry[];
  /** There are older ones: read again with the id of the last entry as `usageBeforeId`. */
  hasMore: boolean;
}

export interface TeamUsageEntry {
  id: string;
  userId: string | null;
  displayName: string | null;
  boardId: string | null;
  boardName: string | null;
  /** The type of the AI job. */
  jobType: string;
  createdAt: string;
}

export interface TeamCandidate {
  userId: string;
  displayName: string | null;
  email: string;
  availability: 'available' | 'member' | 'pending';
}

interface OfOrganization extends OfAccountScope {
  organizationId: string;
}

/** `requestId` is a UUID that the window creates for one command and repeats when it sends that command again. */
interface TeamCommand extends OfOrganization {
  requestId: string;
}

interface OfTeamProject extends TeamCommand {
  projectId: string;
}

export interface TeamFolderReceipt {
  organizationId: string;
  projectId: string;
  folderId: string;
  name: string;
  /** The command had been carried out before, and this is its first answer. */
  replay: boolean;
}

export interface TeamBoardReceipt {
  boardId: string;
  folderId: string;
  name: string;
  revision: number;
  replay: boolean;
}

export interface TeamFolderDeletion {
  folderId: string;
  /** Its boards are in the team's general folder now. */
  targetFolderId: string;
  movedBoardIds: readonly string[];
  replay: boolean;
}

type FolderAnswer<Receipt> = TeamAnswer<{ receipt: Receipt }>;
/** Every change of the people answers with how things are afterwards. */
type MembershipAnswer = TeamAnswer<{ membership: TeamMembership }>;

export interface TeamOrganizationCalls {
  /** The account becomes the owner. The team begins with one general folder. */
  'team-organization:create-organization': Call<
    OfAccountScope & { requestId: string; name: string },
    TeamAnswer<{ organizationId: string; membership: TeamMembership }>
  >;

  'team-organization:create-folder': Call<OfTeamProject & { name: string }, FolderAnswer<TeamFolderReceipt>>;
  'team-organization:rename-folder': Call<
    OfTeamProject & { folderId: string; name: string },
    FolderAnswer<TeamFolderReceipt>
  >;
  'team-organization:delete-folder': Call<OfTeamProject & { folderId: string }, FolderAnswer<TeamFolderDeletion>>;
  'team-organization:create-board': Call<
    OfTeamProject & { folderId: string; name: string },
    FolderAnswer<TeamBoardReceipt>
  >;
  'team-organization:rename-board': Call<
    OfTeamProject & { boardId: string; folderId: string; expectedRevision: number; name: string },
    FolderAnswer<TeamBoardReceipt>
  >;
  'team-organization:move-board': Call<
    OfTeamProject & { boardId: string; sourceFolderId: string; targetFolderId: string; expectedRevision: number },
    FolderAnswer<TeamBoardReceipt>
  >;
  /** The stars are the account's own. People from outside the team may star a board as well. */
  'team-organization:star-board': Call<
    OfKnownAccount & { boardId: string; starred: boolean },
    TeamAnswer<{ boardId: string; starred: boolean }>
  >;

  /** With both fields, the usage of that team is the page of entries before the named one. */
  'team-organization:read-membership': Call<
    OfAccountScope & ({ usageOrganizationId?: never; usageBeforeId?: never } | UsageQuestion),
    MembershipAnswer
  >;
  'team-organization:search-members': Call<
    OfOrganization & { query: string },
    TeamAnswer<{ candidates: readonly TeamCandidate[] }>
  >;
  'team-organization:invite-member': Call<
    OfOrganization & { role: AssignableTeamRole } & ({ email: string } | { targetUserId: string }),
    MembershipAnswer
  >;
  'team-organization:accept-invite': Call<OfOrganization, MembershipAnswer>;
  'team-organization:update-name': Call<OfOrganization & { name: string }, MembershipAnswer>;
  'team-organization:change-role': Call<
    OfOrganization & { targetUserId: string; role: AssignableTeamRole },
    MembershipAnswer
  >;
  /**
   * Removes a member. With the account's own id it leaves the team; with the id of an invitation, the sender withdraws it
   * or the invited person declines it.
   */
  'team-organization:revoke-member': Call<OfOrganization & { targetUserId: string }, MembershipAnswer>;
  'team-organization:request-owner-transfer': Call<TeamCommand & { targetUserId: string }, MembershipAnswer>;
  /** By the owner, or by the person who was to become it. `requestId` is the one of the transfer. */
  'team-organization:cancel-owner-transfer': Call<TeamCommand, MembershipAnswer>;
  'team-organization:accept-owner-transfer': Call<TeamCommand, MembershipAnswer>;
}

interface UsageQuestion {
  usageOrganizationId: string;
  usageBeforeId: string;
}
