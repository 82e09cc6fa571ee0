/** The panel beside a board that lists all comment threads. */

import { MessageCirclePlus, MessagesSquare } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardReviewThread, ReviewThreadStatus } from '../../../shared/channels/boardReview.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { showPanel, useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { useBoardSession } from '../../project/session/BoardSessionContext.ts';
import { Button, ListState, Message, SegmentedControl, SidePanel } from '../../ui/index.ts';
import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import { AuthorAvatar } from './AuthorAvatar.tsx';
import type { BoardReview } from './boardReview.ts';
import { CommentTime } from './CommentTime.tsx';
import styles from './ReviewPanel.module.css';
import { spotOf } from './reviewPins.ts';
import { COMMENT_TOOL, openThreadOnBoard, revealThread, reviewUi } from './reviewUi.ts';
import { useOtherBoard } from './useOtherBoard.ts';

interface ReviewPanelProps {
  review: BoardReview;
  canvas: BoardCanvasCore;
}

export function ReviewPanel({ review, canvas }: ReviewPanelProps) {
  const { t } = useTranslation('tools');
  const isOpen = useIsPanelOpen('reviews');
  return (
    <SidePanel open={isOpen} onClose={() => showPanel(null)} title={t('project.review.title')}>
      <Threads review={review} canvas={canvas} />
    </SidePanel>
  );
}

function Threads({ review, canvas }: ReviewPanelProps) {
  const { t } = useTranslation('tools');
  const { status, threads, canWrite, truncated, unread } = useStore(review.store);
  const threadId = useStore(reviewUi, (desk) => desk.threadId);
  const hasNews = (wanted: ReviewThreadStatus) =>
    threads.some(({ id, status: actual }) => actual === wanted && unread.has(id));
  const [shown, setShown] = useState<ReviewThreadStatus>(() =>
    hasNews('resolved') && !hasNews('open') ? 'resolved' : 'open',
  );
  const listed = threads.filter((thread) => thread.status === shown);
  /** Projects with very many comments load only the latest ones. */
  const numberOf = (wanted: ReviewThreadStatus) =>
    `${threads.filter((thread) => thread.status === wanted).length}${truncated ? '+' : ''}`;

  if (status === 'absent' || status === 'lost') {
    return (
      <Message
        icon={MessagesSquare}
        title={t(`project.review.${status}`)}
        detail={t(`project.review.${status}Detail`)}
      />
    );
  }
  return (
    <div className={styles.panel}>
      <SegmentedControl
        fullWidth
        size="xs"
        aria-label={t('project.review.filter')}
        value={shown}
        onChange={(value) => setShown(value as ReviewThreadStatus)}
        data={(['open', 'resolved'] as const).map((value) => ({
          value,
          label: (
            <span className={styles.filter}>
              {t(`project.review.${value}`, { number: numberOf(value) })}
              {hasNews(value) && value !== shown && <NewMark />}
            </span>
          ),
        }))}
      />
      <ListState
        status={status}
        failure={t('project.review.listFailed')}
        onRetry={review.retry}
        // Comments of this kind can exist although none of them is loaded.
        isEmpty={listed.length === 0 && !truncated}
        empty={
          <Message
            icon={MessagesSquare}
            title={t(shown === 'open' ? 'project.review.noneOpen' : 'project.review.noneResolved')}
            detail={shown === 'open' && canWrite && t('project.review.noneOpenDetail')}
          >
            {shown === 'open' && canWrite && (
              <Button
                icon={MessageCirclePlus}
                onClick={() => {
                  uncoverBoard();
                  canvas.setTool(COMMENT_TOOL);
                }}
              >
                {t('project.review.begin')}
              </Button>
            )}
          </Message>
        }
      >
        <ul className={styles.threads}>
          {listed.map((thread) => (
            <EntryBoundary key={thread.id} name={thread.comments[0]?.authorDisplayName ?? ''}>
              <li>
                <ThreadRow
                  review={review}
                  canvas={canvas}
                  thread={thread}
                  isUnread={unread.has(thread.id)}
                  isOpen={thread.id === threadId}
                  onOpen={() => revealThread(canvas, thread)}
                />
              </li>
            </EntryBoundary>
          ))}
        </ul>
        {truncated && <p className={styles.more}>{t('project.review.truncated')}</p>}
      </ListState>
    </div>
  );
}

/** On a phone, the panel covers the board, where the thread opens. */
function uncoverBoard(): void {
  if (isPhoneLayout()) showPanel(null);
}

interface ThreadRowProps {
  review: BoardReview;
  canvas: BoardCanvasCore;
  thread: BoardReviewThread;
  isUnread: boolean;
  isOpen: boolean;
  onOpen: () => void;
}

function ThreadRow({ review, canvas, thread, isUnread, isOpen, onOpen }: ThreadRowProps) {
  const { t } = useTranslation('tools');
  const { canvasId } = useBoardSession();
  // The node may have been moved here since the comment was written. The thread then still names its first board.
  const isHere = useStore(canvas.state, ({ scene }) => spotOf(thread, { scene, canvasId }) !== null);
  const namedBoard = useOtherBoard(thread);
  const otherBoard = isHere ? null : namedBoard;
  const [first] = thread.comments;
  const answerCount = thread.commentCount - 1;
  const name = first?.authorDisplayName ?? t('project.review.somebody');
  const latest = thread.comments.at(-1)?.createdAt ?? thread.createdAt;
  return (
    <button
      type="button"
      className={styles.thread}
      data-entry
      aria-pressed={isOpen}
      data-unread={isUnread || undefined}
      onClick={() => {
        uncoverBoard();
        if (otherBoard) openThreadOnBoard(thread, otherBoard.id);
        else onOpen();
      }}
    >
      <AuthorAvatar review={review} comment={first} name={name} size={24} />
      <span className={styles.said}>
        <span className={styles.author}>
          <b>{name}</b>
          <CommentTime time={latest} />
        </span>
        {otherBoard && (
          <span className={styles.board}>{t('project.review.onOtherBoard', { name: otherBoard.name })}</span>
        )}
        <span className={styles.words}>{first?.body ?? t('project.review.deletedComment')}</span>
        {answerCount > 0 && (
          <span className={styles.answers}>{t('project.review.answers', { count: answerCount })}</span>
        )}
      </span>
      {isUnread && <NewMark />}
    </button>
  );
}

function NewMark() {
  const { t } = useTranslation('tools');
  return <span className={styles.unread} role="img" aria-label={t('project.review.unread')} />;
}
