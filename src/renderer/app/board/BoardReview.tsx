/** Loads the review of the open board, and updates the number of open threads on the project's card. */

import { useEffect, useState } from 'react';
import type { ProjectId } from '../../../shared/ids.ts';
import { currentExpectedUserId, useMainEvent } from '../../bridge/index.ts';
import { noteOpenReviews } from '../../home/figures/projectFigures.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { type BoardReview, createBoardReview } from '../../sharing/reviews/boardReview.ts';
import { LiveReviewLayer } from '../../sharing/reviews/LiveReviewCursors.tsx';
import { ReviewLayer } from '../../sharing/reviews/ReviewLayer.tsx';

/** Returns null until the review is created, and for users who are not signed in. */
export function useBoardReview(boardId: ProjectId): BoardReview | null {
  const [review, setReview] = useState<BoardReview | null>(null);
  useEffect(() => {
    const userId = currentExpectedUserId();
    if (!userId) return;
    const opened = createBoardReview({ userId, boardId });
    const release = opened.store.subscribe(({ status, threads, truncated }) => {
      // The card then already shows the server's count, which includes the threads that are not loaded.
      if (status !== 'ready' || truncated) return;
      noteOpenReviews(boardId, threads.filter((thread) => thread.status === 'open').length);
    });
    setReview(opened);
    return () => {
      release();
      opened.close();
      setReview(null);
    };
  }, [boardId]);
  return review;
}

export function ReviewOnBoard({ session, review }: { session: BoardSession; review: BoardReview }) {
  const { boardId, people } = session;
  // Admins of a team may also delete the comments of others, and the account may have become one.
  useMainEvent('board-share:invites-changed', ({ reason }) => reason === 'team_catalog_changed' && review.refresh());
  return (
    <>
      <ReviewLayer review={review} />
      {people && <LiveReviewLayer userId={review.userId} boardId={boardId} people={people} />}
    </>
  );
}
