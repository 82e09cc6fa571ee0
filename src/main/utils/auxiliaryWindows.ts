/** Tells the main board window from the windows that are never it. */
import type { AppWindow } from '../../desktop/contract.ts';

/** Values of `mode` in a page's address. */
export const AUXILIARY_WINDOW_MODES = Object.freeze(['library', 'vr-builder', 'page-document', 'slide-document']);

const AUXILIARY_MODE = new RegExp(`[?&]mode=(?:${AUXILIARY_WINDOW_MODES.join('|')})(?:[&#]|$)`);

export function isAuxiliaryWindowUrl(url: string | null | undefined): boolean {
  return AUXILIARY_MODE.test(url ?? '');
}

/** A window that is being torn down counts as auxiliary, so that it is never taken for the main window. */
export function isAuxiliaryWindow(window: Pick<AppWindow, 'page'>): boolean {
  try {
    return isAuxiliaryWindowUrl(window.page.url);
  } catch {
    return true;
  }
}
