import type { TitleBarInput } from '../../../shared/channels/window.ts';
import { hasDesktopBridge, invokeMain } from '../../bridge/index.ts';
import type { Theme } from '../../ui/appearance.ts';
import { cssColorToHex } from '../../ui/cssColor.ts';

/** Measures the top bar, so that the window buttons of the operating system match it. Omits unreadable values. */
export function measureTitleBarOverlay(theme: Theme): TitleBarInput {
  if (typeof getComputedStyle !== 'function') return { theme };
  const tokens = getComputedStyle(document.documentElement);
  const color = cssColorToHex(tokens.getPropertyValue('--sorn-canvas').trim());
  const symbolColor = cssColorToHex(tokens.getPropertyValue('--sorn-ink').trim());
  const height = Number.parseInt(tokens.getPropertyValue('--sorn-topbar-height'), 10);
  return {
    theme,
    ...(color && { color }),
    ...(symbolColor && { symbolColor }),
    // Leave out the bottom border, so that it continues below the buttons.
    ...(height > 1 && { height: height - 1 }),
  };
}

export function matchTitleBar(theme: Theme): void {
  if (!hasDesktopBridge()) return;
  invokeMain('window-set-theme', measureTitleBarOverlay(theme)).catch((error) => {
    console.warn('[theme] the title bar keeps its colours:', error);
  });
}
