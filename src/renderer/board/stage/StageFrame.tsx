/** Covers the board and shows a single image in the center, for example for cropping. */
import { X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, useEscape, useFocusInside } from '../../ui/index.ts';
import styles from './StageFrame.module.css';

interface StageFrameProps {
  title: string;
  onClose: () => void;
  /** Called for Enter, unless one of the buttons has the focus. */
  onConfirm?: () => void;
  /** Called for all other keys. */
  onKey?: (event: KeyboardEvent) => void;
  /** Rendered below the image. */
  tools?: ReactNode;
  children: ReactNode;
}

export function StageFrame({ title, onClose, onConfirm, onKey, tools, children }: StageFrameProps) {
  const { t } = useTranslation();
  const frame = useRef<HTMLElement>(null);
  useEscape(true, onClose);
  // Otherwise keys would go to the board and move its selected nodes.
  useFocusInside(frame);
  return (
    <section
      ref={frame}
      tabIndex={-1}
      className={styles.stage}
      aria-label={title}
      data-own-pointer
      // Keep these events from the board behind this element.
      onKeyDown={(event) => {
        event.stopPropagation();
        const isOnButton = event.target instanceof Element && event.target.closest('header, footer');
        if (event.key === 'Enter' && onConfirm && !isOnButton) {
          // Enter may still be held from the menu that has opened the stage.
          if (!event.repeat) onConfirm();
        } else onKey?.(event);
      }}
      onWheel={(event) => event.stopPropagation()}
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
