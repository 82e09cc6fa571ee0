/**
 * People outside of a team who may edit one of its boards. The channels belong to the group "board-share". Responses
 * and errors are described in `teamOrganization.ts`.
 */
import type { ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type { OfAccountScope } from './projectAnswers.ts';
import type { TeamAnswer } from './teamOrganization.ts';

export interface TeamExternalInvitation {
  accessId: string;
  boardId: ProjectId;
  boardName: string;
  organizationName: string;
  invitedByName: string | null;
  createdAt: string;
  expiresAt: string;
}

export interface TeamExternalAccess {
  accessId: string;
  status: 'pending' | 'active';
  /** Null until the person has accepted the invitation. */
  userId: string | null;
  displayName: string | null;
  email: string | null;
  createdAt: string;
  /** Null for an active editor. */
  expiresAt: string | null;
}

interface OfAccess extends OfAccountScope {
  accessId: string;
  requestId: string;
}

export interface TeamExternalEditorCalls {
  'board-share:team-external-list-inbox': Call<
    OfAccountScope,
    TeamAnswer<{ invitations: readonly TeamExternalInvitation[] }>
  >;
  'board-share:team-external-list-access': Call<
    OfAccountScope & { boardId: ProjectId },
    TeamAnswer<{ boardId: ProjectId; canManage: boolean; access: readonly TeamExternalAccess[] }>
  >;
  /**
   * Without a request id, repeating the call creates a second invitation, which the server rejects while the first one
   * is pending.
   */
  'board-share:team-external-invite': Call<
    OfAccountScope & { boardId: ProjectId; email: string; requestId?: string },
    TeamAnswer<{ accessId: string; boardId: ProjectId; replay: boolean }>
  >;
  /** Any value except true declines the invitation. */
  'board-share:team-external-respond': Call<
    OfAccess & { accept: boolean },
    TeamAnswer<{ accessId: string; boardId: ProjectId; status: 'accepted' | 'declined'; replay: boolean }>
  >;
  /** Revokes the access or the invitation. External editors can also end their own access. */
  'board-share:team-external-revoke': Call<
    OfAccess,
    TeamAnswer<{ accessId: string; boardId: ProjectId; replay: boolean }>
  >;
}
