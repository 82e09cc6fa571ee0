import { CircleCheck, Ellipsis, Reply, RotateCcw, Trash2, X } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import type { BoardReviewComment, BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { ActionMenu, Button, confirm, IconButton, useEscape } from '../../ui/index.ts';
import { AuthorAvatar } from './AuthorAvatar.tsx';
import type { BoardReview } from './boardReview.ts';
import { CommentComposer, useHasDraft } from './CommentComposer.tsx';
import { CommentTime } from './CommentTime.tsx';
import { ReviewPhotoStrip } from './ReviewPhotoStrip.tsx';
import { checkReviewChange } from './reviewTexts.ts';
import { openThread, openThreadOnBoard, showUnsentReply } from './reviewUi.ts';
import styles from './ThreadCard.module.css';
import { useOtherBoard } from './useOtherBoard.ts';

interface ThreadCardProps {
  review: BoardReview;
  assets: BoardAssets;
  thread: BoardReviewThread;
  /** True if the thread has no pin on this board. */
  isElsewhere: boolean;
}

const REFRESH_DELAYS_MS = [3_000, 3_000, 3_000, 10_000, 60_000] as const;

/** Replies that are written quickly one after another must arrive in this order. */
const replies = createKeyedQueue();

/** Memoized, so that it doesn't render again while the board is panned. */
export const ThreadCard = memo(function ThreadCard({ review, assets, thread, isElsewhere }: ThreadCardProps) {
  const { t } = useTranslation('tools');
  const { canWrite, canModerate } = useStore(review.store);
  const otherBoard = useOtherBoard(thread);
  const [answered, setAnswered] = useState<BoardReviewComment | null>(null);
  const isOpen = thread.status === 'open';
  const [isReplying, setReplying] = useState(false);
  const [isResolving, setResolving] = useState(false);
  const hasDraft = useHasDraft(review.userId, thread.id);
  // Keep the text field if somebody else resolves the thread or changes the role of the user, who may be typing a reply.
  const hasComposer = isReplying || (canWrite && (isOpen || hasDraft));
  const mayDelete = canModerate || thread.createdBy === review.userId;
  const field = useRef<HTMLTextAreaElement>(null);
  const list = useRef<HTMLOListElement>(null);
  const latest = thread.comments.at(-1)?.id;
  const missing = thread.commentCount - thread.comments.length;
  useEscape(true, () => openThread(null));
  useEffect(() => review.markRead(thread), [review, thread]);
  useEffect(() => review.loadComments(thread), [review, thread]);
  const isLost = isElsewhere && !otherBoard;
  useEffect(() => {
    if (!isLost) return;
    // The board to which the item has just moved may not have been saved yet. If the item was deleted, it never appears.
    const retries = createRetries(refresh, REFRESH_DELAYS_MS);
    function refresh(): void {
      review.refresh();
      retries.later();
    }
    refresh();
    return retries.cancel;
  }, [review, isLost]);
  useEffect(() => field.current?.focus({ preventScroll: true }), []);
  useEffect(() => {
    list.current?.querySelector(`[data-comment="${latest}"]`)?.scrollIntoView({ block: 'nearest' });
  }, [latest]);

  async function toggleResolved(): Promise<void> {
    setResolving(true);
    // Wait for replies that are still being sent, because the server refuses replies to resolved threads.
    await replies.run(thread.id, () => checkReviewChange(review.resolve(thread, isOpen)));
    setResolving(false);
  }

  async function deleteThread(): Promise<void> {
    const isSure = await confirm({
      title: t('project.review.deleteThreadQuestion'),
      message: t('project.review.deleteThreadDetail'),
      confirmLabel: t('project.review.deleteThread'),
      danger: true,
    });
    if (!isSure) return;
    // Close the thread first. Otherwise, an unsent reply would be kept as a new comment, as if somebody else had deleted it.
    openThread(null);
    await checkReviewChange(review.deleteThread(thread));
  }

  async function deleteComment({ id }: BoardReviewComment): Promise<void> {
    const isSure = await confirm({
      title: t('project.review.deleteCommentQuestion'),
      message: t('project.review.deleteCommentDetail'),
      confirmLabel: t('project.review.deleteComment'),
      danger: true,
    });
    if (isSure) await checkReviewChange(review.deleteComment(thread, id));
  }

  return (
    <section className={styles.card} aria-label={t('project.review.thread')}>
      <header className={styles.header}>
        {canWrite && (
          <Button
            size="sm"
            variant="quiet"
            icon={isOpen ? CircleCheck : RotateCcw}
            busy={isResolving}
            onClick={() => void toggleResolved()}
          >
            {t(isOpen ? 'project.review.resolve' : 'project.review.reopen')}
          </Button>
        )}
        <span className={styles.gap} />
        {canWrite && mayDelete && (
          <ActionMenu
            groups={() => [
              {
                entries: [
                  {
                    label: t('project.review.deleteThread'),
                    icon: Trash2,
                    danger: true,
                    run: () => void deleteThread(),
                  },
                ],
              },
            ]}
          >
            <IconButton icon={Ellipsis} size="sm" label={t('project.review.threadMenu')} />
          </ActionMenu>
        )}
        <IconButton
          icon={X}
          size="sm"
          label={t('project.review.close')}
          shortcut="Escape"
          onClick={() => openThread(null)}
        />
      </header>
      {isLost && <p className={styles.elsewhere}>{t('project.review.deletedPlace')}</p>}
      {isElsewhere && otherBoard && (
        <p className={styles.elsewhere}>
          {t('project.review.onOtherBoard', { name: otherBoard.name })}{' '}
          <Button size="sm" variant="quiet" onClick={() => openThreadOnBoard(thread, otherBoard.id)}>
            {t('project.review.goToBoard')}
          </Button>
        </p>
      )}
      {missing > 0 && <p className={styles.elsewhere}>{t('project.review.moreAnswers', { count: missing })}</p>}
      <ol ref={list} className={styles.comments}>
        {inReadingOrder(thread.comments).map((comment) => (
          <Comment
            key={comment.id}
            review={review}
            comment={comment}
            assets={assets}
            onAnswer={canWrite && isOpen && !comment.parentCommentId ? () => setAnswered(comment) : null}
            onDelete={
              canWrite && (canModerate || comment.authorUserId === review.userId)
                ? () => void deleteComment(comment)
                : null
            }
          />
        ))}
      </ol>
      {hasComposer && (
        <footer className={styles.footer}>
          {answered && (
            <p className={styles.answered}>
              <span>
                {t('project.review.answering', { name: answered.authorDisplayName ?? t('project.review.somebody') })}
              </span>
              <IconButton
                icon={X}
                size="sm"
                label={t('project.review.stopAnswering')}
                onClick={() => setAnswered(null)}
              />
            </p>
          )}
          <CommentComposer
            field={field}
            onFocusChange={setReplying}
            name={thread.id}
            userId={review.userId}
            assets={assets}
            label={t('project.review.writeAnswer')}
            onSend={async ({ untilUploaded }) => {
              setAnswered(null);
              const isSent = await replies.run(thread.id, async () => {
                const comment = await untilUploaded();
                return comment !== null && checkReviewChange(review.answer(thread, answered?.id ?? null, comment));
              });
              if (!isSent) {
                setAnswered((now) => now ?? answered);
                if (review.hasThread(thread.id)) showUnsentReply(thread.id);
              }
              return isSent;
            }}
          />
        </footer>
      )}
    </section>
  );
});

/** Sorts the comments so that replies follow the comment that they answer. */
function inReadingOrder(comments: readonly BoardReviewComment[]): BoardReviewComment[] {
  const answers = Map.groupBy(comments, ({ parentCommentId }) => parentCommentId);
  const known = new Set(comments.map(({ id }) => id));
  const first = comments.filter(({ parentCommentId }) => parentCommentId === null || !known.has(parentCommentId));
  return first.flatMap((comment) => [comment, ...(answers.get(comment.id) ?? [])]);
}

interface CommentProps {
  review: BoardReview;
  comment: BoardReviewComment;
  assets: BoardAssets;
  onAnswer: (() => void) | null;
  onDelete: (() => void) | null;
}

function Comment({ review, comment, assets, onAnswer, onDelete }: CommentProps) {
  const { t } = useTranslation('tools');
  const name = comment.authorDisplayName ?? t('project.review.somebody');
  return (
    <li
      className={styles.comment}
      data-comment={comment.id}
      data-answer={comment.parentCommentId !== null || undefined}
    >
      <AuthorAvatar review={review} comment={comment} name={name} size={24} />
      <div className={styles.said}>
        <p className={styles.author}>
          <b>{name}</b>
          <CommentTime time={comment.createdAt} />
        </p>
        {comment.isDeleted ? (
          <p className={styles.deleted}>{t('project.review.deletedComment')}</p>
        ) : (
          <p className={styles.words}>{comment.body}</p>
        )}
        <ReviewPhotoStrip assetIds={comment.mediaAssetIds} assets={assets} />
      </div>
      {!comment.isDeleted && (
        <div className={styles.tools}>
          {onAnswer && <IconButton icon={Reply} size="sm" label={t('project.review.answer')} onClick={onAnswer} />}
          {onDelete && (
            <IconButton icon={Trash2} size="sm" label={t('project.review.deleteComment')} onClick={onDelete} />
          )}
        </div>
      )}
    </li>
  );
}
