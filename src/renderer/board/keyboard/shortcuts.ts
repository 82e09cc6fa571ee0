/** Matches shortcuts such as "Mod+Shift+Z". "Mod" is the command key on a Mac and Ctrl elsewhere. */

const isMac = /mac/i.test(globalThis.navigator?.platform ?? '');

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>;

export function matchesShortcut(event: Keys, shortcut: string | readonly string[] | undefined): boolean {
  if (shortcut === undefined) return false;
  if (typeof shortcut !== 'string') return shortcut.some((one) => matchesShortcut(event, one));
  const parts = shortcut.split(/\+(?!$)/);
  const key = parts.at(-1) ?? '';
  const modifier = isMac ? event.metaKey : event.ctrlKey;
  const isOther = isMac ? event.ctrlKey : event.metaKey;
  return (
    modifier === parts.includes('Mod') &&
    !isOther &&
    event.altKey === parts.includes('Alt') &&
    (event.shiftKey === parts.includes('Shift') || isSign(key)) &&
    isKey(event, key)
  );
}

/** On a Mac, a click with Ctrl opens the context menu. The browser reports it as a press of the left button. */
export function isMenuClick({ ctrlKey }: Pick<MouseEvent, 'ctrlKey'>): boolean {
  return isMac && ctrlKey;
}

/** Returns which of the two the shortcut asks for, or null if it is another one. */
export function undoOrRedo(event: Keys): 'undo' | 'redo' | null {
  if (matchesShortcut(event, 'Mod+Z')) return 'undo';
  return matchesShortcut(event, ['Mod+Shift+Z', 'Mod+Y']) ? 'redo' : null;
}

/**
 * Latin letters match by the typed character. With a Korean layout, and for digits and symbols, the position on the
 * keyboard also matches.
 */
function isKey({ key, code }: Keys, wanted: string): boolean {
  if (key.toLowerCase() === wanted.toLowerCase()) return true;
  return !/^[a-z]$/i.test(key) && [`Key${wanted}`, `Digit${wanted}`, CODES[wanted]].includes(code);
}

const CODES: Readonly<Record<string, string>> = { '[': 'BracketLeft', ']': 'BracketRight', '+': 'Equal', '-': 'Minus' };

/** Some keyboard layouts need Shift to type these characters, so Shift is ignored for them. */
function isSign(key: string): boolean {
  return key === '+' || key === '-';
}

export function firstShortcut(shortcut: string | readonly string[] | undefined): string | undefined {
  return typeof shortcut === 'string' ? shortcut : shortcut?.[0];
}
