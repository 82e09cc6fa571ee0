/*
 * Follows one open document through a change of role and then the loss of access. The bridge, the
 * notices and the project store are replaced, so each `follow` call triggers one check, which
 * takes the next prepared list.
 */
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { canEditProjectItems } from './editRights.ts';

/**
 * Hoisted because the mock factories run before the ordinary declarations of this module.
 */
const answers = vi.hoisted(() => ({ lists: [] as object[][] }));
vi.mock('../../bridge/index.ts', () => ({
  captureAccountScope: () => ({ userId: 'mina' }),
  isAccountScopeCurrent: () => true,
  invokeMain: async () => answers.lists.shift(),
  invokeMainSync: () => null,
}));
vi.mock('./inviteNotices.ts', () => ({
  followRights(check: () => void) {
    check();
    return () => {};
  },
}));
const folderWith = (shareRole: string) => ({
  id: '__shared_with_me__',
  name: 'Shared',
  boards: [{ id: 'house', name: 'House', sharedWithMe: true, projectId: '__shared_with_me__', shareRole }],
});
vi.mock('../index.ts', () => ({ projects: { store: createStore(() => ({ projects: [] })) } }));

const { followLostAccess } = await import('./lostAccess.ts');
const { projects } = await import('../index.ts');
const { findBoard } = await import('../state/projectsState.ts');

/**
 * Resolves with the first value that is told. If the check had no usable answer, nothing would be
 * told and the promise would stay pending.
 */
const follow = () => new Promise<boolean>((resolve) => void followLostAccess('house', resolve));

it('lets somebody edit an open document after a viewer became an editor, and reports lost access', async () => {
  const canEdit = () => canEditProjectItems(findBoard(projects.store.getState().projects, 'house'));
  projects.store.setState({ projects: [folderWith('viewer')] });
  expect(canEdit()).toBe(false);
  // The first check finds the project with its new role, and the second gets an empty list, which
  // counts as lost access.
  answers.lists = [[folderWith('reviewer')], []];
  expect(await follow()).toBe(false);
  expect(canEdit()).toBe(true);
  expect(await follow()).toBe(true);
});
