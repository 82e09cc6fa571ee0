import { useEffect, useRef } from 'react';
import { needsKey } from '../../../board/keyboard/isEditableTarget.ts';

/** Handles the keys of the tools on a picture. `press` returns true if it has used the key. */
export function useStageKeys(press: (event: KeyboardEvent) => boolean): void {
  const latest = useRef(press);
  latest.current = press;
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (needsKey(event.target, event.key) || event.altKey || event.isComposing || !latest.current(event)) return;
      event.preventDefault();
      // The board behind the editor has the same shortcuts.
      event.stopPropagation();
    };
    addEventListener('keydown', listen, { capture: true });
    return () => removeEventListener('keydown', listen, { capture: true });
  }, []);
}
