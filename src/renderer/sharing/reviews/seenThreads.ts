/** Stores on this computer which comments of each thread were read. */

import type { BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { type Memory, recall, remember } from '../../bridge/remembered.ts';

export type SeenThreads = ReturnType<typeof createSeenThreads>;

export function createSeenThreads({ userId, boardId }: { userId: string; boardId: ProjectId }, memory?: Memory) {
  const key = `tarvexbrd-review-seen:${userId}:${boardId}`;
  const read = () => recordOf(recall(key, memory));
  let seen = read();

  /** Returns the time of the latest comment by somebody else. */
  function latestOf({ comments }: BoardReviewThread): string {
    const news = comments.filter(({ authorUserId, isDeleted }) => authorUserId !== userId && !isDeleted);
    return (
      news
        .map(({ createdAt }) => createdAt)
        .sort()
        .at(-1) ?? ''
    );
  }

  return {
    unreadIn: (threads: readonly BoardReviewThread[]): ReadonlySet<string> =>
      new Set(
        threads
          .filter((thread) => thread.status === 'open' && latestOf(thread) > textOf(seen[thread.id]))
          .map(({ id }) => id),
      ),
    note(thread: BoardReviewThread): void {
      seen = { ...read(), [thread.id]: latestOf(thread) };
      remember(key, seen, memory);
    },
  };
}
