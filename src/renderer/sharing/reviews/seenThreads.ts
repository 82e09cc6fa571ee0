/** Stores on this computer which comments of each thread were read. */

import type { BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { type Memory, recall, remember } from '../../bridge/remembered.ts';

/** The key of the latest comment when this computer first loaded the comments of the board. */
const KNOWN_SINCE = 'since';

export type SeenThreads = ReturnType<typeof createSeenThreads>;

export function createSeenThreads({ userId, boardId }: { userId: string; boardId: ProjectId }, memory?: Memory) {
  const key = `tarvexbrd-review-seen:${userId}:${boardId}`;
  const read = () => recordOf(recall(key, memory));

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

  /**
   * Somebody may answer the user and resolve the thread at once. Threads that were resolved before this computer knew the
   * board don't count, because there can be hundreds.
   */
  function concernsUser({ status, comments }: BoardReviewThread): boolean {
    return status === 'open' || comments.some(({ authorUserId }) => authorUserId === userId);
  }

  return {
    unreadIn(threads: readonly BoardReviewThread[]): ReadonlySet<string> {
      let seen = read();
      if (seen[KNOWN_SINCE] === undefined && threads.length > 0) {
        seen = { ...seen, [KNOWN_SINCE]: threads.map(latestOf).sort().at(-1) };
        remember(key, seen, memory);
      }
      const isUnread = (thread: BoardReviewThread) => {
        const latest = latestOf(thread);
        const isNew = thread.status === 'open' || latest > textOf(seen[KNOWN_SINCE]);
        return isNew && latest > textOf(memberOf(seen, thread.id)) && concernsUser(thread);
      };
      return new Set(threads.filter(isUnread).map(({ id }) => id));
    },
    note(thread: BoardReviewThread): void {
      remember(key, { ...read(), [thread.id]: latestOf(thread) }, memory);
    },
  };
}
