/** The pending invitations of the account. */

import { createStore } from 'zustand/vanilla';
import type { BoardShareInboxItem } from '../../../shared/channels/boardShare.ts';
import type { ProjectShareInvite } from '../../../shared/channels/projectShare.ts';
import type { TeamMembership } from '../../../shared/channels/teamOrganization.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import {
  captureAccountScope,
  currentExpectedUserId,
  type InvokeMain,
  invokeMain,
  isAccountScopeCurrent,
  isFlagOn,
} from '../../bridge/index.ts';
import { confirmed, requireUserId } from '../actions/actionParts.ts';
import { accountOfCommand, createRequestIds } from '../teams/teamCommands.ts';
import type { TeamMembershipStore } from '../teams/teamMembership.ts';

export interface Invitation {
  /**
   * An invite id, a transfer request id or a team access id, depending on the kind. `send` hands
   * it back to the matching request.
   */
  id: string;
  /** A project, a folder with all that is in it, a team, one project of a team, or the ownership of a team. */
  kind: 'project' | 'folder' | 'team' | 'teamProject' | 'ownership';
  /** The name that the owner gave to the shared item. */
  name: string;
  boardId: ProjectId | null;
  /**
   * Set for teams and ownership transfers only, because just these two are answered through the
   * team store.
   */
  organizationId: string | null;
  owner: { name: string; email: string; picture: string | null };
  /** Null for an ownership transfer, which is valid until the owner cancels it. */
  expiresAt: string | null;
}

export interface Inbox {
  /**
   * "failed" means that nothing can be shown. If only some lists fail, the status can still be
   * "ready".
   */
  status: 'loading' | 'failed' | 'ready';
  invitations: readonly Invitation[];
}

export type InvitationAnswer = 'accepted' | 'declined' | 'expired' | 'gone';

/**
 * Maps the status words of all the answering requests to what the user is told. Somebody who is
 * already a member gets the same result as after accepting.
 */
const ANSWERS: Readonly<Record<string, InvitationAnswer>> = {
  accepted: 'accepted',
  already_member: 'accepted',
  declined: 'declined',
  expired: 'expired',
};

/** The invitation was withdrawn, or answered in another window. */
const GONE: readonly string[] = ['team_invite_not_found', 'team_transfer_not_found', 'team_not_found'];

/** The kinds of invitations in each of the lists that `read` requests. */
const KINDS: readonly (readonly Invitation['kind'][])[] = [
  ['project'],
  ['folder'],
  ['team', 'ownership'],
  ['teamProject'],
];

const NOTHING_YET: Inbox = { status: 'loading', invitations: [] };

export function createInvitations({
  invoke = invokeMain,
  teams,
}: {
  invoke?: InvokeMain;
  teams: Pick<TeamMembershipStore, 'read' | 'accept' | 'remove' | 'acceptOwnerTransfer' | 'cancelOwnerTransfer'>;
}) {
  const inbox = createStore<Inbox>(() => NOTHING_YET);
  const sendOnce = createRequestIds();
  // Number of the newest read. `respond` raises it too, which makes the result of a read that is
  // still running worthless.
  let lastRead = 0;

  // Loads the four lists in parallel and replaces the inbox in one step. A failing list doesn't
  // reject the call: it is logged, and its earlier entries stay.
  async function read(): Promise<void> {
    const scope = captureAccountScope();
    const question = { expectedUserId: currentExpectedUserId() ?? '' };
    lastRead += 1;
    const own = lastRead;
    // False once another read or an answer has started a new number, or the account has changed.
    // An older result would otherwise overwrite newer state.
    const isNewest = () => own === lastRead && isAccountScopeCurrent(scope);
    const { expectedUserId } = question;
    // The order must match KINDS, since the position of a failed request selects which kinds are
    // kept from the earlier inbox.
    const answers = await Promise.allSettled([
      invoke('board-share:list-inbox', question).then((answer) => confirmed(answer).inbox.map(projectInvitation)),
      invoke('project-share:list-inbox', question).then((answer) => confirmed(answer).inbox.map(folderInvitation)),
      teams.read().then((membership) => teamInvitations(membership, expectedUserId)),
      readTeamProjectInvitations(invoke),
    ]);
    if (!isNewest()) return;
    const failures = answers.filter((answer) => answer.status === 'rejected');
    for (const { reason } of failures) console.warn('[invitations] a list could not be read:', messageOf(reason));
    // Taken after the wait, so that the entries kept for a failed list are the current ones.
    const held = inbox.getState();
    // The lists come from different servers. If one fails, show what it contained before, and the others.
    const invitations = answers.flatMap((answer, list) =>
      answer.status === 'fulfilled' ? answer.value : held.invitations.filter(({ kind }) => KINDS[list]?.includes(kind)),
    );
    // An empty result counts as known only if every list answered or the inbox was ready before.
    // On a first read with one failure and three empty lists, the status is "failed", because an
    // invitation could be in the list that is missing.
    const isKnown = failures.length === 0 || invitations.length > 0 || held.status === 'ready';
    inbox.setState({ status: isKnown ? 'ready' : 'failed', invitations });
  }

  // Sends the answer through the channel or team operation for its kind, and returns a status that
  // `respond` looks up in ANSWERS. Rejects if the request fails or the team change is not
  // confirmed.
  async function send({ id: inviteId, kind, organizationId }: Invitation, accept: boolean): Promise<string> {
    if (kind === 'project' || kind === 'folder') {
      const channel = kind === 'project' ? 'board-share:respond-invite' : 'project-share:respond-invite';
      return confirmed(await invoke(channel, { expectedUserId: requireUserId(), inviteId, accept })).status;
    }
    if (kind === 'teamProject') {
      // The key contains the choice as well as the id, so accepting and declining the same
      // invitation are different commands.
      const answer = await sendOnce([inviteId, accept], (requestId) =>
        invoke('board-share:team-external-respond', { ...accountOfCommand(), accessId: inviteId, requestId, accept }),
      );
      return confirmed(answer).status;
    }
    const team = organizationId ?? '';
    // Only the function of the matching kind is called. Declining a team invitation goes through
    // `remove`, and declining an ownership transfer cancels it.
    const change = {
      team: () => (accept ? teams.accept(team) : teams.remove(team, inviteId)),
      ownership: () => (accept ? teams.acceptOwnerTransfer(team, inviteId) : teams.cancelOwnerTransfer(team, inviteId)),
    }[kind];
    // The team operations report success as a truthy value instead of a status. This code is not
    // in GONE, so `respond` rejects and the invitation stays in the list.
    if (!(await change())) throw codedError('team_change_pending');
    return accept ? 'accepted' : 'declined';
  }

  return {
    inbox,
    read,
    // Answers one invitation and removes it from the inbox. Errors with a code in GONE count as an
    // answer; any other error is passed on and leaves the inbox unchanged.
    async respond(invitation: Invitation, accept: boolean): Promise<InvitationAnswer> {
      const { id: inviteId } = invitation;
      const status = await send(invitation, accept).catch((error) => {
        if (!GONE.includes(codeOf(error) ?? '')) throw error;
        return 'gone';
      });
      // Any answer of the server settles the invitation. An earlier list would show it again.
      lastRead += 1;
      const invitations = inbox.getState().invitations.filter(({ id }) => id !== inviteId);
      // Zustand merges this into the state, so the status stays as it was.
      inbox.setState({ invitations });
      // "gone" from the catch above has no entry in ANSWERS and gets here through the fallback, as
      // does any status that is not listed.
      return ANSWERS[status] ?? 'gone';
    },
  };
}

function projectInvitation(item: BoardShareInboxItem): Invitation {
  return {
    id: item.inviteId,
    kind: 'project',
    name: item.boardName,
    boardId: item.boardId,
    organizationId: null,
    owner: { name: item.ownerDisplayName ?? item.ownerEmail, email: item.ownerEmail, picture: item.ownerAvatarDataUrl },
    expiresAt: item.expiresAt,
  };
}

/**
 * The board id is null because the invitation covers a whole folder, not a single project.
 */
function folderInvitation(item: ProjectShareInvite): Invitation {
  return {
    id: item.inviteId,
    kind: 'folder',
    name: item.projectName,
    boardId: null,
    organizationId: null,
    owner: { name: item.ownerDisplayName, email: item.ownerEmailLabel, picture: null },
    expiresAt: item.expiresAt,
  };
}

/**
 * Combines two sources: ownership transfers are found inside the organizations, while invitations
 * to join come as a list of their own. Transfers are placed first.
 */
function teamInvitations({ organizations, invitations }: TeamMembership, userId: string): Invitation[] {
  const offered = organizations.flatMap(({ organizationId, name, members, ownerTransfer }) => {
    // A transfer that is offered to another member is not this account's to answer.
    if (ownerTransfer?.targetUserId !== userId) return [];
    const owner = members.find(({ role }) => role === 'owner');
    // Falls back to an empty text if no member has the owner role, so the name can be empty too.
    const email = owner?.email ?? '';
    return [
      {
        id: ownerTransfer.requestId,
        kind: 'ownership' as const,
        name,
        boardId: null,
        organizationId,
        owner: { name: owner?.displayName ?? email, email, picture: null },
        expiresAt: null,
      },
    ];
  });
  const invited = invitations.map((item) => ({
    id: item.inviteId,
    kind: 'team' as const,
    name: item.organizationName,
    boardId: null,
    organizationId: item.organizationId,
    owner: { name: item.invitedByName ?? item.organizationName, email: '', picture: null },
    expiresAt: item.expiresAt,
  }));
  return [...offered, ...invited];
}

/**
 * Returns an empty list without a request while the flag is off. `read` treats that as a
 * successful answer, so it causes no failure.
 */
async function readTeamProjectInvitations(invoke: InvokeMain): Promise<Invitation[]> {
  if (!isFlagOn('TEAM_PLAN_EXTERNAL_EDITOR_ENABLED')) return [];
  const { invitations } = confirmed(await invoke('board-share:team-external-list-inbox', accountOfCommand()));
  return invitations.map((item) => ({
    id: item.accessId,
    kind: 'teamProject',
    name: item.boardName,
    boardId: item.boardId,
    organizationId: null,
    owner: { name: item.invitedByName ?? item.organizationName, email: '', picture: null },
    expiresAt: item.expiresAt,
  }));
}
