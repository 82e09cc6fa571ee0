import { type RefObject, useEffect, useRef } from 'react';
import { readCopiedFromBoard } from '../../../../project/pictures/copiedFromBoard.ts';
import { OWN_CONTENT } from '../pictures/incomingContent.ts';

/**
 * Calls `paste` if the user pastes after a click beside the fields, for example on the total. The editor would replace the whole
 * estimate. It would also remove it when the user cuts, although it doesn't look selected. Images are added below the estimate,
 * also if they are pasted into a field.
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
      const hasImages = type === 'paste' && copied !== null && hasOnlyImages(copied);
      if (!hasImages && (event.target as Element).matches('[data-field]')) return;
      event.stopPropagation();
      if (type !== 'paste' || !copied) return;
      event.preventDefault();
      if (!hasImages) return latest.current(copied);
      // The editor adds images below the estimate. It would ignore the original event, because it comes from a field or a
      // button.
      const passedOn = new ClipboardEvent(type, { clipboardData: copied, cancelable: true });
      current.closest('.bn-editor')?.dispatchEvent(passedOn);
    };
    current.addEventListener('paste', onPasteOrCut);
    current.addEventListener('cut', onPasteOrCut);
    return () => {
      current.removeEventListener('paste', onPasteOrCut);
      current.removeEventListener('cut', onPasteOrCut);
    };
  }, [frame]);
}

/**
 * The clipboard contains the images of boards and pages without files, and those of pages with their names as text, and often
 * with the ends of the lines around them.
 */
function hasOnlyImages(copied: DataTransfer): boolean {
  const { body } = new DOMParser().parseFromString(copied.getData(OWN_CONTENT), 'text/html');
  const blocks = [...body.querySelectorAll<HTMLElement>('[data-content-type]:not(:has(> .bn-inline-content:empty))')];
  if (blocks.length > 0) return blocks.every(({ dataset }) => dataset.contentType === 'image');
  if (copied.getData('text/plain')) return false;
  const fromBoard = readCopiedFromBoard(copied.getData('text/html'));
  return copied.files.length > 0 || fromBoard?.hasImages === true || fromBoard?.hasSketch === true;
}
