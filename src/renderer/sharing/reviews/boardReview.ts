/** The review of one open board: reads it, follows what others do, and sends what is written here. */
import { createStore } from 'zustand/vanilla';
import { createRetries } from '../../../shared/async/retries.ts';
import type {
  BoardReviewAnchor,
  BoardReviewCalls,
  BoardReviewSnapshot,
  BoardReviewThread,
} from '../../../shared/channels/boardReview.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import { createBoardProfiles } from '../../project/live/boardProfiles.ts';
import { createSeenThreads, type SeenThreads } from './seenThreads.ts';

export interface ReviewState extends Pick<BoardReviewSnapshot, 'canWrite' | 'canModerate' | 'threads' | 'truncated'> {
  /** "absent": the server has no such board yet, or no more for this account. */
  status: 'loading' | 'ready' | 'failed' | 'absent';
  /** Threads in which others have written since they were last read here. */
  unread: ReadonlySet<string>;
}

/** "absent": the server has no such board yet. "gone": somebody has deleted it. "moved-on": somebody has changed it meanwhile, and it stands here as it is now. */
export type ReviewFailure = 'absent' | 'gone' | 'moved-on' | 'resolved' | 'read-only' | 'forbidden' | 'failed';

export interface NewReviewComment {
  /** Stay the same while the same words are sent again, so that a lost answer never makes two of them. */
  ids: { threadId: string; commentId: string };
  body: string;
  mediaAssetIds: readonly string[];
}

export interface BoardReviewOptions {
  userId: string;
  boardId: string;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  seen?: SeenThreads;
}

const RETRY_DELAYS_MS = [2_000, 5_000, 15_000, 60_000] as const;
/** Several people may write at once; each attempt names the version that the last one was told. */
const MOST_ATTEMPTS = 4;

const FAILURES: Readonly<Record<string, ReviewFailure>> = {
  stale: 'moved-on',
  thread_resolved: 'resolved',
  review_read_only: 'read-only',
  delete_forbidden: 'forbidden',
  thread_not_found: 'gone',
  comment_not_found: 'gone',
  parent_not_found: 'gone',
  board_not_found: 'absent',
};

type ChangeChannel =
  | 'board-review:create-thread'
  | 'board-review:add-comment'
  | 'board-review:set-resolution'
  | 'board-review:delete-comment'
  | 'board-review:delete-thread';

export type BoardReview = ReturnType<typeof createBoardReview>;

export function createBoardReview({
  userId,
  boardId,
  invoke = invokeMain,
  onEvent = onMainEvent,
  seen = createSeenThreads({ userId, boardId }),
}: BoardReviewOptions) {
  const common = { expectedUserId: userId, boardId };
  const store = createStore<ReviewState>(() => ({
    status: 'loading',
    threads: [],
    unread: new Set(),
    canWrite: false,
    canModerate: false,
    truncated: false,
  }));
  const authors = createBoardProfiles({ userId, boardId }, invoke);
  let subscriptionId = '';
  const retries = createRetries(() => void follow(), RETRY_DELAYS_MS);
  let isClosed = false;
  /** Of the last read that was begun: an older answer must not replace a newer one. */
  let reading = 0;

  async function read(): Promise<boolean> {
    const own = ++reading;
    const answer = await invoke('board-review:get-snapshot', common).catch(() => null);
    if (isClosed || own !== reading) return true;
    if (!answer?.success) {
      // What was read before is still worth showing.
      if (store.getState().status !== 'ready') store.setState({ status: 'failed' });
      return false;
    }
    const { canWrite, canModerate, threads, truncated } = answer;
    const status = answer.status === 'ok' ? 'ready' : 'absent';
    store.setState({ status, canWrite, canModerate, threads, truncated, unread: seen.unreadIn(threads) });
    const comments = threads.flatMap((thread) => thread.comments);
    void authors.learn([...new Set(comments.flatMap(({ authorUserId }) => authorUserId ?? []))]);
    return true;
  }

  /** Joins the notices first, so that nothing falls between them and what is read. */
  async function follow(): Promise<void> {
    retries.cancel();
    const wanted = crypto.randomUUID();
    subscriptionId = wanted;
    const answer = await invoke('board-review:subscribe', { ...common, subscriptionId: wanted }).catch(() => null);
    if (isClosed || subscriptionId !== wanted) return;
    const isRead = await read();
    if (isClosed || subscriptionId !== wanted) return;
    const isJoined = answer?.success && answer.status === 'subscribed' && answer.subscriptionId === wanted;
    if (isJoined && isRead) retries.forget();
    else retries.later();
  }

  const unlisten = onEvent('board-review:changed', (_, event) => {
    if (event.subscriptionId !== subscriptionId || event.boardId !== boardId) return;
    if (event.reason === 'changed') void read().then((isRead) => isRead || retries.later());
    else retries.later();
  });

  /** Null when it is done. Whatever came of it, the review is read again before the answer. */
  async function change<Channel extends ChangeChannel>(
    channel: Channel,
    input: Omit<BoardReviewCalls[Channel]['argument'], keyof typeof common>,
  ): Promise<ReviewFailure | null> {
    const failure = await send(channel, input);
    await read();
    return failure;
  }

  async function send<Channel extends ChangeChannel>(channel: Channel, input: object): Promise<ReviewFailure | null> {
    let request: object = { ...common, ...input };
    for (let attempt = 1; ; attempt += 1) {
      const answer = await invoke(channel, request as BoardReviewCalls[ChangeChannel]['argument'] as never).catch(
        (error) => console.warn('[board-review] request failed:', messageOf(error)),
      );
      if (!answer?.success) return 'failed';
      const { status, stateVersion } = answer;
      // A comment stands beside those of others, whatever they wrote meanwhile.
      const mayFollow = channel === 'board-review:add-comment' && status === 'stale' && attempt < MOST_ATTEMPTS;
      if (!mayFollow) return FAILURES[status] ?? null;
      request = { ...request, expectedStateVersion: stateVersion };
    }
  }

  const versionOf = ({ id, stateVersion }: BoardReviewThread) => ({ threadId: id, expectedStateVersion: stateVersion });

  void follow();
  return {
    store,
    /** By user id. */
    authors: authors.profiles,
    userId,
    boardId,
    retry: () => void follow(),
    begin: (anchor: BoardReviewAnchor, { ids, ...comment }: NewReviewComment) =>
      change('board-review:create-thread', { ...ids, anchor, ...comment }),
    answer: (thread: BoardReviewThread, parentCommentId: string | null, { ids, ...comment }: NewReviewComment) =>
      change('board-review:add-comment', {
        ...versionOf(thread),
        commentId: ids.commentId,
        parentCommentId,
        ...comment,
      }),
    resolve: (thread: BoardReviewThread, resolved: boolean) =>
      change('board-review:set-resolution', { ...versionOf(thread), resolved }),
    deleteComment: (thread: BoardReviewThread, commentId: string) =>
      change('board-review:delete-comment', { ...versionOf(thread), commentId }),
    deleteThread: (thread: BoardReviewThread) => change('board-review:delete-thread', versionOf(thread)),
    markRead(thread: BoardReviewThread): void {
      if (!store.getState().unread.has(thread.id)) return;
      seen.note(thread);
      store.setState(({ threads }) => ({ unread: seen.unreadIn(threads) }));
    },
    close(): void {
      isClosed = true;
      retries.cancel();
      unlisten();
      invoke('board-review:unsubscribe', { ...common, subscriptionId }).catch(() => {}); // It ends with the window.
    },
  };
}
