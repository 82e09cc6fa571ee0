/** The controls that every row of a project list has. */
import { Ellipsis, LoaderCircle, RefreshCw, Star } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, type Ref, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, type MenuAnchor } from './index.ts';
import styles from './rowControls.module.css';

/** The offset of the menu from the lower left corner of the row. */
const KEYBOARD_MENU_INSET = { x: 12, y: 8 };

export function StarToggle({ starred, name, onToggle }: { starred: boolean; name?: string; onToggle: () => void }) {
  const { t } = useTranslation();
  const label = name ?? t(starred ? 'boardList.unstar' : 'boardList.star');
  return (
    <button
      type="button"
      className={styles.control}
      data-starred={starred || undefined}
      aria-label={label}
      aria-pressed={starred}
      title={label}
      onKeyDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        onToggle();
      }}
    >
      <Star size={16} strokeWidth={1.6} aria-hidden />
    </button>
  );
}

export interface MoreButtonProps {
  ref?: Ref<HTMLButtonElement>;
  label: string;
  isOpen: boolean;
  /** Shows that a command of the menu is running. */
  isBusy?: boolean;
  onOpen: (anchor: MenuAnchor) => void;
  onClose: () => void;
}

export function MoreButton({ ref, label, isOpen, isBusy = false, onOpen, onClose }: MoreButtonProps) {
  const Icon = isBusy ? LoaderCircle : Ellipsis;
  return (
    <button
      ref={ref}
      type="button"
      className={styles.control}
      aria-label={label}
      aria-haspopup="menu"
      aria-expanded={isOpen}
      // Not `disabled`: the focus returns here from the menu.
      aria-disabled={isBusy || undefined}
      aria-busy={isBusy || undefined}
      title={label}
      // A mouse press outside closes the open menu before the click arrives here, and the click would open it again.
      onMouseDown={(event) => isOpen && event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        if (isBusy) return;
        if (isOpen) return onClose();
        const { left, top, height } = event.currentTarget.getBoundingClientRect();
        onOpen({ x: left, y: top, height, returnFocus: event.currentTarget });
      }}
    >
      <Icon size={16} strokeWidth={1.6} aria-hidden />
    </button>
  );
}

/** Opens the menu of a row on a right click, the menu key or Shift+F10. Other keys are left to the row. */
export function contextMenuHandlers(open: (anchor: MenuAnchor) => void) {
  return {
    onContextMenu(event: MouseEvent<HTMLElement>): void {
      event.preventDefault();
      open({ x: event.clientX, y: event.clientY, returnFocus: focusTargetOf(event.currentTarget) });
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>): void {
      if (event.key !== 'ContextMenu' && !(event.key === 'F10' && event.shiftKey)) return;
      event.preventDefault();
      event.stopPropagation();
      const { left, bottom } = event.currentTarget.getBoundingClientRect();
      const { x, y } = KEYBOARD_MENU_INSET;
      open({ x: left + x, y: bottom - y, returnFocus: focusTargetOf(event.currentTarget) });
    },
  };
}

function focusTargetOf(row: HTMLElement): HTMLElement | null {
  return row.querySelector<HTMLElement>('a, button');
}

export function RefreshButton({ refresh }: { refresh: () => Promise<unknown> }) {
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const pressed = useRef<HTMLElement | null>(null);
  // A button loses the focus when it is disabled, so it gets the focus back here.
  useEffect(() => {
    if (!isBusy && document.activeElement === document.body) pressed.current?.focus({ preventScroll: true });
  }, [isBusy]);
  return (
    <IconButton
      icon={RefreshCw}
      label={t('boardList.refresh')}
      disabled={isBusy}
      aria-busy={isBusy}
      className={styles.refresh}
      onClick={({ currentTarget }) => {
        pressed.current = currentTarget;
        setBusy(true);
        void refresh().finally(() => setBusy(false));
      }}
    />
  );
}
