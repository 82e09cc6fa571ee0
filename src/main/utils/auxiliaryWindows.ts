/** Distinguishes the main board window from auxiliary windows, such as the library. */
import type { AppWindow } from '../../desktop/contract.ts';

/** Values of the `mode` parameter in page addresses. */
export const AUXILIARY_WINDOW_MODES = Object.freeze(['library', 'vr-builder', 'page-document', 'slide-document']);

const AUXILIARY_MODE = new RegExp(`[?&]mode=(?:${AUXILIARY_WINDOW_MODES.join('|')})(?:[&#]|$)`);

export function isAuxiliaryWindowUrl(url: string | null | undefined): boolean {
  return AUXILIARY_MODE.test(url ?? '');
}

/** Also returns true for a window that is being closed, so that it is never used as the main window. */
export function isAuxiliaryWindow(window: Pick<AppWindow, 'page'>): boolean {
  try {
    return isAuxiliaryWindowUrl(window.page.url);
  } catch {
    return true;
  }
}
