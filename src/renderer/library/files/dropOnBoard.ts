/** Creates a card on the board for each file that is dragged there from the file list. */
import { useEffect } from 'react';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { workArea } from '../../ui/workArea.ts';
import { FILE_DRAG_TYPE, readDraggedFiles } from './draggedFiles.ts';
import { fileCards } from './fileCards.tsx';

export function DroppedFiles() {
  const canvas = useCanvas();
  useEffect(() => {
    function take(event: DragEvent): void {
      const { dataTransfer, target, clientX: x, clientY: y } = event;
      if (!dataTransfer?.types.includes(FILE_DRAG_TYPE)) return;
      if (!(target instanceof Element) || !target.closest('[data-board-canvas]')) return;
      event.preventDefault();
      event.stopPropagation();
      if (!canvas.isEditable()) return;
      // The dropped cards are selected. If the list kept the focus, Delete would delete the file instead of its card.
      canvas.endEditing();
      workArea.current?.focus({ preventScroll: true });
      const at = canvas.viewport.toBoard({ x, y });
      const merge = `files ${crypto.randomUUID()}`;
      for (const file of readDraggedFiles(dataTransfer)) {
        fileCards.place(canvas, { ...file, title: file.name }, at, { merge });
      }
    }
    // Runs before the board's own listener, which would treat the drop as pasted content.
    addEventListener('drop', take, { capture: true });
    return () => removeEventListener('drop', take, { capture: true });
  }, [canvas]);
  return null;
}
