/** The people with access to a shared project or folder, in one format for both, and the actions of its owner. */

import type { CandidateAvailability } from '../../../shared/channels/boardShare.ts';
import type { ProjectShareMember } from '../../../shared/channels/projectShare.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { confirmed, requireUserId } from '../actions/actionParts.ts';
import { sendBoardShareRevoke } from './boardShareClient.ts';
import type { BoardSharing } from './boardSharing.ts';

export interface SharePerson {
  userId: string;
  name: string;
  email: string;
  picture: string | null;
  /** "invited" means that the person has not accepted yet. */
  standing: 'owner' | 'member' | 'invited';
  /** Required for every change of this person; null for the owner. */
  inviteId: string | null;
  stateVersion: number | null;
  expiresAt: string | null;
}

export interface ShareCandidate {
  /** Null for an address that was entered without searching for the account. */
  userId: string | null;
  name: string;
  email: string;
  picture: string | null;
  availability: CandidateAvailability;
}

/** The operations of the sharing dialog, the same for everything that can be shared. */
export interface ShareTarget {
  kind: 'project' | 'folder' | 'team';
  id: string;
  /** Returns everybody except the owner. */
  readPeople(): Promise<SharePerson[]>;
  search(query: string): Promise<ShareCandidate[]>;
  /** Rejects with the server's status as the code, for example "already_member". */
  invite(candidate: ShareCandidate): Promise<void>;
  remove(person: SharePerson): Promise<void>;
}

const INVITATION_DAYS = 7;
const DAY_MS = 86_400_000;

export function projectPeople(boardId: ProjectId, sharing: BoardSharing, invoke: InvokeMain): ShareTarget {
  const requests = createInviteRequests();
  return {
    kind: 'project',
    id: boardId,
    async readPeople() {
      const { members, pending } = await sharing.readAccess(boardId);
      return [...members, ...pending].map((person) => ({
        userId: person.memberUserId,
        name: person.displayName ?? person.email,
        email: person.email,
        picture: person.avatarDataUrl,
        standing: person.memberKind === 'invite' ? 'invited' : 'member',
        inviteId: person.sourceInviteId,
        stateVersion: person.stateVersion,
        expiresAt: person.memberKind === 'invite' ? person.expiresAt : null,
      }));
    },
    async search(query) {
      const expectedUserId = requireUserId();
      const { candidates } = confirmed(await invoke('board-share:search-users', { expectedUserId, boardId, query }));
      return candidates.map(({ candidateUserId, displayName, email, avatarDataUrl, availability }) => ({
        userId: candidateUserId,
        name: displayName ?? email,
        email,
        picture: avatarDataUrl,
        availability,
      }));
    },
    invite: ({ email }) =>
      requests.send(email, async (request) => {
        const expectedUserId = requireUserId();
        const wish = { expectedUserId, boardId, email, role: 'reviewer', ...request } as const;
        return confirmed(await invoke('board-share:create-invite', wish)).status;
      }),
    async remove({ userId, standing, stateVersion, inviteId }) {
      const { status } = await sendBoardShareRevoke({
        accountUserId: requireUserId(),
        boardId,
        memberUserId: userId,
        memberKind: standing === 'invited' ? 'invite' : 'membership',
        expectedStateVersion: stateVersion,
        expectedSourceInviteId: inviteId,
      });
      requireRemoved(status);
    },
  };
}

export function folderPeople(folderId: FolderId, invoke: InvokeMain): ShareTarget {
  const requests = createInviteRequests();
  return {
    kind: 'folder',
    id: folderId,
    async readPeople() {
      const expectedUserId = requireUserId();
      const { status, members } = confirmed(
        await invoke('project-share:list-members', { expectedUserId, projectId: folderId }),
      );
      if (status !== 'ready') throw codedError(status);
      return members.filter(({ memberKind }) => memberKind !== 'owner').map(folderPersonOf);
    },
    async search(text) {
      const searchBefore = async (refused: RegExp) => {
        const [query = ''] = text.split(refused);
        const wish = { expectedUserId: requireUserId(), projectId: folderId, query: query.trim() };
        return confirmed(await invoke('project-share:search-users', wish)).candidates;
      };
      const candidates = await searchBefore(/[%\\]/).catch((error) => {
        // Some servers also reject underscores, although many addresses contain them.
        if (codeOf(error) !== 'project_member_search_query_invalid') throw error;
        return searchBefore(/[_%\\]/);
      });
      // Other searches may also find people by something that their labels don't show.
      const isWanted = (label: string) => !/[_%\\]/.test(text) || label.toLowerCase().includes(text.toLowerCase());
      const wanted = candidates.filter(({ displayName, emailLabel }) => [displayName, emailLabel].some(isWanted));
      return wanted.map(({ candidateUserId, displayName, emailLabel, availability }) => ({
        userId: candidateUserId,
        name: displayName,
        email: emailLabel,
        picture: null,
        availability,
      }));
    },
    invite: ({ userId }) =>
      requests.send(userId ?? '', async (request) => {
        const inviteeUserId = userId ?? '';
        const wish = {
          expectedUserId: requireUserId(),
          projectId: folderId,
          inviteeUserId,
          role: 'editor',
          ...request,
        } as const;
        return confirmed(await invoke('project-share:create-invite', wish)).status;
      }),
    async remove({ userId: targetUserId, standing, stateVersion, inviteId }) {
      const expected =
        standing === 'invited'
          ? { expectedPendingInviteId: inviteId }
          : { expectedMembershipSourceInviteId: inviteId, expectedMembershipVersion: stateVersion };
      const wish = { expectedUserId: requireUserId(), projectId: folderId, targetUserId, ...expected };
      requireRemoved(confirmed(await invoke('project-share:revoke-access', wish)).status);
    },
  };
}

/** Lists the other people on a board for an invited user, who can't change anything. */
export async function readOtherMembers(boardId: ProjectId, invoke: InvokeMain): Promise<SharePerson[]> {
  const wish = { expectedUserId: requireUserId(), boardId };
  const { status, profiles } = confirmed(await invoke('board-share:list-profiles', wish));
  if (status !== 'ready') throw codedError(status);
  return profiles.map(({ userId, displayName, email, avatarDataUrl, relation }) => ({
    userId,
    name: displayName ?? email ?? '',
    email: email ?? '',
    picture: avatarDataUrl,
    standing: relation === 'owner' ? 'owner' : 'member',
    inviteId: null,
    stateVersion: null,
    expiresAt: null,
  }));
}

function folderPersonOf(member: ProjectShareMember): SharePerson {
  const { userId, displayName, emailLabel, avatarDataUrl, memberKind, inviteId, stateVersion } = member;
  const standing = ({ owner: 'owner', member: 'member', invite: 'invited' } as const)[memberKind];
  const card = { userId, name: displayName, email: emailLabel, picture: avatarDataUrl };
  return { ...card, standing, inviteId, stateVersion, expiresAt: null };
}

const ENDED: readonly string[] = ['declined', 'expired', 'revoked'];

function newInviteRequest(): { requestId: string; expiresAt: string } {
  const expiresAt = new Date(Date.now() + INVITATION_DAYS * DAY_MS).toISOString();
  return { requestId: crypto.randomUUID(), expiresAt };
}

/** Reuses the request id after a lost answer, so that nobody is invited twice. */
function createInviteRequests() {
  const unanswered = new Map<string, { requestId: string; expiresAt: string }>();
  return {
    async send(
      person: string,
      ask: (request: { requestId: string; expiresAt: string }) => Promise<string>,
    ): Promise<void> {
      const earlier = unanswered.get(person);
      const request = earlier ?? newInviteRequest();
      unanswered.set(person, request);
      let status = await ask(request);
      unanswered.delete(person);
      // The invitation whose answer was lost has ended since. The user wants a new one.
      if (earlier && ENDED.includes(status)) status = await ask(newInviteRequest());
      if (status !== 'pending') throw codedError(status);
    },
  };
}

/**
 * People who have already left count as removed. Throws on a conflict, which means that the displayed list is outdated.
 */
function requireRemoved(status: string): void {
  if (status === 'conflict') throw codedError('conflict');
}
