/** Moves the selected pixels of a layer. Alt moves a copy and keeps the original. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import { type Selection, selectionOutlinePath } from '../document/selection.ts';
import { type Canvas, createCanvas, drawOn } from '../document/surfaces.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { withinCanvasLimit } from '../editor/transformLayer.ts';
import { boundsOfSelection, shiftSelection } from '../selection/selections.ts';
import { type Gesture, snappedLine, type ToolPoint } from './gesture.ts';
import { paintTarget } from './paintTools.ts';

export function startMovingPixels(editor: ImageEditor, start: ToolPoint): Gesture | null {
  const { selection } = editor.document.state.getState();
  const target = paintTarget(editor, { addsLayer: false, at: start });
  const piece = selection && selectedPixels(editor, selection);
  // Don't start a stroke for an empty layer. It would never end, and undo and saving would wait for it.
  if (!selection || !target || !piece) return null;
  // Not `target.field`: a layer that just got a mask has it selected, and its pixels would be drawn into the mask.
  const painting = editor.document.startPainting(target.layerId, 'canvas', { isClipped: false });
  if (!painting) return null;
  const outline = new Path2D(selectionOutlinePath(selection));
  const home = boundsOfSelection(selection);
  let by: Point = { x: 0, y: 0 };

  function show(next: Point): void {
    const areas = [placedAt(piece?.box ?? home, by), placedAt(piece?.box ?? home, next), home];
    by = next;
    const area = unionOf(areas);
    if (!area || !piece) return;
    painting?.restore(area);
    painting?.draw(area, (pen) => {
      if (!start.alt) {
        pen.save();
        pen.globalCompositeOperation = 'destination-out';
        pen.fill(outline);
        pen.restore();
      }
      pen.drawImage(piece.canvas, piece.box.x + by.x, piece.box.y + by.y);
    });
    editor.ui.setState({
      draft: { kind: 'outline', path: selectionOutlinePath(shiftSelection(selection as Selection, by)) },
    });
  }

  return {
    move(points) {
      const last = points.at(-1);
      const to = last?.shift ? snappedLine(start, last) : last;
      if (to) show({ x: Math.round(to.x - start.x), y: Math.round(to.y - start.y) });
    },
    end(_, hasMoved) {
      editor.ui.setState({ draft: null });
      if (hasMoved) painting.commit({ selection: shiftSelection(selection, by) });
      else painting.cancel();
    },
    cancel() {
      editor.ui.setState({ draft: null });
      painting.cancel();
    },
  };
}

/** Returns the selected pixels of the active layer. */
export function selectedPixels(editor: ImageEditor, selection: Selection): { canvas: Canvas; box: Rect } | null {
  const layer = editor.activeLayer();
  const source = layer && editor.document.surfaces.get(layer.id)?.canvas;
  if (layer?.type !== 'raster' || !source) return null;
  const { x, y, width, height } = boundsOfSelection(selection);
  const bounds = { x: Math.floor(x), y: Math.floor(y), width: Math.ceil(width) + 1, height: Math.ceil(height) + 1 };
  // At a small zoom, a selection can extend far beyond the document. On a canvas of that size, the pixels would be lost.
  const box = withinCanvasLimit(bounds, editor.doc());
  const canvas = drawOn(createCanvas(box.width, box.height), (pen) => {
    pen.translate(-box.x, -box.y);
    pen.clip(new Path2D(selectionOutlinePath(selection)));
    pen.drawImage(source, layer.x, layer.y, layer.width, layer.height);
  });
  return { canvas, box };
}

function placedAt(box: Rect, by: Point): Rect {
  return { ...box, x: box.x + by.x, y: box.y + by.y };
}
