/** Sharing a whole folder with other people, who can edit everything in it. */
import type { FolderId } from '../ids.ts';
import type { CandidateAvailability, CandidateMatch, Shared } from './boardShare.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount } from './projectAnswers.ts';

export type ProjectShareRole = 'editor';

export interface ProjectShareCandidate {
  candidateUserId: string;
  displayName: string;
  emailLabel: string;
  matchKind: CandidateMatch;
  availability: CandidateAvailability;
}

interface ProjectPerson {
  userId: string;
  displayName: string;
  emailLabel: string;
  activityAt: string;
  avatarDataUrl: string | null;
}

/** Every change of a member must contain `inviteId` and `stateVersion`. */
export type ProjectShareMember = ProjectPerson &
  (
    | { memberKind: 'owner'; role: null; status: 'active'; inviteId: null; stateVersion: null }
    | { memberKind: 'member'; role: ProjectShareRole; status: 'active'; inviteId: string; stateVersion: number }
    | { memberKind: 'invite'; role: ProjectShareRole; status: 'pending'; inviteId: string; stateVersion: null }
  );

export interface ProjectShareProfile {
  userId: string;
  displayName: string;
  avatarDataUrl: string | null;
}

export interface ProjectShareInvite {
  inviteId: string;
  projectId: FolderId;
  projectName: string;
  ownerUserId: string;
  ownerDisplayName: string;
  ownerEmailLabel: string;
  role: ProjectShareRole;
  /** May be in the past. */
  expiresAt: string;
  createdAt: string;
}

interface OfProject extends OfKnownAccount {
  projectId: FolderId;
}

export interface ProjectInviteInput extends OfProject {
  inviteeUserId: string;
  role: ProjectShareRole;
  /**
   * A UUID that becomes the id of the invitation. Repeating a request with the same id doesn't create a second
   * invitation.
   */
  requestId: string;
  expiresAt: string;
}

export interface ProjectInviteReceipt {
  status:
    | 'pending'
    | 'accepted'
    | 'declined'
    | 'expired'
    | 'revoked'
    | 'member'
    | 'project_not_found'
    | 'invitee_unavailable';
  inviteId: string | null;
  projectId: FolderId;
  inviteeUserId: string | null;
  role: ProjectShareRole | null;
  expiresAt: string | null;
}

export interface ProjectInviteResponseReceipt {
  status: 'accepted' | 'already_member' | 'declined' | 'expired' | 'invite_not_found' | 'revoked' | 'access_revoked';
  inviteId: string;
  projectId: FolderId | null;
  ownerUserId: string | null;
  memberUserId: string;
  role: ProjectShareRole | null;
  stateVersion: number | null;
}

/** Contains either the invitation id and version of a membership, or a pending invitation, but not both. */
export interface ProjectRevokeInput extends OfProject {
  targetUserId: string;
  expectedMembershipSourceInviteId?: string | null;
  expectedMembershipVersion?: number | null;
  expectedPendingInviteId?: string | null;
}

export interface ProjectRevokeReceipt {
  status: 'revoked' | 'invite_revoked' | 'conflict' | 'invite_not_found' | 'membership_not_found' | 'project_not_found';
  projectId: FolderId;
  targetUserId: string;
  revokedInviteCount: number;
  stateVersion: number | null;
}

export interface ProjectLeaveReceipt {
  status: 'left' | 'conflict' | 'membership_not_found' | 'owner_cannot_leave' | 'project_not_found';
  projectId: FolderId;
  ownerUserId: string | null;
  memberUserId: string;
  stateVersion: number | null;
}

export interface ProjectRoleReceipt {
  status: 'updated' | 'unchanged' | 'conflict' | 'membership_not_found' | 'project_not_found';
  projectId: FolderId;
  targetUserId: string;
  role: ProjectShareRole | null;
  stateVersion: number | null;
}

interface ExpectedMembership {
  expectedSourceInviteId: string;
  expectedStateVersion: number;
}

export type FolderMembership = ExpectedMembership & { projectId: FolderId };

export interface ProjectShareProfiles {
  status: 'ready' | 'project_not_found';
  projectId: FolderId;
  profiles: readonly ProjectShareProfile[];
  /** Needed to leave the folder. Missing if the server didn't return it. */
  ownMembership?: ExpectedMembership;
}

export interface ProjectShareCalls {
  /** `query` needs at least three characters, or two Korean syllables, and no spaces at the ends. */
  'project-share:search-users': Call<
    OfProject & { query: string; limit?: number },
    Shared<{ projectId: FolderId; candidates: readonly ProjectShareCandidate[] }>
  >;
  'project-share:list-inbox': Call<OfKnownAccount, Shared<{ inbox: readonly ProjectShareInvite[] }>>;
  /** Only for the owner, who is listed first. */
  'project-share:list-members': Call<
    OfProject,
    Shared<{ status: 'ready' | 'project_not_found'; projectId: FolderId; members: readonly ProjectShareMember[] }>
  >;
  /** Available to all members of the folder. */
  'project-share:list-profiles': Call<OfProject, Shared<ProjectShareProfiles>>;
  'project-share:create-invite': Call<ProjectInviteInput, Shared<ProjectInviteReceipt>>;
  'project-share:respond-invite': Call<
    OfKnownAccount & { inviteId: string; accept: boolean },
    Shared<ProjectInviteResponseReceipt>
  >;
  'project-share:leave-access': Call<OfProject & ExpectedMembership, Shared<ProjectLeaveReceipt>>;
  'project-share:revoke-access': Call<ProjectRevokeInput, Shared<ProjectRevokeReceipt>>;
  'project-share:update-role': Call<
    OfProject & ExpectedMembership & { targetUserId: string; role: ProjectShareRole },
    Shared<ProjectRoleReceipt>
  >;
}
