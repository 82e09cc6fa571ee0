/*
 * Checks which rows the slide list keeps when they belong to a known project, to an unknown one or
 * to none, first online and then offline.
 */
import { expect, test } from 'vitest';
import { projects } from '../../../project/index.ts';
import { documentListRows } from './useSlideList.ts';

test('lists no slides of projects that the account has lost, even if they were downloaded', () => {
  const boards = [{ id: 'house', name: 'House' }];
  projects.store.setState({ projects: [{ id: 'folder', name: '', boards }], isComplete: true, isOffline: false });
  const rows = ['house', 'lost', null].map((boardId) => ({
    id: `slides of ${boardId}`,
    title: '',
    boardId,
    updatedAt: null,
    pageCount: 1,
  }));
  // Null as the second argument asks for the slides of all projects. Each call reads the store
  // again, so the second one sees the offline state.
  const listed = () => documentListRows(rows, null, {}).map(({ boardId }) => boardId);
  expect(listed()).toEqual(['house', null]);
  // Without a connection, the list of projects may be incomplete.
  projects.store.setState({ isOffline: true });
  expect(listed()).toEqual(['house', 'lost', null]);
});
