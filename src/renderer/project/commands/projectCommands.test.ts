import { expect, it, vi } from 'vitest';
import { i18n } from '../../locales/index.ts';
import { projectActions } from '../index.ts';
import {
  copyProject,
  createProjectForResults,
  moveProjectToNewFolder,
  renameProject,
  toggleStar,
  trashProject,
} from './projectCommands.ts';

const { addToast, dismissToast } = vi.hoisted(() => ({ addToast: vi.fn(), dismissToast: vi.fn() }));
vi.mock('../../ui/index.ts', () => ({ addToast, dismissToast, isToastShown: () => true }));

it('removes the notice of a failed deletion only after the project was deleted', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('location', { hash: '' });
  vi.spyOn(projectActions, 'starProject').mockResolvedValue(undefined as never);
  const trash = vi.spyOn(projectActions, 'trashProject').mockRejectedValueOnce(new Error('fetch failed'));
  trash.mockResolvedValue(undefined as never);
  await trashProject('lobby');
  const { replaceKey } = addToast.mock.lastCall?.[0] ?? {};
  await toggleStar('lobby', false);
  await trashProject('office');
  expect(dismissToast).not.toHaveBeenCalled();
  await trashProject('lobby');
  expect(dismissToast).toHaveBeenCalledExactlyOnceWith(replaceKey);
});

it('repeats all changes that failed without a connection, but none that has succeeded since', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const star = vi.spyOn(projectActions, 'starProject').mockRejectedValue(new Error('fetch failed'));
  for (const id of ['lobby', 'office', 'house']) await toggleStar(id, false);
  star.mockReset().mockResolvedValue(undefined as never);
  await toggleStar('office', false);
  addToast.mock.lastCall?.[0].actions[0].onClick();
  await vi.waitFor(() => expect(star.mock.calls.map(([id]) => id)).toEqual(['office', 'lobby', 'house']));
});

it('shows failed creations and copies in separate notices, because each has its own button to retry', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const action of ['createProject', 'copyProject'] as const) {
    vi.spyOn(projectActions, action).mockRejectedValueOnce(new Error('fetch failed'));
  }
  const translate = vi.spyOn(i18n, 't').mockImplementation(((key: string) => key) as never);
  addToast.mockClear();
  await createProjectForResults(() => {});
  await copyProject('lobby', 'Lobby');
  const failures = addToast.mock.calls.flatMap(([toast]) => (toast.type === 'error' ? [toast.replaceKey] : []));
  translate.mockRestore();
  expect(new Set(failures).size).toBe(2);
});

it('moves a project to the folder of the first attempt if only the move has failed', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const create = vi.spyOn(projectActions, 'createFolder').mockResolvedValue('folder_1');
  const move = vi.spyOn(projectActions, 'moveProject').mockRejectedValueOnce(new Error('fetch failed'));
  move.mockResolvedValue(undefined as never);
  await moveProjectToNewFolder('lobby', 'Plans');
  addToast.mock.lastCall?.[0].actions[0].onClick();
  await vi.waitFor(() => expect(move).toHaveBeenCalledTimes(2));
  expect(move).toHaveBeenLastCalledWith('lobby', 'folder_1');
  expect(create).toHaveBeenCalledOnce();
});

it.each([true, false])('offers to open the copy of a project (complete: %s)', async (isWhole) => {
  const place = { hash: '' };
  vi.stubGlobal('location', place);
  vi.spyOn(projectActions, 'copyProject').mockResolvedValueOnce({ boardId: 'copy', isWhole } as never);
  await copyProject('lobby', 'Lobby');
  addToast.mock.lastCall?.[0].actions[0].onClick();
  expect(place.hash).toBe('#/project?id=copy');
});

it('shows the progress of a copy again when the user retries it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const copy = vi.spyOn(projectActions, 'copyProject').mockRejectedValueOnce(new Error('fetch failed'));
  copy.mockReturnValue(new Promise(() => {}));
  await copyProject('lobby', 'Lobby');
  const progress = addToast.mock.calls.findLast(([{ actions }]) => !actions)?.[0];
  addToast.mock.lastCall?.[0].actions[0].onClick();
  await vi.waitFor(() => expect(copy).toHaveBeenCalledTimes(2));
  expect(addToast).toHaveBeenLastCalledWith(progress);
});

it('names the project and its new name if that was not saved, until another name is', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const translate = vi.spyOn(i18n, 't').mockImplementation(((_: string, { wanted = '' } = {}) => wanted) as never);
  const rename = vi.spyOn(projectActions, 'renameProject').mockRejectedValueOnce(new Error('fetch failed'));
  rename.mockResolvedValue(undefined as never);
  await renameProject('lobby', 'Foyr');
  const { title, replaceKey } = addToast.mock.lastCall?.[0] ?? {};
  expect(title).toBe('Foyr');
  // The button of the notice would otherwise bring the earlier name back.
  await renameProject('lobby', 'Foyer');
  expect(dismissToast).toHaveBeenLastCalledWith(replaceKey);
  translate.mockRestore();
});
