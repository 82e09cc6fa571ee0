/** Letting other people into a board: who may come in, how they are asked, and how a board becomes one for several. */
import type { BoardSharingMode } from '../board/access/boardSharingMode.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount, ProjectRefusal } from './projectAnswers.ts';
import type { TeamExternalEditorCalls } from './teamExternalEditors.ts';

export type Shared<Answer> = ({ success: true } & Answer) | ProjectRefusal;

/** The only one that a board's guests can have. They edit its content; sharing it on stays with the owner. */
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
  boardId: string;
  email: string;
  role: BoardShareRole;
  /** Any ISO time. */
  expiresAt: string;
  /** A UUID that becomes the invitation's id. Sent again, it asks for the same invitation. */
  requestId: string;
}

export interface BoardInviteReceipt {
  /** Only after "pending" somebody has been asked; the others say where things stand instead. */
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
  boardId: string;
  memberUserId: string | null;
  role: BoardShareRole | null;
  expiresAt: string | null;
}

export interface BoardShareInboxItem {
  inviteId: string;
  boardId: string;
  boardName: string;
  ownerUserId: string;
  ownerEmail: string;
  ownerDisplayName: string | null;
  /** At a foreign host; windows show the data address instead. */
  ownerAvatarSourceUrl: string | null;
  ownerAvatarDataUrl: string | null;
  role: BoardShareRole;
  expiresAt: string;
  createdAt: string;
}

export interface BoardInviteResponseReceipt {
  status: 'accepted' | 'declined' | 'access_revoked' | 'expired' | 'invite_not_found' | 'revoked' | 'sharing_disabled';
  inviteId: string;
  boardId: string | null;
  ownerUserId: string | null;
  memberUserId: string;
  role: BoardShareRole | null;
  stateVersion: number | null;
}

interface ShareEntry {
  /** For a membership the invitation that it came from. Every change of the entry names it. */
  sourceInviteId: string;
  memberUserId: string;
  email: string;
  role: BoardShareRole;
  /** Null unless the board is shared and profiles were asked for. */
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
  boardId: string;
  /** The folder and revision that the page holds; another one answers "scope_changed". */
  expectedProjectId: string;
  expectedRevision: number;
  /** True unless it is false. */
  includeProfiles?: boolean;
}

export interface BoardShareAccessReceipt {
  status: 'ready' | 'scope_changed' | 'board_not_found' | 'project_not_found';
  boardId: string;
  boardName: string | null;
  boardRevision: number | null;
  projectId: string | null;
  projectIsDefault: boolean | null;
  /** Everything from here on says something only when the status is "ready". */
  sharingEnabled: boolean;
  sharingMode: BoardSharingMode | null;
  /** Goes with the next change of the mode. */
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
    /** Sharing was asked for; the board's body comes next ("board-share:start-preparation"). */
    | 'preparing'
    | 'board_not_found'
    /** From here on nothing was changed. */
    | 'conflict'
    | 'asset_references_not_ready'
    | 'document_not_ready'
    | 'migration_in_progress'
    | 'solo_private_refused'
    | 'solo_sync_pending';
  boardId: string;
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
  boardId: string;
  memberUserId: string;
  /** Null for an invitation. */
  expectedStateVersion: number | null;
  expectedSourceInviteId: string;
}

export interface BoardAccessRevokeReceipt {
  status: 'revoked' | 'invite_revoked' | 'conflict' | 'board_not_found' | 'invite_not_found' | 'membership_not_found';
  boardId: string;
  memberUserId: string;
  stateVersion: number | null;
}

export interface BoardRoleInput extends OfKnownAccount {
  boardId: string;
  memberUserId: string;
  role: BoardShareRole;
  expectedStateVersion: number;
  expectedSourceInviteId: string;
}

export interface BoardMemberRoleReceipt {
  status: 'updated' | 'unchanged' | 'conflict' | 'board_not_found' | 'membership_not_found';
  boardId: string;
  memberUserId: string;
  role: BoardShareRole | null;
  stateVersion: number | null;
}

/** Bound to the one sign-in that the page saw. */
interface OfSignIn extends OfKnownAccount {
  expectedSessionIncarnation: number;
}

export interface BoardSelfLeaveSnapshot {
  boardId: string;
  ownerUserId: string;
  memberUserId: string;
  status: 'active' | 'revoked';
  sourceInviteId: string;
  stateVersion: number;
  accessOrigin: 'board';
  snapshotDigest: string;
}

/** What the snapshot said, so that exactly the membership is left that the person saw. */
export interface BoardLeaveInput extends OfSignIn {
  boardId: string;
  expectedSourceInviteId: string;
  expectedStateVersion: number;
  expectedSnapshotDigest: string;
}

export interface BoardLeaveReceipt {
  status: 'left' | 'already_left';
  boardId: string;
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
  boardId: string;
  /** For boards of a team only: whom the page wants to know. */
  participantUserIds?: readonly string[];
}

export interface BoardSharePreparationScope extends OfKnownAccount {
  boardId: string;
  projectId: string;
  boardRevision: number;
}

export interface BoardSharePreparationInput extends BoardSharePreparationScope {
  /** A UUID; the same one resumes the same preparation. */
  operationId: string;
  expectedSharingStateVersion: number;
  /** The board of the row whose body the snapshot is. */
  canvasId?: string;
  snapshot: object;
}

interface PreparationReceipt {
  success: true;
  operationId: string;
  boardId: string;
  projectId: string;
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
        /** A whole number of any size. */
        serverStateRevision: string;
      }
  );

export interface BoardShareOperationFailure {
  success: false;
  source: 'board-share-operation';
  error: string;
  errorStage: string;
}

/** `answered` is missing or false when the server said nothing; the last answer holds then. */
export interface SoloEligibilityAnswer {
  success: true;
  answered?: boolean;
  eligible: boolean;
}

/** "refused": nothing was done. "unknown": it may have been; only the sharing state tells. */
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
      boardId: string;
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
      boardId: string;
      settled: boolean;
      sharingMode: string | null;
      compacted: number;
      pending: number;
      /** Only while it is pending. */
      retryAfterMs?: number;
    }
  | SoloFailure;

/** Who is in a board now, apart from the one who asks. Boards with nobody in them are left out. */
export interface BoardPresence {
  boardId: string;
  count: number;
  /** Three at most. */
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
  /** A UUID that the window chose; its notices carry it. */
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
  /** After "resubscribe_required" no more notices come until the window subscribes again. */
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
  boardId: string;
}

export interface BoardShareCalls extends TeamExternalEditorCalls {
  'board-share:list-inbox': Call<OfKnownAccount, Shared<{ inbox: readonly BoardShareInboxItem[] }>>;
  /** 2 to 120 characters of a name or an address. */
  'board-share:search-users': Call<
    OfBoard & { query: string },
    Shared<{ boardId: string; candidates: readonly BoardInviteCandidate[] }>
  >;
  'board-share:list-profiles': Call<
    BoardProfilesInput,
    Shared<{ status: 'ready' | 'board_not_found'; boardId: string; profiles: readonly BoardCollaborationProfile[] }>
  >;
  'board-share:check-team-node-delete': Call<
    OfBoard & { nodeIds: readonly string[] },
    Shared<{ boardId: string; allowed: boolean }>
  >;
  'board-share:get-access': Call<BoardAccessInput, Shared<BoardShareAccessReceipt>>;
  'board-share:create-invite': Call<BoardInviteInput, Shared<BoardInviteReceipt>>;
  'board-share:respond-invite': Call<
    OfKnownAccount & { inviteId: string; accept: boolean },
    Shared<BoardInviteResponseReceipt>
  >;
  'board-share:revoke-access': Call<BoardRevokeInput, Shared<BoardAccessRevokeReceipt>>;
  'board-share:read-self-leave-snapshot': Call<OfSignIn & { boardId: string }, Shared<BoardSelfLeaveSnapshot>>;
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
    OfBoard & { boardRevision: number; canvasId?: string },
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
