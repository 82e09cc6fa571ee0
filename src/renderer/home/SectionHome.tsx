import type { DragEventHandler, ReactNode } from 'react';
import styles from './SectionHome.module.css';

export interface SectionHomeProps {
  title: string;
  /** Rendered at the end of the title line. */
  action?: ReactNode;
  onDrop?: DragEventHandler | undefined;
  children: ReactNode;
}

/** A section with a title, for pages that show several kinds of content. */
export function SectionHome({ title, action, onDrop, children }: SectionHomeProps) {
  return (
    <section className={styles.section} aria-label={title} onDrop={onDrop}>
      <header>
        <h2>{title}</h2>
        {action}
      </header>
      {children}
    </section>
  );
}

/** A short text for an empty section. */
export function SectionNote({ children }: { children: ReactNode }) {
  return <p className={styles.note}>{children}</p>;
}
