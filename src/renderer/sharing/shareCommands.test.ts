import { expect, it, vi } from 'vitest';
import { setCurrentAccount } from '../bridge/account.ts';
import { invokeMain } from '../bridge/index.ts';
import { boardSharing, projects } from '../project/index.ts';
import { confirm } from '../ui/index.ts';
import { startSharing } from './shareCommands.ts';

vi.mock(import('../bridge/index.ts'), async (original) => ({ ...(await original()), invokeMain: vi.fn() }));
vi.mock(import('../ui/index.ts'), async (original) => ({ ...(await original()), confirm: vi.fn(), addToast: vi.fn() }));

const jun = { userId: 'jun', displayName: 'Jun', emailLabel: 'jun@example.com', memberKind: 'member' };

it.each([
  ['shares without a question if nobody shares the folder', { members: [], agrees: false, asked: 0, shared: true }],
  ['shares after the owner agrees', { members: [jun], agrees: true, asked: 1, shared: true }],
  ['stays private if the owner refuses', { members: [jun], agrees: false, asked: 1, shared: false }],
  ['stays private if the people are unknown', { members: null, agrees: true, asked: 0, shared: false }],
])('a project in a folder %s', async (_name, { members, agrees, asked, shared }) => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  projects.store.setState({ projects: [{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'B' }] }] });
  vi.mocked(invokeMain).mockResolvedValue(members ? { success: true, status: 'ready', members } : { success: false });
  vi.mocked(confirm).mockReset().mockResolvedValue(agrees);
  const share = vi.spyOn(boardSharing, 'share').mockReset().mockResolvedValue(true);
  expect(await startSharing('b')).toBe(shared);
  expect([vi.mocked(confirm).mock.calls.length, share.mock.calls.length]).toEqual([asked, Number(shared)]);
  // The dialog shows a failure with "Retry".
  expect(boardSharing.works.getState().b?.status).toBe(members ? undefined : 'failed');
});
