import styles from './Shortcut.module.css';

const isMac = /mac/i.test(navigator.platform);

const KEY_SIGNS: Readonly<Record<string, string>> = isMac
  ? { Mod: '⌘', Alt: '⌥', Shift: '⇧', Enter: '↩', Backspace: '⌫', Escape: 'Esc' }
  : { Mod: 'Ctrl', Escape: 'Esc' };

/**
 * Shows a shortcut in the notation of the operating system. "Mod" is Command on a Mac and Ctrl elsewhere:
 * "Mod+Shift+Z".
 */
export function Shortcut({ keys, plain = false }: { keys: string; plain?: boolean }) {
  const signs = keys.split('+').map((key) => KEY_SIGNS[key] ?? key);
  return (
    <kbd className={styles.keys} data-plain={plain || undefined}>
      {signs.join(isMac ? '' : '+')}
    </kbd>
  );
}
