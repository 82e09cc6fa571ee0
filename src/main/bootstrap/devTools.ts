import type { AppWindow, Off } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';

interface KeyPress {
  key: string;
  meta: boolean;
  alt: boolean;
}

/** Ctrl+Shift+I is left to the page: the image editor inverts its selection with it. */
export function matchesDevToolsAccelerator({ key, meta, alt }: KeyPress): boolean {
  return key === 'F12' || (meta && alt && key.toLowerCase() === 'i');
}

/** App windows have no menu: this key is the only way to the developer tools, in every build. */
export function installDevToolsShortcut(window: AppWindow): Off {
  return window.page.on('key-down', (press) => {
    if (!matchesDevToolsAccelerator(press)) return;
    press.prevent();
    try {
      window.page.openDevTools();
    } catch (error) {
      console.warn('[devtools] toggle failed:', messageOf(error));
    }
  });
}
