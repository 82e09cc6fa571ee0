// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { TeamOrganization } from '../../../shared/channels/teamOrganization.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import { TeamPeople } from './TeamPeople.tsx';
import { removeMember } from './teamChanges.ts';

vi.mock('react-i18next', async (original) => ({
  ...(await original<object>()),
  useTranslation: () => ({ t: (key: string) => key, i18n: { language: 'en' } }),
}));
vi.mock(import('./teamChanges.ts'), async (original) => ({ ...(await original()), removeMember: vi.fn() }));
vi.mock('../links/InviteLinkSection.tsx', () => ({ InviteLinkSection: () => null }));

test('shows that a member is being removed until the server has answered', async () => {
  const removal = Promise.withResolvers<void>();
  vi.mocked(removeMember).mockReturnValue(removal.promise);
  const jun = { userId: 'jun', displayName: 'Jun', email: null, role: 'editor', joinedAt: '2026-01-01' };
  const team = { organizationId: 'org', role: 'owner', members: [jun], sentInvitations: [] };
  const { screen, close } = await openTestScreen(
    <TeamPeople team={team as unknown as TeamOrganization} user={{ id: 'mina' } as never} />,
  );
  const menu = screen.querySelector<HTMLElement>('[aria-haspopup="menu"]');
  await act(async () => menu?.click());
  const remove = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')].at(-1);
  await act(async () => remove?.click());
  expect(menu?.getAttribute('aria-busy')).toBe('true');
  await act(async () => removal.resolve());
  expect(menu?.hasAttribute('aria-busy')).toBe(false);
  await close();
});
