import { useEffect, useRef, useState } from 'react';

/**
 * Accepts files that are dropped anywhere in the window, unless it shows a dialog. Returns true while files are dragged
 * over it.
 */
export function useDroppedFiles(onFiles: (files: readonly File[], event: DragEvent) => void): boolean {
  const [isOver, setOver] = useState(false);
  const newest = useRef(onFiles);
  newest.current = onFiles;
  useEffect(() => {
    const ending = new AbortController();
    const { signal } = ending;
    const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false;
    const accept = (event: DragEvent) => {
      if (!bringsFiles(event)) return;
      event.preventDefault();
      setOver(!isBehindDialog());
    };
    // If the page below the pointer changes right before the drop, there is only a `dragenter` event.
    addEventListener('dragenter', accept, { signal });
    addEventListener('dragover', accept, { signal });
    addEventListener('dragleave', ({ relatedTarget }) => relatedTarget === null && setOver(false), { signal });
    addEventListener(
      'drop',
      (event) => {
        setOver(false);
        if (!bringsFiles(event)) return;
        // Otherwise, the browser would open the file.
        event.preventDefault();
        if (!isBehindDialog()) newest.current([...(event.dataTransfer?.files ?? [])], event);
      },
      { signal },
    );
    return () => ending.abort();
  }, []);
  return isOver;
}

function isBehindDialog(): boolean {
  return document.querySelector('[aria-modal="true"]') !== null;
}
