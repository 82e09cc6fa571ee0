import { expect, it, vi } from 'vitest';
import { projectActions } from '../index.ts';
import { copyProject, moveProjectToNewFolder } from './projectCommands.ts';

const { addToast, dismissToast } = vi.hoisted(() => ({ addToast: vi.fn(), dismissToast: vi.fn() }));
vi.mock('../../ui/index.ts', () => ({ addToast, dismissToast }));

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
