import type { Application, AppWindow } from '../../desktop/contract.ts';

/**
 * Closing the main window is a shutdown: its leases are handed back and later server writes refused, so the program
 * ends with its last window, on macOS too.
 */
export function installAppWindowLifecycle(
  application: Pick<Application, 'on' | 'quit' | 'platform'>,
  getMainWindow: () => AppWindow | null,
): void {
  application.on('window-all-closed', () => application.quit());
  if (application.platform !== 'darwin') return;
  application.on('activate', () => {
    const window = getMainWindow();
    if (!window || window.destroyed) return;
    if (window.minimized) window.restore();
    else if (window.visible) window.focus();
  });
}
