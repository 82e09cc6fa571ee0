import { useLayoutEffect, useRef } from 'react';

/**
 * For fields that save their text on blur. React sends no blur event when it removes a focused field, for example after
 * the back button of the mouse, so the text would be lost. `save` is also called if nothing was typed.
 */
export function useSaveOnUnmount(save: () => void): void {
  const latest = useRef(save);
  latest.current = save;
  useLayoutEffect(() => () => latest.current(), []);
}
