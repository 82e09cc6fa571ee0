import { expect, it, vi } from 'vitest';
import { tellBoard } from '../../board/canvas/notices.ts';
import { commentOn, reviewDesk } from './reviewDesk.ts';

vi.mock('../../board/canvas/notices.ts', () => ({ tellBoard: vi.fn() }));

it('whoever may only read is told so, and gets no box to write in', () => {
  reviewDesk.setState({ isReadOnly: true });
  commentOn('sofa');
  expect(reviewDesk.getState().draft).toBeNull();
  expect(tellBoard).toHaveBeenCalledExactlyOnceWith('tools:project.review.failure.readOnly');
  reviewDesk.setState({ isReadOnly: false });
  commentOn('sofa');
  expect(reviewDesk.getState().draft).toMatchObject({ nodeId: 'sofa' });
});
