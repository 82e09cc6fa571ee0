/*
 * Draws the header strip of the builder: an optional start element, the logo, the name of the tour
 * and the tools passed as children. It holds no state, so the caller decides what replaces the
 * title and what the tools do.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { VrProject } from '../../../shared/vr/model.ts';
import styles from './VrTopBar.module.css';

export interface VrTopBarProps {
  project: Pick<VrProject, 'title'> | null;
  /** Shown before the logo, for example the back button. */
  start?: ReactNode;
  /** Replaces the title, for example with a text field. */
  title?: ReactNode;
  children?: ReactNode;
}

export function VrTopBar({ project, start, title, children }: VrTopBarProps) {
  const { t } = useTranslation('vrBuilder');
  // An empty title counts as missing, so a tour titled "" shows the text for untitled, and a null
  // project the one for no project. The tooltip keeps this name even if `title` replaces the
  // visible text.
  const name = project ? project.title || t('untitled') : t('noProject');
  return (
    <header className={styles.bar} data-vr-topbar-scroll="true">
      {start}
      <div className={styles.brand} role="img" aria-label="Tarvexbrd VR Builder">
        <svg width="20" height="20" viewBox="0 0 20 20" fill="none" stroke="currentColor" aria-hidden="true">
          <circle cx="10" cy="10" r="8" strokeWidth="1.6" />
          <path d="M2 10c0 2 3.6 3.6 8 3.6S18 12 18 10M10 2c-2 0-3.6 3.6-3.6 8S8 18 10 18" strokeWidth="1.4" />
        </svg>
        <span>VR Builder</span>
      </div>
      <div className={styles.title} title={name}>
        {title ?? name}
      </div>
      <div className={styles.tools}>{children}</div>
    </header>
  );
}
