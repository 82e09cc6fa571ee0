/** Sharing a board with other people: members, invitations, and converting a private board into a shared one. */

import type { BoardSharingMode } from '../board/access/boardSharingMode.ts';
import type { BoardId, FolderId, ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount, ProjectRefusal } from './projectAnswers.ts';
import type { TeamExternalEditorCalls } from './teamExternalEditors.ts';

export type Shared<Answer> = ({ success: true } & Answer) | ProjectRefusal;

/**
 * The only role for people with whom a board is shared. They can edit the content; only the owner can share the board.
 */
export type BoardShareRole = 'reviewer';
export type CandidateMatch = 'exact_email' | 'exact_name' | 'email_prefix' | 'name_prefix';
export type CandidateAvailability = 'available' | 'member' | 'pending';

export interface BoardInviteCandidate {
  candidateUserId: string;
  displayName: string | null;
  email: string;
  avatarDataUrl: string | null;
  matchKind: CandidateMatch;
  availability: CandidateAvailability;
}

export interface BoardInviteInput extends OfKnownAccount {
  boardId: ProjectId;
  email: string;
  role: BoardShareRole;
  /** An ISO 8601 time. */
  expiresAt: string;
  /**
   * A UUID that becomes the id of the invitation. Repeating a request with the same id doesn't create a second
   * invitation.
   */
  requestId: string;
}

export interface BoardInviteReceipt {
  /** An invitation was sent only if the status is "pending". The other values describe why not. */
  status:
    | 'pending'
    | 'accepted'
    | 'declined'
    | 'expired'
    | 'revoked'
    | 'already_member'
    | 'board_not_found'
    | 'invitee_unavailable'
    | 'sharing_disabled';
  inviteId: string | null;
  boardId: ProjectId;
  memberUserId: string | null;
  role: BoardShareRole | null;
  expiresAt: string | null;
}

export interface BoardShareInboxItem {
  inviteId: string;
  boardId: ProjectId;
  boardName: string;
  ownerUserId: string;
  ownerEmail: string;
  ownerDisplayName: string | null;
  /** An address on another server, which windows must not load. They show the data URL instead. */
  ownerAvatarSourceUrl: string | null;
  ownerAvatarDataUrl: string | null;
  role: BoardShareRole;
  expiresAt: string;
  createdAt: string;
}

export interface BoardInviteResponseReceipt {
  status: 'accepted' | 'declined' | 'access_revoked' | 'expired' | 'invite_not_found' | 'revoked' | 'sharing_disabled';
  inviteId: string;
  boardId: ProjectId | null;
  ownerUserId: string | null;
  memberUserId: string;
  role: BoardShareRole | null;
  stateVersion: number | null;
}

interface ShareEntry {
  /** The invitation from which the membership was created. Every change must contain it. */
  sourceInviteId: string;
  memberUserId: string;
  email: string;
  role: BoardShareRole;
  /** Null unless the board is shared and profiles were requested. */
  displayName: string | null;
  avatarDataUrl: string | null;
}

export interface PendingBoardInvite extends ShareEntry {
  memberKind: 'invite';
  status: 'pending';
  stateVersion: null;
  expiresAt: string;
  createdAt: string;
  updatedAt: string | null;
}

export interface BoardMembership extends ShareEntry {
  memberKind: 'membership';
  status: 'active';
  stateVersion: number;
  expiresAt: string | null;
  createdAt: string | null;
  updatedAt: string;
}

export interface BoardAccessInput extends OfKnownAccount {
  boardId: ProjectId;
  /** The folder and revision that the page knows. If they are outdated, the status is "scope_changed". */
  expectedProjectId: string;
  expectedRevision: number;
  /** Defaults to true. */
  includeProfiles?: boolean;
}

export interface BoardShareAccessReceipt {
  status: 'ready' | 'scope_changed' | 'board_not_found' | 'project_not_found';
  boardId: ProjectId;
  boardName: string | null;
  boardRevision: number | null;
  projectId: FolderId | null;
  projectIsDefault: boolean | null;
  /** The following fields are only valid if the status is "ready". */
  sharingEnabled: boolean;
  sharingMode: BoardSharingMode | null;
  /** Must be sent with the next change of the sharing mode. */
  sharingStateVersion: number | null;
  documentReady: boolean;
  assetReferencesReady: boolean;
  preparationRequired: boolean;
  pending: readonly PendingBoardInvite[];
  members: readonly BoardMembership[];
}

export interface BoardSharingModeReceipt {
  status:
    | 'updated'
    | 'unchanged'
    | 'private'
    | 'shared'
    /** Sharing was requested. Next, the content has to be sent ("board-share:start-preparation"). */
    | 'preparing'
    | 'board_not_found'
    /** With the following values, nothing has been changed. */
    | 'conflict'
    | 'asset_references_not_ready'
    | 'document_not_ready'
    | 'migration_in_progress'
    | 'solo_private_refused'
    | 'solo_sync_pending';
  boardId: ProjectId;
  sharingMode: BoardSharingMode | null;
  sharingEnabled: boolean;
  preparationRequired: boolean;
  documentReady: boolean;
  assetReferencesReady: boolean;
  revokedInviteCount: number;
  revokedMemberCount: number;
  sharingStateVersion: number | null;
}

export interface BoardRevokeInput extends OfKnownAccount {
  boardId: ProjectId;
  memberUserId: string;
  /** Null for an invitation. */
  expectedStateVersion: number | null;
  expectedSourceInviteId: string;
}

export interface BoardAccessRevokeReceipt {
  status: 'revoked' | 'invite_revoked' | 'conflict' | 'board_not_found' | 'invite_not_found' | 'membership_not_found';
  boardId: ProjectId;
  memberUserId: string;
  stateVersion: number | null;
}

export interface BoardRoleInput extends OfKnownAccount {
  boardId: ProjectId;
  memberUserId: string;
  role: BoardShareRole;
  expectedStateVersion: number;
  expectedSourceInviteId: string;
}

export interface BoardMemberRoleReceipt {
  status: 'updated' | 'unchanged' | 'conflict' | 'board_not_found' | 'membership_not_found';
  boardId: ProjectId;
  memberUserId: string;
  role: BoardShareRole | null;
  stateVersion: number | null;
}

/** The sign-in that the page knows. The request is rejected if the user has signed in again since. */
interface OfSignIn extends OfKnownAccount {
  expectedSessionIncarnation: number;
}

export interface BoardSelfLeaveSnapshot {
  boardId: ProjectId;
  ownerUserId: string;
  memberUserId: string;
  status: 'active' | 'revoked';
  sourceInviteId: string;
  stateVersion: number;
  accessOrigin: 'board';
  snapshotDigest: string;
}

/** The fields of the snapshot, so that the user leaves exactly the membership that was shown. */
export interface BoardLeaveInput extends OfSignIn {
  boardId: ProjectId;
  expectedSourceInviteId: string;
  expectedStateVersion: number;
  expectedSnapshotDigest: string;
}

export interface BoardLeaveReceipt {
  status: 'left' | 'already_left';
  boardId: ProjectId;
  ownerUserId: string;
  memberUserId: string;
  stateVersion: number;
  durablePostRead: true;
  snapshotDigest: string;
}

export interface BoardCollaborationProfile {
  userId: string;
  displayName: string | null;
  email: string | null;
  avatarDataUrl: string | null;
  relation: 'owner' | 'active_board_member' | 'outbound_pending_invite' | 'active_team_board_participant';
}

export interface BoardProfilesInput extends OfKnownAccount {
  boardId: ProjectId;
  /** Only for team boards: the people whose profiles the page needs. */
  participantUserIds?: readonly string[];
}

export interface BoardSharePreparationScope extends OfKnownAccount {
  boardId: ProjectId;
  projectId: FolderId;
  boardRevision: number;
}

export interface BoardSharePreparationInput extends BoardSharePreparationScope {
  /** A UUID. Use the same one again to resume the preparation. */
  operationId: string;
  expectedSharingStateVersion: number;
  /** The canvas whose content is sent. */
  canvasId?: BoardId;
  snapshot: object;
}

interface PreparationReceipt {
  success: true;
  operationId: string;
  boardId: ProjectId;
  projectId: FolderId;
  expectedBoardRevision: number;
  boardRevision: number;
  documentReady: boolean;
  resumable: boolean;
}

export type BoardSharePreparationReceipt = PreparationReceipt &
  (
    | { phase: 'requested' | 'document_bootstrap' | 'unavailable' }
    | { phase: 'failed'; errorStage: string; errorCode: string }
    | {
        phase: 'complete';
        sharingMode: 'shared';
        documentReady: true;
        documentId: string;
        sharingStateVersion: number;
        boardUpdatedAt: string;
        serverUpdatedAt: string;
        /** An integer as a string, because it can exceed the range of numbers. */
        serverStateRevision: string;
      }
  );

export interface BoardShareOperationFailure {
  success: false;
  source: 'board-share-operation';
  error: string;
  errorStage: string;
}

/** If `answered` isn't true, the server didn't respond and the previous result is still valid. */
export interface SoloEligibilityAnswer {
  success: true;
  answered?: boolean;
  eligible: boolean;
}

/**
 * "refused" means that nothing was changed. With "unknown", the board may have been changed; read the sharing state to
 * find out.
 */
export interface SoloFailure {
  success: false;
  outcome: 'refused' | 'unknown';
  error: string;
  httpStatus: number | null;
  details?: Record<string, unknown>;
}

export type SoloMigrationAnswer =
  | {
      success: true;
      outcome: 'moved';
      status: 'migrated' | 'already_solo';
      boardId: ProjectId;
      sharingMode: 'solo';
      sharingStateVersion: number;
      boardRevision: number;
      documentSeeded: boolean;
    }
  | SoloFailure;

export type SoloSettleAnswer =
  | {
      success: true;
      outcome: 'settled' | 'pending';
      boardId: ProjectId;
      settled: boolean;
      sharingMode: string | null;
      compacted: number;
      pending: number;
      /** Only set while the status is pending. */
      retryAfterMs?: number;
    }
  | SoloFailure;

/** The people who have a board open, without the current user. Boards that nobody has open are omitted. */
export interface BoardPresence {
  boardId: ProjectId;
  count: number;
  /** Up to three of them. */
  userIds: readonly string[];
}

export interface BoardPresenceSummary {
  success: true;
  presenceKnown: boolean;
  boards: readonly BoardPresence[];
}

export interface PresenceFailure {
  success: false;
  source: 'board-presence';
  error: string;
}

export interface InviteSubscription extends OfKnownAccount {
  /** A UUID that the window generates. It is part of every notification. */
  subscriptionId: string;
}

export type RealtimeSubscribeResult =
  | { success: true; status: 'subscribed'; error: null; subscriptionId: string }
  | { success: true; status: 'unsubscribed' | 'not_subscribed'; error: null }
  | {
      success: false;
      status: 'invalid' | 'auth_unavailable' | 'account_mismatch' | 'channel_error' | 'timed_out' | 'cancelled';
      error: string;
    };

export interface BoardInvitesChangedEvent {
  /** After "resubscribe_required", there are no more notifications until the window subscribes again. */
  reason:
    | 'changed'
    | 'team_catalog_changed'
    | 'personal_catalog_changed'
    | 'team_board_name_changed'
    | 'resubscribe_required';
  sequence: number;
  subscriptionId: string;
}

interface OfBoard extends OfKnownAccount {
  boardId: ProjectId;
}

export interface BoardShareCalls extends TeamExternalEditorCalls {
  'board-share:list-inbox': Call<OfKnownAccount, Shared<{ inbox: readonly BoardShareInboxItem[] }>>;
  /** `query` must have 2 to 120 characters of a name or e-mail address. */
  'board-share:search-users': Call<
    OfBoard & { query: string },
    Shared<{ boardId: ProjectId; candidates: readonly BoardInviteCandidate[] }>
  >;
  'board-share:list-profiles': Call<
    BoardProfilesInput,
    Shared<{ status: 'ready' | 'board_not_found'; boardId: ProjectId; profiles: readonly BoardCollaborationProfile[] }>
  >;
  'board-share:check-team-node-delete': Call<
    OfBoard & { nodeIds: readonly string[] },
    Shared<{ boardId: ProjectId; allowed: boolean }>
  >;
  'board-share:get-access': Call<BoardAccessInput, Shared<BoardShareAccessReceipt>>;
  'board-share:create-invite': Call<BoardInviteInput, Shared<BoardInviteReceipt>>;
  'board-share:respond-invite': Call<
    OfKnownAccount & { inviteId: string; accept: boolean },
    Shared<BoardInviteResponseReceipt>
  >;
  'board-share:revoke-access': Call<BoardRevokeInput, Shared<BoardAccessRevokeReceipt>>;
  'board-share:read-self-leave-snapshot': Call<OfSignIn & { boardId: ProjectId }, Shared<BoardSelfLeaveSnapshot>>;
  'board-share:leave-access': Call<BoardLeaveInput, Shared<BoardLeaveReceipt>>;
  'board-share:update-role': Call<BoardRoleInput, Shared<BoardMemberRoleReceipt>>;
  'board-share:set-mode': Call<
    OfBoard & { mode: 'private' | 'shared'; expectedStateVersion: number },
    Shared<BoardSharingModeReceipt>
  >;
  'board-share:start-preparation': Call<
    BoardSharePreparationInput,
    BoardSharePreparationReceipt | BoardShareOperationFailure | ProjectRefusal
  >;
  'board-share:get-preparation-status': Call<
    BoardSharePreparationScope & { operationId?: string | null },
    BoardSharePreparationReceipt | BoardShareOperationFailure | ProjectRefusal
  >;
  'board-share:solo-eligibility': Call<OfKnownAccount, SoloEligibilityAnswer | ProjectRefusal>;
  'board-share:solo-migrate': Call<
    OfBoard & { boardRevision: number; canvasId?: BoardId },
    SoloMigrationAnswer | ProjectRefusal
  >;
  'board-share:solo-settle': Call<OfBoard, SoloSettleAnswer | ProjectRefusal>;
  'board-share:subscribe-invites': Call<InviteSubscription, RealtimeSubscribeResult | ProjectRefusal>;
  'board-share:unsubscribe-invites': Call<InviteSubscription, RealtimeSubscribeResult | ProjectRefusal>;
  'board-share:presence-summary': Call<
    OfKnownAccount & { boardIds: readonly string[] },
    BoardPresenceSummary | PresenceFailure | ProjectRefusal
  >;
}

export interface BoardShareEvents {
  'board-share:invites-changed': BoardInvitesChangedEvent;
}
