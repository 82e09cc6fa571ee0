import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { showBoardNotice } from '../../board/canvas/notices.ts';
import { commentOn, keepDraftPlace, reviewUi } from './reviewUi.ts';

vi.mock('../../board/canvas/notices.ts', () => ({ showBoardNotice: vi.fn() }));

it('a read-only user gets a message instead of a text field', () => {
  reviewUi.setState({ isReadOnly: true });
  commentOn('sofa');
  expect(reviewUi.getState().draft).toBeNull();
  expect(showBoardNotice).toHaveBeenCalledExactlyOnceWith('tools:project.review.failure.readOnly');
  reviewUi.setState({ isReadOnly: false });
  commentOn('sofa');
  expect(reviewUi.getState().draft).toMatchObject({ nodeId: 'sofa' });
});

it.each([
  { user: 'another user', isOwnChange: false, draft: { kind: 'board', x: 300, y: 40, nodeId: null } },
  { user: 'its author', isOwnChange: true, draft: { kind: 'node', x: null, y: null, nodeId: 'sofa' } },
])('handles a new comment whose item is deleted by $user', ({ isOwnChange, draft }) => {
  const sofa = { x: 100.2, y: 40, width: 200 };
  const state = createStore(() => ({ scene: { byId: new Map([['sofa', sofa]]) } }));
  const release = keepDraftPlace({ state, board: { isOwnChange: () => isOwnChange } } as unknown as BoardCanvasCore);
  commentOn('sofa');
  state.setState({ scene: { byId: new Map() } });
  expect(reviewUi.getState().draft).toEqual(draft);
  release();
});
