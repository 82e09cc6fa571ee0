/** Notifies a window when the review of its board has changed. The notification contains no content. */

import type { BoardReviewChangedEvent } from '../../../../shared/channels/boardReview.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { sendEvent } from '../../../bridge/channels.ts';
import { getBoardReviewSnapshot } from './boardReviewRepository.ts';
import { createReviewSubscriptions, type Subscription, type SubscriptionDependencies } from './reviewSubscriptions.ts';

/**
 * Watches the threads and comments of one board and tells the subscribed window that something
 * changed. Database events for inserted and updated rows and a broadcast for deleted threads lead
 * to the same small event, which carries ids, a sequence number and a reason. The shared
 * subscription code decides who may listen and when it ends; nothing is added to its answer, so
 * the access details are an empty object.
 */
type NoAccessDetails = Record<never, never>;

const TABLES = ['board_review_threads', 'board_review_comments'];

export function createReviewNotices(surroundings?: SubscriptionDependencies) {
  const subscriptions = createReviewSubscriptions<NoAccessDetails>(
    {
      area: 'board_review',
      channelArea: 'board_review_realtime',
      tag: '[board-review:realtime]',
      // Reads a snapshot only for its status; the content is discarded. A status other than "ok"
      // becomes null, which the window sees as "board_not_found".
      async readAccess(client, userId, boardId) {
        const { status } = await getBoardReviewSnapshot(client, userId, { boardId });
        return status === 'ok' ? {} : null;
      },
      openChannel(subscription) {
        const { client, boardId } = subscription;
        // Checks the account before the board, so even an event for another board ends a
        // subscription whose account has changed.
        const tell = (isOfBoard: boolean) => {
          if (!subscriptions.isCurrent(subscription)) subscriptions.end(subscription, 'account_changed');
          else if (isOfBoard) send(subscription, 'changed');
        };
        const channel = client.channel(`board-review:${boardId}`, { config: { private: true } });
        for (const table of TABLES) {
          // The filter limits the rows on the server; the listeners compare the board id again
          // before they notify the window.
          const rows = { schema: 'public', table, filter: `board_id=eq.${boardId}` };
          channel
            .on('postgres_changes', { event: 'INSERT', ...rows }, ({ new: row }) => tell(row.board_id === boardId))
            .on('postgres_changes', { event: 'UPDATE', ...rows }, ({ new: row }) => tell(row.board_id === boardId));
        }
        // Deleted rows cause no database event, so deletions are sent as a broadcast.
        return channel.on('broadcast', { event: 'changed' }, ({ payload }) => {
          const notice = recordOf(payload);
          tell(notice.kind === 'board_review_thread_deleted' && notice.boardId === boardId);
        });
      },
      tellEnd: (subscription) => send(subscription, 'resubscribe_required'),
    },
    surroundings,
  );

  function send(subscription: Subscription<NoAccessDetails>, reason: BoardReviewChangedEvent['reason']): void {
    const { sender, boardId, subscriptionId } = subscription;
    // The final notice passes this check because it is sent before the subscription is marked as
    // closed.
    if (subscription.closed || sender.destroyed) return;
    subscription.sequence += 1;
    const { sequence } = subscription;
    sendEvent(sender, 'board-review:changed', { boardId, subscriptionId, sequence, reason });
  }

  const { subscribe, unsubscribe } = subscriptions;
  return { subscribe, unsubscribe };
}
