import { useLayoutEffect } from 'react';
import { returnKeyboard, workArea } from './workArea.ts';

/** Returns the focus to the element that opened a dialog, also if the dialog is unmounted without being closed. */
export function useFocusReturn(open: boolean): void {
  useLayoutEffect(() => {
    if (!open) return;
    const opener = openerOf(document.activeElement);
    return () => {
      if (opener instanceof HTMLElement) setTimeout(() => returnTo(opener));
    };
  }, [open]);
}

/**
 * A menu item no longer exists when its dialog closes, so the focus returns to the work area. On pages without one, and
 * for a menu inside another dialog, it returns to the button of the menu. Some menus focus their button before the
 * dialog opens.
 */
function openerOf(active: Element | null): Element | null {
  const menu = active?.closest('[role="menu"]');
  if (!menu && !active?.matches('[aria-haspopup="menu"]')) return active;
  const button = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active;
  return button?.closest('[role="dialog"]') ? button : (workArea.current ?? button);
}

/** Does nothing if the focus has moved elsewhere in the meantime. */
function returnTo(opener: HTMLElement): void {
  const active = document.activeElement;
  if (!active || active === document.body || active.closest('[role="dialog"]')) {
    if (opener === workArea.current) returnKeyboard();
    else opener.focus({ preventScroll: true });
  }
}
