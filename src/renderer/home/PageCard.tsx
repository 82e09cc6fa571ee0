import { FileText } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { titleOf } from '../documents/pages/pageCommands.ts';
import { pageLink } from '../platform/pages/navigation.ts';
import { Skeleton } from '../ui/index.ts';
import { timeAgo } from '../ui/timeAgo.ts';
import styles from './PageCard.module.css';

export interface PageCardProps extends ComponentProps<'li'> {
  page: { id: string; boardId: string; title: string; icon: string | null; updatedAt: string | null };
  /** Said after the time: where it lies, or who is writing it. */
  remark?: string | undefined;
  /** Takes the place of the link while the page gets another name. */
  nameField?: ReactNode;
}

/** `children` are its buttons. */
export function PageCard({ page, remark, nameField, children, ...entry }: PageCardProps) {
  const { i18n } = useTranslation('pages');
  const detail = [page.updatedAt && timeAgo(Date.parse(page.updatedAt), i18n.language), remark].filter(Boolean);
  return (
    <li className={styles.card} {...entry}>
      <span className={styles.icon} aria-hidden>
        {page.icon ?? <FileText size={18} strokeWidth={1.6} />}
      </span>
      <div className={styles.words}>
        {nameField || (
          <a href={pageLink('pages', { id: page.boardId, page: page.id })} title={titleOf(page)} draggable={false}>
            {titleOf(page)}
          </a>
        )}
        <p>{detail.join(' · ')}</p>
      </div>
      {children}
    </li>
  );
}

export function PageCards({ children }: { children: ReactNode }) {
  return <ul className={styles.cards}>{children}</ul>;
}

export function SkeletonPageCards() {
  return (
    <div className={styles.cards} aria-hidden>
      <Skeleton height={60} />
      <Skeleton height={60} />
    </div>
  );
}
