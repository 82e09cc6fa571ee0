/** The invitations that wait for the account's answer. */
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../../shared/errors/codedError.ts';
import {
  captureAccountScope,
  currentExpectedUserId,
  type InvokeMain,
  invokeMain,
  isAccountScopeCurrent,
} from '../../bridge/index.ts';
import { confirmed, requireUserId } from '../actions/actionParts.ts';

export interface Invitation {
  id: string;
  /** A project for one of its kind, or a folder with all that is in it. */
  kind: 'project' | 'folder';
  /** What is shared is called so by its owner. */
  name: string;
  boardId: string | null;
  owner: { name: string; email: string; picture: string | null };
  expiresAt: string;
}

export interface Inbox {
  status: 'loading' | 'failed' | 'ready';
  invitations: readonly Invitation[];
}

export type InvitationAnswer = 'accepted' | 'declined' | 'expired' | 'gone';

const ANSWERS: Readonly<Record<string, InvitationAnswer>> = {
  accepted: 'accepted',
  already_member: 'accepted',
  declined: 'declined',
  expired: 'expired',
};

const NOTHING_YET: Inbox = { status: 'loading', invitations: [] };

export function createInvitations(invoke: InvokeMain = invokeMain) {
  const inbox = createStore<Inbox>(() => NOTHING_YET);
  let lastRead = 0;

  async function read(): Promise<void> {
    const scope = captureAccountScope();
    const question = { expectedUserId: currentExpectedUserId() ?? '' };
    lastRead += 1;
    const own = lastRead;
    const isNewest = () => own === lastRead && isAccountScopeCurrent(scope);
    try {
      const [projects, folders] = await Promise.all([
        invoke('board-share:list-inbox', question).then(confirmed),
        invoke('project-share:list-inbox', question).then(confirmed),
      ]);
      if (!isNewest()) return;
      const invitations: Invitation[] = [
        ...projects.inbox.map((item) => ({
          id: item.inviteId,
          kind: 'project' as const,
          name: item.boardName,
          boardId: item.boardId,
          owner: {
            name: item.ownerDisplayName ?? item.ownerEmail,
            email: item.ownerEmail,
            picture: item.ownerAvatarDataUrl,
          },
          expiresAt: item.expiresAt,
        })),
        ...folders.inbox.map((item) => ({
          id: item.inviteId,
          kind: 'folder' as const,
          name: item.projectName,
          boardId: null,
          owner: { name: item.ownerDisplayName, email: item.ownerEmailLabel, picture: null },
          expiresAt: item.expiresAt,
        })),
      ];
      inbox.setState({ status: 'ready', invitations });
    } catch (error) {
      console.warn('[invitations] the inbox could not be read:', messageOf(error));
      // What was read before is still the best that is known.
      if (isNewest() && inbox.getState().status !== 'ready') inbox.setState({ status: 'failed' });
    }
  }

  return {
    inbox,
    read,
    async respond({ id: inviteId, kind }: Invitation, accept: boolean): Promise<InvitationAnswer> {
      const channel = kind === 'project' ? 'board-share:respond-invite' : 'project-share:respond-invite';
      const { status } = confirmed(await invoke(channel, { expectedUserId: requireUserId(), inviteId, accept }));
      // An answer of the server ends the invitation, whatever it was.
      const invitations = inbox.getState().invitations.filter(({ id }) => id !== inviteId);
      inbox.setState({ invitations });
      return ANSWERS[status] ?? 'gone';
    },
  };
}
