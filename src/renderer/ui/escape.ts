import { useEffect, useRef } from 'react';

interface Layer {
  close(): void;
}

/** The open layers, with the topmost last. */
const layers: Layer[] = [];

/**
 * Closes only the topmost layer on Escape. Menus, lists and IME compositions handle the key first, and so does any
 * element marked with `data-own-escape`, for example a text editor below an open panel.
 */
export function useEscape(open: boolean, close: () => void): void {
  const newest = useRef(close);
  newest.current = close;
  useEffect(() => {
    if (!open) return;
    const layer: Layer = { close: () => newest.current() };
    layers.push(layer);
    if (layers.length === 1) addEventListener('keydown', closeTopmost, { capture: true });
    return () => {
      layers.splice(layers.indexOf(layer), 1);
      if (layers.length === 0) removeEventListener('keydown', closeTopmost, { capture: true });
    };
  }, [open]);
}

function closeTopmost(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.isComposing || isHandledElsewhere(event)) return;
  event.stopPropagation();
  layers.at(-1)?.close();
}

const HANDLES_ESCAPE = '[data-mantine-escape-popover], [aria-expanded="true"], [data-own-escape]';

function isHandledElsewhere(event: KeyboardEvent): boolean {
  // The first Escape only clears a search field.
  if (event.target instanceof HTMLInputElement && event.target.type === 'search' && event.target.value) return true;
  return event.composedPath().some((node) => node instanceof Element && node.matches(HANDLES_ESCAPE));
}
