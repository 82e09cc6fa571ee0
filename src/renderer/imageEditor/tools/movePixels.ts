/** Moves the selected pixels of a layer. Alt moves a copy and keeps the original. */
import type { Point } from '../../../shared/board/model.ts';
import { selectionOutlinePath } from '../document/selection.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { moveBy } from '../editor/transformLayer.ts';
import { dropPixels, liftPixels, showPixels } from '../editor/transformPixels.ts';
import { shiftSelection } from '../selection/selections.ts';
import { type Gesture, snappedLine, type ToolPoint } from './gesture.ts';
import { paintTarget } from './paintTools.ts';

export function startMovingPixels(editor: ImageEditor, start: ToolPoint): Gesture | null {
  const { selection } = editor.document.state.getState();
  const target = paintTarget(editor, { addsLayer: false });
  const lifted = selection && liftPixels(editor, selection);
  // Don't start a stroke for an empty layer. It would never end, and undo and saving would wait for it.
  if (!selection || !target || !lifted) return null;
  // Not `target.field`: a layer that just got a mask has it selected, and its pixels would be drawn into the mask.
  const painting = editor.document.startPainting(target.layerId, 'canvas', { isClipped: false });
  if (!painting) return null;
  const pixels = { ...lifted, isCopy: start.alt };
  let by: Point = { x: 0, y: 0 };

  const show = (next: Point) => {
    showPixels(painting, pixels, moveBy(next.x, next.y), moveBy(by.x, by.y));
    by = next;
    editor.ui.setState({ draft: { kind: 'outline', path: selectionOutlinePath(shiftSelection(selection, by)) } });
  };

  return {
    move(points) {
      const last = points.at(-1);
      const to = last?.shift ? snappedLine(start, last) : last;
      if (to) show({ x: Math.round(to.x - start.x), y: Math.round(to.y - start.y) });
    },
    end(_, hasMoved) {
      editor.ui.setState({ draft: null });
      if (hasMoved) dropPixels(editor.document, painting, pixels, moveBy(by.x, by.y));
      else painting.cancel();
    },
    cancel() {
      editor.ui.setState({ draft: null });
      painting.cancel();
    },
  };
}
