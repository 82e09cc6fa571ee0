import type { ProjectId } from '../ids.ts';
import type { Call } from './form.ts';

export type LinkInviteTarget =
  { targetKind: 'board'; boardId: ProjectId } | { targetKind: 'team'; organizationId: string };

/** An invitation as shown to people who manage the board or team. */
export interface LinkInvite {
  inviteId: string;
  email: string;
  /** Null for a board. */
  role: 'admin' | 'editor' | null;
  status: 'pending' | 'accepted' | 'expired';
  createdAt: string;
  expiresAt: string;
}

/** An invitation as shown to the invited person. */
export interface InspectedLinkInvite {
  target: LinkInviteTarget;
  /** The name of the board or team. Empty if the invitation has ended and the account has no access. */
  name: string;
  invitedBy: string;
  /** The address that was invited. */
  email: string;
  isForThisAccount: boolean;
  status: 'pending' | 'accepted' | 'expired' | 'revoked';
  expiresAt: string;
}

interface Scoped {
  expectedUserId: string;
  expectedAccountScope: { userId: string | null; generation: number };
}
type Answer<Result> = ({ success: true } & Result) | { success: false; error: string };

export interface LinkInviteCalls {
  /** `link` opens a page that starts the program. It is also sent by e-mail, unless `isMailed` is false, and can't be retrieved again. */
  'link-invite:create': Call<
    Scoped & LinkInviteTarget & { email: string; role?: 'admin' | 'editor' },
    Answer<{ invite: LinkInvite; link: string; isMailed?: boolean }>
  >;
  'link-invite:list': Call<Scoped & LinkInviteTarget, Answer<{ invites: LinkInvite[] }>>;
  'link-invite:revoke': Call<Scoped & { inviteId: string }, Answer<object>>;
  'link-invite:inspect': Call<Scoped & { token: string }, Answer<{ invite: InspectedLinkInvite }>>;
  'link-invite:accept': Call<Scoped & { token: string }, Answer<{ target: LinkInviteTarget }>>;
  'link-invite:peek-pending': Call<void, { token: string | null }>;
  'link-invite:clear-pending': Call<{ token?: string }, { success: boolean }>;
}

export interface LinkInviteEvents {
  'link-invite:opened': unknown;
}
