import { X } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from './Button.tsx';
import { useEscape } from './escape.ts';
import { useFocusOfRemoved } from './focusInside.ts';
import styles from './SidePanel.module.css';

export interface SidePanelProps {
  open: boolean;
  onClose: () => void;
  title: string;
  width?: number;
  /** Shown next to the title, for example a menu. */
  tools?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

/**
 * Slides in from the right. Place it as the last child of a row: it then narrows its siblings instead of covering a
 * selection in them.
 */
export function SidePanel({ open, onClose, title, width = 320, tools, footer, children }: SidePanelProps) {
  const { t } = useTranslation();
  const panel = useRef<HTMLElement>(null);
  useEscape(open, onClose);
  useFocusOfRemoved(panel, open);
  if (!open) return null;
  return (
    <aside ref={panel} className={styles.panel} style={{ width }} aria-label={title}>
      <header className={styles.header}>
        <h2 className={styles.title}>{title}</h2>
        {tools}
        <IconButton icon={X} size="sm" label={t('actions.close')} shortcut="Escape" onClick={onClose} />
      </header>
      <div className={styles.body}>{children}</div>
      {footer && <footer className={styles.footer}>{footer}</footer>}
    </aside>
  );
}
