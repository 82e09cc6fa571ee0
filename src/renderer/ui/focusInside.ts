import { type RefObject, useEffect } from 'react';

/** Focuses a layer that covers the page, such as an image viewer, and keeps the focus in it. */
export function useFocusInside(layer: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    if (!layer.current) return;
    layer.current.focus({ preventScroll: true });
    return keepFocusInside(layer.current);
  }, [layer]);
}

/**
 * Moves the focus to `target` if the focused element is disabled or removed. Otherwise nothing would have the focus,
 * and the next keys would go to the page behind the layer: Delete would remove the selected nodes of a board.
 */
export function keepFocusInside(layer: HTMLElement, target: HTMLElement = layer): () => void {
  const observer = new MutationObserver(() => {
    if (document.activeElement?.matches('body, :disabled')) target.focus({ preventScroll: true });
  });
  observer.observe(layer, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  return () => observer.disconnect();
}
