import { Presentation } from 'lucide-react';
import { type HTMLAttributes, type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { ownTitle } from '../../../../shared/records/untitled.ts';
import { timeAgo } from '../../../ui/timeAgo.ts';
import { useSlidePreview } from './slidePreviews.ts';
import styles from './slides.module.css';

export interface SlideCardProps extends HTMLAttributes<HTMLLIElement> {
  row: DrawingDocumentSummaryRow;
  /** The project whose list shows the card. The rows of a team's slides have no board id. */
  boardId: ProjectId;
  onOpen: () => void;
  /** Replaces the name while the user is renaming the slides. */
  nameField?: ReactNode;
  /** The buttons of the card. */
  children?: ReactNode;
}

export function SlideCard({ row, boardId, onOpen, nameField, children, ...item }: SlideCardProps) {
  const { t, i18n } = useTranslation('markup');
  const edited = row.updatedAt && timeAgo(Date.parse(row.updatedAt), i18n.language);
  const title = ownTitle(row.title) || t('untitled');
  const detail = [t('documents.pages', { count: row.pageCount }), edited].filter(Boolean).join(' · ');
  const place = useRef<HTMLSpanElement>(null);
  const preview = useSlidePreview(row, boardId, place);
  const picture = (
    <span ref={place} className={styles.picture}>
      {preview ? (
        <img src={preview} alt="" draggable={false} loading="lazy" />
      ) : (
        <Presentation size={22} strokeWidth={1.4} aria-hidden />
      )}
    </span>
  );
  return (
    <li {...item} className={styles.card}>
      {nameField ? (
        <div className={styles.open}>
          {picture}
          {nameField}
        </div>
      ) : (
        <button type="button" className={styles.open} title={title} onClick={onOpen}>
          {picture}
          <span className={styles.name}>{title}</span>
          <span className={styles.detail}>{detail}</span>
        </button>
      )}
      {children}
    </li>
  );
}
