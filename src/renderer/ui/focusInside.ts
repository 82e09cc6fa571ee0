import { type RefObject, useEffect } from 'react';
import { followWorkArea } from './workArea.ts';

/** Makes a layer that covers the page, such as an image viewer, the work area, and keeps the focus in it. */
export function useFocusInside(layer: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const { current } = layer;
    if (!current) return;
    const focus = () => {
      current.focus({ preventScroll: true });
      // The arrow keys turn or move what is shown, for example a 3D model. It can't be focused before it has loaded.
      current.querySelector<HTMLElement>('[data-entry]')?.focus({ preventScroll: true, focusVisible: false });
    };
    // A menu that closes in the same render would otherwise move the focus back to the board, and the next Delete would
    // remove the selected image there.
    queueMicrotask(focus);
    const releases = [followWorkArea(current, focus), keepFocusInside(current, focus)];
    return () => {
      for (const release of releases) release();
    };
  }, [layer]);
}

/**
 * Keeps cut, paste and undo from the page behind a layer, until the returned function is called. Without a focused field,
 * the browser sends them to the body instead of the layer, and undo to the text that was edited last. Ctrl+X would then cut
 * the selected nodes of the board behind it.
 */
export function keepCommandsFromPage(): () => void {
  const ending = new AbortController();
  const stop = (event: ClipboardEvent) => {
    const isForField = event.target instanceof Element && event.target.closest('input, textarea, [contenteditable]');
    if (!isForField) event.stopPropagation();
  };
  for (const type of ['cut', 'paste'] as const) addEventListener(type, stop, { capture: true, signal: ending.signal });
  const stopUndo = (event: InputEvent) => {
    const isFocused = event.target instanceof Element && event.target.contains(document.activeElement);
    if (!event.inputType.startsWith('history') || isFocused) return;
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('beforeinput', stopUndo, { capture: true, signal: ending.signal });
  return () => ending.abort();
}

/**
 * Calls `focus` if the focused element is disabled or removed. Otherwise nothing would have the focus, and the next keys would
 * go to the page behind the layer: Delete would remove the selected nodes of a board. Also calls it when something appears in a
 * focused layer, and keeps cut, paste and undo from that page.
 */
export function keepFocusInside(layer: HTMLElement, focus: () => void): () => void {
  const observer = new MutationObserver(() => {
    const { activeElement } = document;
    if (activeElement === layer || activeElement?.matches('body, :disabled')) focus();
  });
  observer.observe(layer, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  const releaseCommands = keepCommandsFromPage();
  return () => {
    observer.disconnect();
    releaseCommands();
  };
}

/**
 * Moves the focus to the panel if the focused element in it is removed, for example the row of a deleted file. Otherwise,
 * the next Delete would remove what is selected on the board beside it.
 */
export function useFocusOfRemoved(panel: RefObject<HTMLElement | null>, isOpen: boolean): void {
  useEffect(() => {
    const element = panel.current;
    if (!isOpen || !element) return;
    let focused: Element | null = null;
    const arrive = ({ target }: FocusEvent) => {
      focused = target as Element;
    };
    // The browser also sends this event while it removes the element. Only the next microtask can tell the difference.
    const leave = ({ target }: FocusEvent) =>
      queueMicrotask(() => {
        if (focused === target && focused?.isConnected) focused = null;
      });
    const observer = new MutationObserver(() => {
      if (!focused || focused.isConnected) return;
      focused = null;
      if (document.activeElement !== document.body) return;
      // Only for this moment: a click on the background of the panel must not take the keyboard from the board.
      element.tabIndex = -1;
      element.focus({ preventScroll: true });
      element.addEventListener('blur', () => element.removeAttribute('tabindex'), { once: true });
    });
    observer.observe(element, { subtree: true, childList: true });
    element.addEventListener('focusin', arrive);
    element.addEventListener('focusout', leave);
    return () => {
      observer.disconnect();
      element.removeEventListener('focusin', arrive);
      element.removeEventListener('focusout', leave);
    };
  }, [panel, isOpen]);
}
