// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { setCurrentAccount } from '../../bridge/account.ts';
import { rememberHomeProject } from '../../project/access/homeProject.ts';
import { projects } from '../../project/index.ts';
import { copyTargetsOf } from './CopyItemDialog.tsx';

it('offers the other projects of the account for its own items, and those of the team for items of a team', () => {
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  rememberHomeProject('hidden');
  const board = (id: string) => ({ id, name: id });
  const team = (organizationId: string) => ({
    organizationId,
    scopeType: 'team',
    authorityKind: 'team-member',
    accessMode: 'team',
    accessRole: 'editor',
  });
  projects.store.setState({
    projects: [
      { id: 'general', name: '', boards: [board('own-1'), board('own-2')] },
      { id: 'office', name: '', ...team('a'), boards: [board('a-1'), board('a-2')] },
      { id: 'archive', name: '', ...team('a'), boards: [board('a-3')] },
      { id: 'other', name: '', ...team('b'), boards: [board('b-1')] },
    ] as never,
  });
  const targetsOf = (boardId: string) => copyTargetsOf({ boardId }).map(({ id }) => id);
  expect(['own-1', 'a-1', 'b-1'].map(targetsOf)).toEqual([['own-2'], ['a-2', 'a-3'], []]);
  // Documents without a project can be copied to each of them.
  expect(targetsOf('hidden')).toEqual(['own-1', 'own-2']);
});
