/** The review of the board that is open, and the card of its project that tells how much of it is open. */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { noteOpenReviews } from '../../home/figures/projectFigures.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';
import { type BoardReview, createBoardReview } from '../../sharing/reviews/boardReview.ts';
import { LiveReviewLayer } from '../../sharing/reviews/LiveReviewCursors.tsx';
import { ReviewLayer } from '../../sharing/reviews/ReviewLayer.tsx';

/** Null for a moment, and for whoever is not signed in. */
export function useBoardReview(boardId: string): BoardReview | null {
  const [review, setReview] = useState<BoardReview | null>(null);
  useEffect(() => {
    const userId = currentExpectedUserId();
    if (!userId) return;
    const opened = createBoardReview({ userId, boardId });
    const release = opened.store.subscribe(({ status, threads }) => {
      if (status === 'ready') noteOpenReviews(boardId, threads.filter((thread) => thread.status === 'open').length);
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
  const { boardId, canvasId, people } = session;
  const firstBoard = useStore(canvasLists, (lists) => lists[boardId]?.[0]?.id ?? canvasId);
  return (
    <>
      <ReviewLayer review={review} takesPlaces={firstBoard === canvasId} />
      {people && <LiveReviewLayer userId={review.userId} boardId={boardId} people={people} />}
    </>
  );
}
