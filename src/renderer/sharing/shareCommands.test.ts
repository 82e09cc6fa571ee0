/*
 * Runs the commands for sharing and leaving with a mocked main process and mocked dialogs, and
 * checks what is asked, what is called and in which order. The project store is real and filled by
 * the tests. `startSharing` reads the people and the guest links through the same mocked
 * `invokeMain`, so one answer has to serve both. Stores and mocks outlive a single test, so tests
 * reset or refill those they count on.
 */
import { expect, it, vi } from 'vitest';
import type { TeamMember, TeamOrganization } from '../../shared/channels/teamOrganization.ts';
import { setCurrentAccount } from '../bridge/account.ts';
import { invokeMain } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { windowClose } from '../platform/closing/index.ts';
import { boardSharing, openBoards, projects, teams } from '../project/index.ts';
import { isOwnRemoval } from '../project/ownRemovals.ts';
import { addToast, askWhich, confirm } from '../ui/index.ts';
import { leaveProject, startSharing, stopSharing } from './shareCommands.ts';
import { closeShareDialog, openShareDialog } from './shareDialogState.ts';
import { leaveTeam, removeMember } from './teams/teamChanges.ts';

// Vitest moves these mocks above the imports, so the commands already receive them. Everything
// else in the module stays real.
vi.mock(import('../bridge/index.ts'), async (original) => ({ ...(await original()), invokeMain: vi.fn() }));
vi.mock(import('../ui/index.ts'), async (original) => ({
  ...(await original()),
  confirm: vi.fn(),
  askWhich: vi.fn(),
  addToast: vi.fn(),
}));

const jun = { userId: 'jun', displayName: 'Jun', emailLabel: 'jun@example.com', memberKind: 'member' };

// In the last case `agrees` is true although nothing is asked, so sharing would go ahead if the
// failed read were taken for an empty folder.
it.each([
  ['shares without a question if nobody shares the folder', { members: [], agrees: false, asked: 0, shared: true }],
  ['shares after the owner agrees', { members: [jun], agrees: true, asked: 1, shared: true }],
  ['stays private if the owner refuses', { members: [jun], agrees: false, asked: 1, shared: false }],
  ['stays private if the people are unknown', { members: null, agrees: true, asked: 0, shared: false }],
])('a project in a folder %s', async (_name, { members, agrees, asked, shared }) => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  projects.store.setState({ projects: [{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'B' }] }] });
  // `members` answers the question about the folder, and the empty `canvases` means that there are
  // no guest links.
  const answer = { success: true, status: 'ready', members, canvases: [] };
  vi.mocked(invokeMain).mockResolvedValue(members ? answer : { success: false });
  vi.mocked(confirm).mockReset().mockResolvedValue(agrees);
  const share = vi.spyOn(boardSharing, 'share').mockReset().mockResolvedValue(true);
  expect(await startSharing('b')).toBe(shared);
  // `Number(shared)` turns the expected result into the number of calls: one if the project is
  // shared, otherwise none.
  expect([vi.mocked(confirm).mock.calls.length, share.mock.calls.length]).toEqual([asked, Number(shared)]);
  // The dialog shows a failure with "Retry".
  expect(boardSharing.works.getState().b?.status).toBe(members ? undefined : 'failed');
});

it.each([
  ['lets them work again', true, { revoked: [], shared: true }],
  ['revokes them', false, { revoked: ['client', 'cv_1'], shared: true }],
  ['cancels', null, { revoked: [], shared: false }],
])('asks about guest links from earlier, and the owner %s', async (_name, choice, { revoked, shared }) => {
  projects.store.setState({ projects: [{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'B' }] }] });
  // The expired link must not show up among the revoked ones.
  const links = [
    { id: 'client', label: 'Client', kind: 'view', expired: false },
    { id: 'old', label: 'Old', kind: 'view', expired: true },
  ];
  // The public address of the canvas is ended separately from its links, which is why `cv_1` is
  // expected next to `client`.
  const canvases = [{ canvasId: 'cv_1', name: 'Lobby', url: 'https://pages/v/1', links }];
  // Nobody shares the folder here, so the links are the only reason to ask.
  vi.mocked(invokeMain).mockReset().mockResolvedValue({ success: true, status: 'ready', members: [], canvases });
  vi.mocked(askWhich).mockReset().mockResolvedValue(choice);
  const share = vi.spyOn(boardSharing, 'share').mockReset().mockResolvedValue(true);
  expect(await startSharing('b')).toBe(shared);
  expect([vi.mocked(askWhich).mock.calls.length, share.mock.calls.length]).toEqual([1, Number(shared)]);
  // Picks the calls that end access. A link is known by its `linkId`, a whole canvas by its
  // `canvasId`.
  const ended = vi
    .mocked(invokeMain)
    .mock.calls.filter(([channel]) => /revoke|disable/.test(channel))
    .map(([, wish]) => wish as { linkId?: string; canvasId?: string });
  // Sorted, because the links are revoked at the same time and their order has no meaning.
  expect(ended.map(({ linkId, canvasId }) => linkId ?? canvasId).sort()).toEqual(revoked);
});

it.each([
  ['starting', 'shared', () => startSharing('b')],
  ['stopping', 'private', () => stopSharing('b', [])],
] as const)('shows that %s to share has failed after the dialog was closed', async (_name, wish, change) => {
  projects.store.setState({ projects: [{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'B' }] }] });
  vi.mocked(invokeMain).mockResolvedValue({ success: true, status: 'ready', members: [], canvases: [] });
  vi.mocked(confirm).mockReset().mockResolvedValue(true);
  // Fails like the real functions are expected to: the failure goes into `works`, and the promise
  // resolves instead of rejecting.
  const fail = async () => {
    boardSharing.works.setState({ b: { wish, status: 'failed', code: 'http_500' } });
    return false;
  };
  vi.spyOn(boardSharing, 'share').mockImplementation(fail);
  vi.spyOn(boardSharing, 'unshare').mockImplementation(fail);
  vi.mocked(addToast).mockReset();
  openShareDialog({ kind: 'project', boardId: 'b' });
  await change();
  // The open dialog shows the failure itself, so a message would repeat it.
  expect(addToast).not.toHaveBeenCalled();
  closeShareDialog();
  await change();
  expect(addToast).toHaveBeenCalledWith(expect.objectContaining({ type: 'error', message: 'B', duration: 0 }));
});

it('keeps the window open until sharing has been turned off', async () => {
  const unshare = Promise.withResolvers<boolean>();
  vi.spyOn(boardSharing, 'unshare').mockReturnValue(unshare.promise);
  vi.mocked(confirm).mockReset().mockResolvedValue(true);
  const holdWork = vi.spyOn(windowClose, 'holdWork');
  const stopped = stopSharing('b', []);
  // `stopSharing` waits for the confirmation first, so the window is not held right after the
  // call.
  await vi.waitFor(() => expect(holdWork).toHaveBeenCalled());
  const steps: string[] = [];
  // Does what closing the window would do: it waits for the held work through `drain`.
  const closed = holdWork.mock.calls[0]?.[0].drain(new AbortController().signal).then(() => steps.push('closed'));
  // Gives a `drain` that doesn't wait the chance to finish first, which would put `closed` before
  // `private`.
  await new Promise((resolve) => setTimeout(resolve));
  steps.push('private');
  unshare.resolve(true);
  await Promise.all([stopped, closed]);
  expect(steps).toEqual(['private', 'closed']);
});

it.each([
  ['a team', () => leaveTeam({ organizationId: 'org', name: 'Studio' } as TeamOrganization, 'jun')],
  ['a project as a guest', () => leaveProject({ id: 'b', name: 'B' }, () => Promise.reject(new Error('left')))],
])('saves the last edits before leaving %s', async (_name, leave) => {
  const steps: string[] = [];
  projects.store.setState({
    projects: [{ id: 'p', name: 'P', organizationId: 'org', boards: [{ id: 'b', name: 'B' }] }],
  });
  vi.mocked(confirm).mockReset().mockResolvedValue(true);
  vi.spyOn(teams, 'remove').mockRejectedValue(new Error('left'));
  // Notes the step after a pause, so the order shows when saving has finished and not just when it
  // began.
  const saveNow = async () => {
    await Promise.resolve();
    steps.push('saved');
  };
  vi.spyOn(openBoards, 'get').mockReturnValue({ saveNow } as unknown as ReturnType<typeof openBoards.get>);
  // The failed attempt to leave is logged with its reason, `left`, which turns the log into the
  // second step.
  vi.spyOn(console, 'warn').mockImplementation((_text, reason) => void steps.push(String(reason)));
  await leave();
  expect(steps).toEqual(['saved', 'left']);
});

it('expects to lose the access before the server answers', async () => {
  vi.mocked(confirm).mockReset().mockResolvedValue(true);
  const expected: boolean[] = [];
  await leaveProject({ id: 'b', name: 'B' }, async () => {
    // Read while the request is still running, when the server could already announce the removal.
    expected.push(isOwnRemoval('b'));
    throw new Error('offline');
  });
  // After the failure the mark must be gone, or a later removal by somebody else would pass
  // without notice.
  expect([...expected, isOwnRemoval('b')]).toEqual([true, false]);
});

it.each([
  ['an editor of a team with guest links', { boardId: 'b' }, true],
  ['an editor, when only other projects have guest links', { boardId: 'own' }, false],
])('mentions the guest links before removing %s', async (_name, board, isMentioned) => {
  // Only `p` belongs to the team. A guest link on `own` is not affected by removing a member, so
  // it must not be mentioned.
  projects.store.setState({
    projects: [
      { id: 'p', name: 'P', organizationId: 'org', boards: [{ id: 'b', name: 'B' }] },
      { id: 'q', name: 'Q', boards: [{ id: 'own', name: 'Own' }] },
    ],
  });
  vi.mocked(invokeMain)
    .mockReset()
    .mockResolvedValue({ success: true, boards: [board] });
  // Refusing is enough, because the question has already been put together by then.
  vi.mocked(confirm).mockReset().mockResolvedValue(false);
  const readText = vi.spyOn(i18n, 't');
  await removeMember(
    { organizationId: 'org' } as TeamOrganization,
    { displayName: 'Jun', role: 'editor' } as TeamMember,
  );
  expect(confirm).toHaveBeenCalled();
  // Looks for the key among all arguments passed to `t`, so the test doesn't depend on the
  // wording.
  expect(readText.mock.calls.flat().includes('team:remove.linksStay')).toBe(isMentioned);
  readText.mockRestore();
});
