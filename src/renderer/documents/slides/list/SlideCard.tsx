import { Presentation } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { timeAgo } from '../../../ui/timeAgo.ts';
import styles from './slides.module.css';

/** `children` are its buttons. */
export function SlideCard({
  row,
  onOpen,
  children,
}: {
  row: DrawingDocumentSummaryRow;
  onOpen: () => void;
  children?: ReactNode;
}) {
  const { t, i18n } = useTranslation('markup');
  const edited = row.updatedAt && timeAgo(Date.parse(row.updatedAt), i18n.language);
  const detail = [t('documents.pages', { count: row.pageCount }), edited].filter(Boolean).join(' · ');
  return (
    <li className={styles.card}>
      <button type="button" className={styles.open} title={row.title} onClick={onOpen}>
        <span className={styles.picture}>
          {row.thumbnailUrl ? (
            <img src={row.thumbnailUrl} alt="" draggable={false} loading="lazy" />
          ) : (
            <Presentation size={22} strokeWidth={1.4} aria-hidden />
          )}
        </span>
        <span className={styles.name}>{row.title || t('untitled')}</span>
        <span className={styles.detail}>{detail}</span>
      </button>
      {children}
    </li>
  );
}
