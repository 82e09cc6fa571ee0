/**
 * Teams with their members, folders and boards.
 *
 * All calls are processed by the API server. If it rejects a request, the response contains `success: false` and a
 * `TeamRefusalCode`. The call itself rejects, with the code as its message, if the input is invalid
 * ("…_input_invalid"), if another user has signed in ("…_account_changed"), or if the server can't be reached.
 *
 * "board-share:invites-changed" tells windows what to load again: the account's invitations after "changed", the
 * membership and the list of projects after "team_catalog_changed", and only the list after "team_board_name_changed".
 */
import type { FolderId, ProjectId, WorkspaceId } from '../ids.ts';
import type { Call } from './form.ts';
import type { OfAccountScope, OfKnownAccount, ProjectRefusal } from './projectAnswers.ts';

export type TeamRole = 'owner' | 'admin' | 'editor';
export type AssignableTeamRole = Exclude<TeamRole, 'owner'>;

export type TeamAnswer<Done extends object> = ({ success: true } & Done) | ProjectRefusal;

/** The error codes for requests about teams and external editors. */
export type TeamRefusalCode =
  /** The team doesn't exist or the account isn't a member. */
  | 'team_not_found'
  /** Editors can change boards and folders. Only the owner and admins can manage people and delete. */
  | 'team_permission_denied'
  | 'team_project_not_found'
  | 'team_folder_not_found'
  /** The general folder can't be deleted. */
  | 'team_folder_default'
  | 'team_board_not_found'
  /** Somebody else has renamed or moved the board since `expectedRevision`. */
  | 'team_board_stale'
  /** The name is empty, longer than 120 UTF-16 code units, or contains control characters. */
  | 'team_name_invalid'
  /** The request id has already been used for another command. */
  | 'team_request_reused'
  /** The person is already a member or can already edit the board. */
  | 'team_member_exists'
  | 'team_member_not_found'
  /** There is no confirmed account with this id. The person can still be invited by e-mail address. */
  | 'team_invitee_unavailable'
  | 'team_invite_not_found'
  /** The account has boards of this team open as an external editor. They have to be closed before joining the team. */
  | 'team_invite_board_close_required'
  /** The owner can't leave, be removed or get another role until somebody else has accepted the ownership. */
  | 'team_owner_fixed'
  | 'team_transfer_not_found'
  | 'team_external_access_not_found';

/** The people of the account's teams, as shown in the panel and the team settings. */
export interface TeamMembership {
  /** Oldest first. Several teams can have the same name, so use `organizationId` to distinguish them. */
  organizations: readonly TeamOrganization[];
  /** Pending invitations of the account. */
  invitations: readonly TeamInvitation[];
}

export interface TeamOrganization {
  organizationId: string;
  name: string;
  /** The role of the signed-in account. */
  role: TeamRole;
  createdAt: string;
  /** The project in which new folders are created. */
  projectId: WorkspaceId;
  /** The owner comes first, then the others by name. */
  members: readonly TeamMember[];
  /** Empty for editors. */
  sentInvitations: readonly SentTeamInvitation[];
  /** Only visible to the owner and the designated new owner. */
  ownerTransfer: TeamOwnerTransfer | null;
  /** Empty for editors. */
  usage: TeamUsagePage;
}

export interface TeamMember {
  userId: string;
  displayName: string | null;
  /** Null if the account is being deleted. */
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

/** What members of the team have created with AI, newest first, 50 entries per page. */
export interface TeamUsagePage {
  entries: readonly TeamUsageEntry[];
  /** There are older entries. To load them, send the id of the last entry as `usageBeforeId`. */
  hasMore: boolean;
}

export interface TeamUsageEntry {
  id: string;
  userId: string | null;
  displayName: string | null;
  boardId: ProjectId | null;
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

/** `requestId` is a UUID that the window generates for each command. Use the same one to repeat a command. */
interface TeamCommand extends OfOrganization {
  requestId: string;
}

interface OfTeamProject extends TeamCommand {
  projectId: WorkspaceId;
}

export interface TeamFolderReceipt {
  organizationId: string;
  projectId: WorkspaceId;
  folderId: FolderId;
  name: string;
  /** True if the command had already been executed. The response is that of the first execution. */
  replay: boolean;
}

export interface TeamBoardReceipt {
  boardId: ProjectId;
  folderId: FolderId;
  name: string;
  revision: number;
  replay: boolean;
}

export interface TeamFolderDeletion {
  folderId: FolderId;
  /** The team's general folder, which now contains the boards. */
  targetFolderId: FolderId;
  movedBoardIds: readonly string[];
  replay: boolean;
}

type FolderAnswer<Receipt> = TeamAnswer<{ receipt: Receipt }>;
/** All changes of members return the updated membership. */
type MembershipAnswer = TeamAnswer<{ membership: TeamMembership }>;

export interface TeamOrganizationCalls {
  /** Creates a team with one general folder. The account becomes its owner. */
  'team-organization:create-organization': Call<
    OfAccountScope & { requestId: string; name: string },
    TeamAnswer<{ organizationId: string; membership: TeamMembership }>
  >;

  'team-organization:create-folder': Call<OfTeamProject & { name: string }, FolderAnswer<TeamFolderReceipt>>;
  'team-organization:rename-folder': Call<
    OfTeamProject & { folderId: FolderId; name: string },
    FolderAnswer<TeamFolderReceipt>
  >;
  'team-organization:delete-folder': Call<OfTeamProject & { folderId: FolderId }, FolderAnswer<TeamFolderDeletion>>;
  'team-organization:create-board': Call<
    OfTeamProject & { folderId: FolderId; name: string },
    FolderAnswer<TeamBoardReceipt>
  >;
  'team-organization:rename-board': Call<
    OfTeamProject & { boardId: ProjectId; folderId: FolderId; expectedRevision: number; name: string },
    FolderAnswer<TeamBoardReceipt>
  >;
  'team-organization:move-board': Call<
    OfTeamProject & {
      boardId: ProjectId;
      sourceFolderId: FolderId;
      targetFolderId: FolderId;
      expectedRevision: number;
    },
    FolderAnswer<TeamBoardReceipt>
  >;
  /** Each account has its own stars. External editors can star boards as well. */
  'team-organization:star-board': Call<
    OfKnownAccount & { boardId: ProjectId; starred: boolean },
    TeamAnswer<{ boardId: ProjectId; starred: boolean }>
  >;

  /** With both fields, returns the usage entries of that team before the given entry. */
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
   * Removes a member. With the account's own id, it leaves the team. With the id of an invitation, the sender revokes
   * it or the invited person declines it.
   */
  'team-organization:revoke-member': Call<OfOrganization & { targetUserId: string }, MembershipAnswer>;
  'team-organization:request-owner-transfer': Call<TeamCommand & { targetUserId: string }, MembershipAnswer>;
  /** Can be called by the owner or the designated new owner. `requestId` is that of the transfer. */
  'team-organization:cancel-owner-transfer': Call<TeamCommand, MembershipAnswer>;
  'team-organization:accept-owner-transfer': Call<TeamCommand, MembershipAnswer>;
}

interface UsageQuestion {
  usageOrganizationId: string;
  usageBeforeId: string;
}
