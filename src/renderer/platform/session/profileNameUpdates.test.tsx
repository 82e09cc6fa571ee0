// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import { saveProfileName, useAccountName, useProfileNameUpdates } from './accountName.ts';

const server = vi.hoisted(() => ({ displayName: 'Mina', answering: Promise.resolve() }));
vi.mock('../../bridge/index.ts', () => ({
  captureAccountScope: () => null,
  isAccountScopeCurrent: () => true,
  invokeMain: async (_channel: string, change?: { displayName: string }) => {
    if (change) Object.assign(server, change);
    const { displayName } = server;
    if (!change) await server.answering;
    return { ok: true, displayName };
  },
}));

function Name({ user }: { user: SessionUser }) {
  useProfileNameUpdates(user);
  return <output>{useAccountName(user)}</output>;
}

test('shows a name that was changed on another computer when the user returns to the window', async () => {
  const { screen, close } = await openTestScreen(<Name user={{ id: 'mina' }} />);
  const name = () => screen.querySelector('output')?.textContent;
  expect(name()).toBe('Mina');
  server.displayName = 'Mina Kim';
  await act(async () => dispatchEvent(new Event('focus')));
  expect(name()).toBe('Mina Kim');
  // The older answer arrives after the user has saved another name here.
  const late = Promise.withResolvers<void>();
  server.answering = late.promise;
  dispatchEvent(new Event('focus'));
  await act(() => saveProfileName('Studio Kim'));
  await act(async () => late.resolve());
  expect(name()).toBe('Studio Kim');
  close();
});
