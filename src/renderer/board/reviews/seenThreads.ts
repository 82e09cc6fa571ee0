/** How far each thread of a board was read on this computer. */
import type { BoardReviewThread } from '../../../shared/channels/boardReview.ts';

export type SeenThreads = ReturnType<typeof createSeenThreads>;

export function createSeenThreads(
  { userId, boardId }: { userId: string; boardId: string },
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  const key = `tarvexbrd-review-seen:${userId}:${boardId}`;
  let seen = read();

  function read(): Record<string, string> {
    try {
      const kept: unknown = JSON.parse(storage.getItem(key) ?? '{}');
      return kept && typeof kept === 'object' ? { ...kept } : {};
    } catch {
      // Then everything is new once more.
      return {};
    }
  }

  /** Only what others write is news. */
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
          .filter((thread) => thread.status === 'open' && latestOf(thread) > (seen[thread.id] ?? ''))
          .map(({ id }) => id),
      ),
    note(thread: BoardReviewThread): void {
      seen = { ...read(), [thread.id]: latestOf(thread) };
      try {
        storage.setItem(key, JSON.stringify(seen));
      } catch {
        // A full storage forgets it with the window.
      }
    },
  };
}
