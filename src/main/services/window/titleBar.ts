import type { AppWindow, TitleBar } from '../../../desktop/contract.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';

export type WindowTheme = 'light' | 'dark';

/** The height is that of the page's top bar (52 pixels) without its bottom border. */
export const TITLE_BAR_THEMES: Record<WindowTheme, TitleBar> = {
  dark: { color: '#101112', symbolColor: '#eeeae2', height: 51 },
  light: { color: '#f8f7f4', symbolColor: '#2c2a27', height: 51 },
};

const HEX_COLOR = /^#[0-9a-f]{6}$/i;
const HEIGHT = { least: 24, most: 96 };

const themes = new WeakMap<AppWindow, WindowTheme>();

/** Returns the theme of a window, which its prompts also use. */
export function windowTheme(window: AppWindow): WindowTheme {
  return themes.get(window) ?? 'dark';
}

export function applyTitleBarTheme(window: AppWindow, input: unknown = 'dark'): boolean {
  const theme = themeOf(input);
  themes.set(window, theme);
  try {
    window.setTitleBar({ ...TITLE_BAR_THEMES[theme], ...overridesOf(input) });
    return true;
  } catch (error) {
    console.debug('[window] titleBarOverlay theme sync skipped:', messageOf(error));
    return false;
  }
}

function themeOf(input: unknown): WindowTheme {
  const name = isRecord(input) ? input.theme : input;
  return name === 'light' ? 'light' : 'dark';
}

/** Reads the values that the page has measured. Invalid ones are replaced by the preset. */
function overridesOf(input: unknown): Partial<TitleBar> {
  if (!isRecord(input)) return {};
  const { color, symbolColor, height } = input;
  return {
    ...(typeof color === 'string' && HEX_COLOR.test(color) && { color }),
    ...(typeof symbolColor === 'string' && HEX_COLOR.test(symbolColor) && { symbolColor }),
    ...(Number.isInteger(height) &&
      Number(height) >= HEIGHT.least &&
      Number(height) <= HEIGHT.most && { height: Number(height) }),
  };
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
