import { FileText } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../shared/ids.ts';
import { titleOf } from '../documents/pages/pageCommands.ts';
import { pageLink } from '../platform/pages/navigation.ts';
import { Skeleton } from '../ui/index.ts';
import { timeAgo } from '../ui/timeAgo.ts';
import styles from './PageCard.module.css';

export interface DocumentCardProps extends Omit<ComponentProps<'li'>, 'title'> {
  title: string;
  link?: string;
  /** For documents that open in another program. */
  onOpen?: () => void;
  icon: ReactNode;
  updatedAt: string | null;
  /** Shown after the time, for example who is editing the document. */
  remark?: string | undefined;
  /** Replaces the link while the user renames the document. */
  nameField?: ReactNode;
}

/** `children` are its buttons. */
export function DocumentCard({
  title,
  link,
  onOpen,
  icon,
  updatedAt,
  remark,
  nameField,
  children,
  ...entry
}: DocumentCardProps) {
  const { i18n } = useTranslation();
  const detail = [updatedAt && timeAgo(Date.parse(updatedAt), i18n.language), remark].filter(Boolean);
  return (
    <li className={styles.card} {...entry}>
      <span className={styles.icon} aria-hidden>
        {icon}
      </span>
      <div className={styles.words}>
        {nameField ||
          (onOpen ? (
            <button type="button" title={title} onClick={onOpen}>
              {title}
            </button>
          ) : (
            <a href={link} title={title} draggable={false}>
              {title}
            </a>
          ))}
        <p>{detail.join(' · ')}</p>
      </div>
      {children}
    </li>
  );
}

export interface PageCardProps extends Omit<DocumentCardProps, 'title' | 'link' | 'icon' | 'updatedAt'> {
  page: { id: string; boardId: ProjectId; title: string; icon: string | null; updatedAt: string | null };
}

export function PageCard({ page, ...card }: PageCardProps) {
  useTranslation('pages');
  return (
    <DocumentCard
      title={titleOf(page)}
      link={pageLink('pages', { id: page.boardId, page: page.id })}
      icon={page.icon ?? <FileText size={18} strokeWidth={1.6} />}
      updatedAt={page.updatedAt}
      {...card}
    />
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
