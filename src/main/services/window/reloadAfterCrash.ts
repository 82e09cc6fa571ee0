import type { AppWindow } from '../../../desktop/contract.ts';

/** If a page crashes again this soon after it was reloaded, reloading it doesn't help. */
const SHORTEST_RUN_MS = 30_000;

/**
 * Reloads the page of an auxiliary window after a crash. Otherwise the window would stay empty, and opening it again
 * would only bring it to the front. The main window has a recovery of its own, which also informs the user.
 */
export function reloadAfterCrash(window: AppWindow, { now = Date.now }: { now?: () => number } = {}): void {
  let reloadedAt = Number.NEGATIVE_INFINITY;
  window.page.on('gone', () => {
    if (window.destroyed || now() - reloadedAt < SHORTEST_RUN_MS) return;
    reloadedAt = now();
    window.page.reload();
  });
}
