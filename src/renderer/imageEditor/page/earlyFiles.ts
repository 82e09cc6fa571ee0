/** Keeps images that users drop or paste while a document is still opening, which takes a while for large photos. */
import { useEffect } from 'react';
import { useDroppedFiles } from '../../ui/useDroppedFiles.ts';

let files: File[] = [];

export function useEarlyFiles(): void {
  useDroppedFiles((dropped) => files.push(...dropped));
  useEffect(() => {
    // Files for a document that could not be opened don't belong to this one.
    files = [];
    const keep = (event: ClipboardEvent) => {
      const pasted = event.clipboardData?.files ?? [];
      if (pasted.length) event.preventDefault();
      files.push(...pasted);
    };
    addEventListener('paste', keep);
    return () => removeEventListener('paste', keep);
  }, []);
}

/** Returns each file only once. */
export function takeEarlyFiles(): File[] {
  return files.splice(0);
}
