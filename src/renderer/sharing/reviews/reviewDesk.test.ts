import { expect, it, vi } from 'vitest';
import { showBoardNotice } from '../../board/canvas/notices.ts';
import { commentOn, reviewDesk } from './reviewDesk.ts';

vi.mock('../../board/canvas/notices.ts', () => ({ showBoardNotice: vi.fn() }));

it('a read-only user gets a message instead of a text field', () => {
  reviewDesk.setState({ isReadOnly: true });
  commentOn('sofa');
  expect(reviewDesk.getState().draft).toBeNull();
  expect(showBoardNotice).toHaveBeenCalledExactlyOnceWith('tools:project.review.failure.readOnly');
  reviewDesk.setState({ isReadOnly: false });
  commentOn('sofa');
  expect(reviewDesk.getState().draft).toMatchObject({ nodeId: 'sofa' });
});
