import type { Application, AppWindow } from '../../desktop/contract.ts';

/**
 * Quits the program when its last window closes, also on macOS: closing the main window has already released its edit
 * leases, and the server would refuse later writes.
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
