/** Covers the board with one picture in the middle, for as long as somebody works on it. */
import { X } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, useEscape } from '../../ui/index.ts';
import styles from './StageFrame.module.css';

interface StageFrameProps {
  title: string;
  onClose: () => void;
  /** Runs on Enter, unless one of the buttons above or below the picture has the focus. */
  onConfirm?: () => void;
  /** Stands below the picture. */
  tools?: ReactNode;
  children: ReactNode;
}

export function StageFrame({ title, onClose, onConfirm, tools, children }: StageFrameProps) {
  const { t } = useTranslation();
  const frame = useRef<HTMLElement>(null);
  useEscape(true, onClose);
  // Keys that nobody has go to the board, which would move what is selected there.
  useEffect(() => frame.current?.focus({ preventScroll: true }), []);
  return (
    <section
      ref={frame}
      tabIndex={-1}
      className={styles.stage}
      aria-label={title}
      data-own-pointer
      // What is done here is not meant for the board behind it.
      onKeyDown={(event) => {
        event.stopPropagation();
        const isOnButton = event.target instanceof Element && event.target.closest('header, footer');
        if (event.key === 'Enter' && onConfirm && !isOnButton) onConfirm();
      }}
      onWheel={(event) => event.stopPropagation()}
      onPaste={(event) => event.stopPropagation()}
    >
      <header className={styles.header}>
        <h2>{title}</h2>
        <IconButton icon={X} label={t('actions.close')} shortcut="Escape" onClick={onClose} />
      </header>
      <div className={styles.picture}>{children}</div>
      {tools && <footer className={styles.tools}>{tools}</footer>}
    </section>
  );
}
