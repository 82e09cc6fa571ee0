import { MessagesSquare } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { togglePanel, useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import { Tip } from '../../ui/index.ts';
import type { BoardReview } from './boardReview.ts';
import styles from './ReviewsButton.module.css';

/** Opens the review panel. Shows the number of open threads, and whether there are unread ones. */
export function ReviewsButton({ review }: { review: BoardReview }) {
  const { t } = useTranslation('tools');
  const { threads, unread } = useStore(review.store);
  const isPressed = useIsPanelOpen('reviews');
  const count = threads.filter(({ status }) => status === 'open').length;
  const label = unread.size
    ? t('project.review.buttonUnread', { count: unread.size })
    : t('project.review.buttonOpen', { count });
  return (
    <Tip label={label} quiet={isPressed}>
      <button
        type="button"
        className={styles.button}
        aria-label={label}
        aria-pressed={isPressed}
        data-unread={unread.size > 0 || undefined}
        onClick={() => togglePanel('reviews')}
      >
        <MessagesSquare size={16} strokeWidth={1.6} aria-hidden />
        {(unread.size || count) > 0 && <span>{unread.size || count}</span>}
      </button>
    </Tip>
  );
}
