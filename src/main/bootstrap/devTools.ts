import type { AppWindow, Off } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';

interface KeyPress {
  key: string;
  meta: boolean;
  alt: boolean;
}

/** Ctrl+Shift+I is not used here, because the image editor inverts the selection with it. */
export function matchesDevToolsAccelerator({ key, meta, alt }: KeyPress): boolean {
  return key === 'F12' || (meta && alt && key.toLowerCase() === 'i');
}

/** App windows have no menu, so this key is the only way to open the developer tools, in every build. */
export function installDevToolsShortcut(window: AppWindow): Off {
  return window.page.on('key-down', (press) => {
    if (!matchesDevToolsAccelerator(press)) return;
    press.prevent();
    try {
      window.page.toggleDevTools();
    } catch (error) {
      console.warn('[devtools] toggle failed:', messageOf(error));
    }
  });
}
