import type { Application, AppWindow } from '../../desktop/contract.ts';

/**
 * Closing the main window is a shutdown: its leases are handed back and later server writes refused, so the program
 * ends with its last window, on macOS too, unless the updater there has taken that close over.
 */
export function installAppWindowLifecycle(
  application: Pick<Application, 'on' | 'quit' | 'platform'>,
  {
    getMainWindow = () => null,
    updateTakesLastWindowClose = () => false,
  }: { getMainWindow?: () => AppWindow | null; updateTakesLastWindowClose?: () => boolean } = {},
): void {
  const mac = application.platform === 'darwin';
  application.on('window-all-closed', () => {
    if (mac && updateTakesLastWindowClose()) return;
    application.quit();
  });
  if (!mac) return;
  application.on('activate', () => {
    const window = getMainWindow();
    if (!window || window.destroyed) return;
    if (window.minimized) window.restore();
    else if (window.visible) window.focus();
  });
}
