import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { type DrawingReviewItem, reviewMarksOfPage } from '../../../../shared/drawing/reviewSummary.ts';
import { pageNumberOf } from '../canvas/overlay.ts';
import { useSlides, useWorkspace } from '../workspaceContext.ts';
import styles from './PropertyPanel.module.css';

/** Lists the review comments of all pages. A click opens the page and selects the mark. */
export function ReviewList() {
  const { t } = useTranslation('markup');
  const { session, surface, showPage } = useWorkspace();
  const document = useSlides((state) => state.document);
  const openPage = document?.page;
  // The list of pages only contains the start of each comment. Users who can't edit have no panel with the rest.
  const openMemos = useMemo(
    () => new Map(reviewMarksOfPage(openPage?.overlayJson).map(({ id, memo }) => [id, memo])),
    [openPage],
  );
  const memoOf = (pageId: string, { id, memo }: DrawingReviewItem) =>
    (pageId === openPage?.id && openMemos.get(id)) || memo;
  const pages = document?.pages ?? [];
  const items = pages.flatMap((page) => page.reviews.map((review) => ({ page, review })));
  const placeOf = ({ id, hidden }: (typeof pages)[number]) =>
    hidden ? t('pages.hidden') : t('pdfExport.page', { number: pageNumberOf(pages, id) });
  const notListed = pages.reduce((count, { reviews, reviewCount }) => count + reviewCount - reviews.length, 0);

  async function open(pageId: string, { id }: DrawingReviewItem): Promise<void> {
    const { document: opened, isMasterOpen } = session.store.getState();
    if (isMasterOpen || pageId !== opened?.activePageId) {
      await session.openPage(pageId);
      await showPage();
    }
    surface.select(surface.ownObjects().filter(({ sornReview }) => sornReview?.id === id));
  }

  if (items.length === 0) return null;
  return (
    <section className={styles.section}>
      <h2>{t('review.list')}</h2>
      <ul className={styles.reviews}>
        {items.map(({ page, review }) => (
          <li key={`${page.id} ${review.id}`}>
            <button
              type="button"
              aria-label={t('review.show', { number: review.number })}
              onClick={() => void open(page.id, review)}
            >
              <b data-status={review.status}>{review.number}</b>
              <span>
                {memoOf(page.id, review) || t(`review.${review.status}`)}
                <small>{[placeOf(page), review.author].filter(Boolean).join(' · ')}</small>
              </span>
            </button>
          </li>
        ))}
      </ul>
      {notListed > 0 && <p className={styles.quiet}>{t('review.notListed', { count: notListed })}</p>}
    </section>
  );
}
