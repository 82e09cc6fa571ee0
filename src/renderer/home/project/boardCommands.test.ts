import { expect, it, vi } from 'vitest';
import { createProject } from '../../project/commands/projectCommands.ts';
import { projectActions } from '../../project/index.ts';
import { createBoard } from './boardCommands.ts';

const opened = vi.hoisted(() => vi.fn());
vi.mock('../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => opened }));

it.each([
  ['project', 'createProject', () => createProject('folder')],
  ['board', 'createBoard', () => createBoard('project')],
] as const)('a double click creates one %s, and a later click another one', async (_, action, click) => {
  opened.mockClear();
  vi.spyOn(projectActions, 'renameBoard').mockResolvedValue(undefined as never);
  const create = vi.spyOn(projectActions, action).mockResolvedValue('new' as never);
  await Promise.all([click(), click()]);
  expect([create.mock.calls.length, opened.mock.calls.length]).toEqual([1, 1]);
  await click();
  expect(create).toHaveBeenCalledTimes(2);
});
