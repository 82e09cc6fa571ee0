import { CloudAlert, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import styles from './ListState.module.css';
import { RetryButton } from './RetryButton.tsx';

export interface ListStateProps {
  status: 'loading' | 'failed' | 'ready';
  /** The list itself. It is shown if it is loaded and not empty. */
  children: ReactNode;
  isEmpty: boolean;
  /** One sentence, and the action that adds the first entry. */
  empty: ReactNode;
  onRetry: () => void;
  /** A more specific message than "could not be loaded", if there is one. */
  failure?: string;
  /** A placeholder in the shape of the content. The default shows rows. */
  skeleton?: ReactNode;
}

/** Shows the loading, failed and empty states of a list, so that it is never a blank area. */
export function ListState({ status, children, isEmpty, empty, onRetry, failure, skeleton }: ListStateProps) {
  const { t } = useTranslation();
  if (status === 'loading') {
    return (
      <div role="status" aria-label={t('list.loading')}>
        {skeleton ?? <SkeletonRows />}
      </div>
    );
  }
  if (status === 'failed') {
    return (
      <Message role="alert" icon={CloudAlert} title={failure ?? t('list.failed')}>
        <RetryButton onRetry={onRetry} />
      </Message>
    );
  }
  return isEmpty ? empty : children;
}

export interface MessageProps {
  title: string;
  icon?: LucideIcon;
  /** Shown instead of the icon. */
  picture?: ReactNode;
  detail?: ReactNode;
  role?: 'alert' | 'status';
  /** The button that helps the user to continue. */
  children?: ReactNode;
}

/** A message with a button, centered in an otherwise empty area. */
export function Message({ title, icon: Icon, picture, detail, role, children }: MessageProps) {
  return (
    <div className={styles.message} role={role}>
      {picture}
      {Icon && <Icon size={24} strokeWidth={1.4} aria-hidden className={styles.icon} />}
      <p className={styles.title}>{title}</p>
      {detail && <p className={styles.detail}>{detail}</p>}
      {children && <div className={styles.actions}>{children}</div>}
    </div>
  );
}

export function SkeletonRows({ count = 5 }: { count?: number }) {
  return (
    <div className={styles.rows} aria-hidden>
      {Array.from({ length: count }, (_, row) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the rows are identical
        <div key={row} className={styles.row}>
          <Skeleton width={32} height={32} />
          <Skeleton width={`${62 - ((row * 17) % 30)}%`} height={10} />
        </div>
      ))}
    </div>
  );
}

export interface SkeletonTilesProps {
  count?: number;
  minWidth?: number;
  /** The height of the whole tile. Without it, the image keeps its aspect ratio. */
  height?: number;
}

/** Placeholders for images with captions, in as many columns as fit. */
export function SkeletonTiles({ count = 8, minWidth = 200, height }: SkeletonTilesProps) {
  return (
    <div
      className={styles.tiles}
      style={{ gridTemplateColumns: `repeat(auto-fill, minmax(${minWidth}px, 1fr))` }}
      aria-hidden
    >
      {Array.from({ length: count }, (_, tile) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the tiles are identical
        <div key={tile} className={styles.tile} style={{ height }}>
          <Skeleton height="auto" className={styles.picture} />
          <Skeleton width="58%" height={10} />
          <Skeleton width="28%" height={8} />
        </div>
      ))}
    </div>
  );
}

export interface SkeletonProps {
  width?: number | string;
  height?: number | string;
  className?: string | undefined;
}

export function Skeleton({ width = '100%', height = 12, className = '' }: SkeletonProps) {
  return <span className={`${styles.skeleton} ${className}`} style={{ width, height }} />;
}
