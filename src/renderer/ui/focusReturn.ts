import { useLayoutEffect } from 'react';

/** Whoever closes a dialog goes on where it was opened, also when its screen took it away instead of closing it. */
export function useFocusReturn(open: boolean): void {
  useLayoutEffect(() => {
    if (!open) return;
    const opener = openerOf(document.activeElement);
    return () => {
      if (opener instanceof HTMLElement) setTimeout(() => returnTo(opener));
    };
  }, [open]);
}

/** An entry of a menu is gone by then, but not the button that the menu belongs to. */
function openerOf(active: Element | null): Element | null {
  const menu = active?.closest('[role="menu"]');
  return menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active;
}

/** Unless the focus has found another place in the meantime. */
function returnTo(opener: HTMLElement): void {
  const held = document.activeElement;
  if (!held || held === document.body || held.closest('[role="dialog"]')) opener.focus({ preventScroll: true });
}
