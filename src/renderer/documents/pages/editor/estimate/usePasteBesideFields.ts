import { type RefObject, useEffect, useRef } from 'react';

/**
 * Calls `paste` if the user pastes after a click beside the fields, for example on the total. The editor would replace the whole
 * estimate. It would also remove it when the user cuts, although it doesn't look selected.
 */
export function usePasteBesideFields(
  frame: RefObject<HTMLElement | null>,
  paste: (copied: DataTransfer) => void,
): void {
  const latest = useRef(paste);
  latest.current = paste;
  useEffect(() => {
    const { current } = frame;
    if (!current) return;
    const onPasteOrCut = (event: ClipboardEvent) => {
      if ((event.target as Element).matches('[data-field]')) return;
      event.stopPropagation();
      if (event.type !== 'paste' || !event.clipboardData) return;
      event.preventDefault();
      latest.current(event.clipboardData);
    };
    current.addEventListener('paste', onPasteOrCut);
    current.addEventListener('cut', onPasteOrCut);
    return () => {
      current.removeEventListener('paste', onPasteOrCut);
      current.removeEventListener('cut', onPasteOrCut);
    };
  }, [frame]);
}
