// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import type { InspectedLinkInvite } from '../../../shared/channels/linkInvite.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { Invitation } from '../../project/access/invitations.ts';
import { invitations, projects } from '../../project/index.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import { InviteLinkDialog } from './InviteLinkDialog.tsx';

const invite: InspectedLinkInvite = {
  target: { targetKind: 'team', organizationId: 'studio' },
  name: '',
  invitedBy: 'Mina',
  email: 'jun@example.com',
  isForThisAccount: true,
  status: 'accepted',
  expiresAt: '2020-01-01T00:00:00Z',
};
vi.mock('../../bridge/index.ts', async (original) => ({
  ...(await original<typeof import('../../bridge/index.ts')>()),
  invokeMain: async (channel: string) => (channel === 'link-invite:inspect' ? { success: true, invite } : null),
}));
vi.mock('./openedLink.ts', () => ({ useOpenedLink: () => 'token', closeOpenedLink: async () => {} }));

const again: Invitation = {
  id: 'again',
  kind: 'team',
  name: 'Studio',
  boardId: null,
  organizationId: 'studio',
  owner: { name: 'Mina', email: '', picture: null },
  expiresAt: '2999-01-01T00:00:00Z',
};
const folder: ProjectRecord = { id: 'f', name: 'Studio', organizationId: 'studio', boards: [] };

test.each([
  ['offers the invitation that a former member has received since', { received: [again] }, 'link.invitedlink.toTeam'],
  ['does not offer the invitation to another team', { received: [{ ...again, organizationId: 'b' }] }, 'ended.left'],
  ['recognizes a member', { folders: [folder] }, 'ended.accepted'],
  ['says nothing about the membership while the projects are loading', { isComplete: false }, null],
])('a used invite link %s', async (_, { received = [], folders = [], isComplete = true }: Case, text) => {
  setCurrentAccount({ userId: 'jun', signedIn: true, sessionIncarnation: 1 });
  projects.store.setState({ projects: folders, isComplete, isOffline: false });
  invitations.inbox.setState({ status: 'ready', invitations: received });
  const { close } = await openTestScreen(<InviteLinkDialog user={{ id: 'jun' }} signOut={async () => {}} />);
  const dialog = document.querySelector('[role="dialog"]');
  if (text) expect(dialog?.textContent).toContain(text);
  else expect(dialog?.textContent).not.toContain('ended');
  const respond = vi.spyOn(invitations, 'respond').mockResolvedValue('accepted');
  const accept = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'inbox.accept');
  await act(async () => accept?.click());
  expect(respond.mock.calls).toEqual(received.includes(again) ? [[again, true]] : []);
  respond.mockRestore();
  await close();
});

interface Case {
  received?: Invitation[];
  folders?: ProjectRecord[];
  isComplete?: boolean;
}
