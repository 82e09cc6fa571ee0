import { expect, it, vi } from 'vitest';
import { showBoardNotice } from '../../board/canvas/notices.ts';
import { commentOn, reviewUi } from './reviewUi.ts';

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
