import { ChevronLeft } from 'lucide-react';
import type { MouseEventHandler } from 'react';
import styles from './BackLink.module.css';
import { Tip } from './Button.tsx';

export interface BackLinkProps {
  href: string;
  /** Where the link leads to. */
  label: string;
  onClick?: MouseEventHandler;
}

/** The arrow at the start of an editor's title bar. */
export function BackLink({ href, label, onClick }: BackLinkProps) {
  return (
    <Tip label={label}>
      <a href={href} onClick={onClick} className={styles.back} aria-label={label}>
        <ChevronLeft size={18} strokeWidth={1.6} aria-hidden />
      </a>
    </Tip>
  );
}
