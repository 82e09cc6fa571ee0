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
      const { type, clipboardData: copied } = event;
      if ((event.target as Element).matches('[data-field]')) return;
      // The editor adds images below the estimate.
      if (type === 'paste' && copied?.files.length && !copied.getData('text/plain')) return;
      event.stopPropagation();
      if (type !== 'paste' || !copied) return;
      event.preventDefault();
      latest.current(copied);
    };
    current.addEventListener('paste', onPasteOrCut);
    current.addEventListener('cut', onPasteOrCut);
    return () => {
      current.removeEventListener('paste', onPasteOrCut);
      current.removeEventListener('cut', onPasteOrCut);
    };
  }, [frame]);
}
