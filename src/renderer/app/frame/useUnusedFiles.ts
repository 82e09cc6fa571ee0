import { useEffect } from 'react';
import { showUnusedFiles } from '../../platform/errors/fileNotices.ts';

/**
 * Tells users where their files can go if they drop or paste them where nothing takes them, for example on a sheet. Otherwise,
 * the program would seem to have lost them.
 */
export function useUnusedFiles(): void {
  useEffect(() => {
    const ending = new AbortController();
    const { signal } = ending;
    let isOwnDrag = false;
    const accept = (event: DragEvent) => {
      // Without this, there would be no `drop` event. Dragged images of the page also count as files.
      if (!isOwnDrag && event.dataTransfer?.types.includes('Files')) event.preventDefault();
    };
    const explain = (event: DragEvent | ClipboardEvent) => {
      const transfer = 'dataTransfer' in event ? event.dataTransfer : event.clipboardData;
      // Spreadsheets also put an image of the copied cells on the clipboard.
      if (isOwnDrag || !transfer?.files.length || transfer.getData('text/plain')) return;
      // Other listeners of the window may take the files after this one.
      setTimeout(() => {
        if (!event.defaultPrevented) showUnusedFiles(event.type === 'drop' ? 'dropped' : 'pasted');
      });
    };
    addEventListener('dragstart', () => (isOwnDrag = true), { signal, capture: true });
    addEventListener('dragend', () => (isOwnDrag = false), { signal, capture: true });
    addEventListener('dragenter', accept, { signal });
    addEventListener('dragover', accept, { signal });
    addEventListener('drop', explain, { signal });
    addEventListener('paste', explain, { signal });
    return () => ending.abort();
  }, []);
}
