import { useEffect, useRef } from 'react';

const waiting: (() => void)[] = [];

/** Calls `print` for Ctrl+P. If several screens use it, only the one that was opened last is printed. */
export function usePrintShortcut(print: () => void): void {
  const current = useRef(print);
  current.current = print;
  useEffect(() => {
    const run = () => current.current();
    waiting.push(run);
    return () => void waiting.splice(waiting.indexOf(run), 1);
  }, []);
}

/** Without this, the browser would print the window with its menus and buttons. */
export function followPrintShortcut(): void {
  addEventListener('keydown', (event) => {
    const { code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
    if (code !== 'KeyP' || !(ctrlKey || metaKey) || altKey || shiftKey) return;
    const isHandled = event.defaultPrevented;
    event.preventDefault();
    if (!isHandled && !repeat) waiting.at(-1)?.();
  });
}
