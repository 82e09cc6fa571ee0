import type { ReactNode } from 'react';
import styles from './SectionHome.module.css';

export interface SectionHomeProps {
  title: string;
  /** Stands at the end of the title's line. */
  action?: ReactNode;
  children: ReactNode;
}

/** One kind of thing on a screen that shows several. */
export function SectionHome({ title, action, children }: SectionHomeProps) {
  return (
    <section className={styles.section} aria-label={title}>
      <header>
        <h2>{title}</h2>
        {action}
      </header>
      {children}
    </section>
  );
}

/** A section without content says so in a line and leaves the room to the others. */
export function SectionNote({ children }: { children: ReactNode }) {
  return <p className={styles.note}>{children}</p>;
}
