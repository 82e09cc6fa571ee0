/** Draws a freehand stroke. It uses every pointer position, including those between two frames. */
import type { Point } from '../../../shared/board/model.ts';
import { createFlowStroke } from '../strokes/flowStrokes.ts';
import { toolOptions } from '../tools/toolOptions.ts';
import { coalescedPointerPoints } from './coalescedPointerPoints.ts';
import type { BeginGesture } from './gesture.ts';

export const beginDraw: BeginGesture = ({ canvas, point }) => {
  if (!canvas.isEditable()) return null;
  const { pen, penColors, brushSize } = toolOptions.getState();
  const id = `stroke_${crypto.randomUUID()}`;
  const points: Point[] = [point];
  const stroke = () =>
    createFlowStroke({ id, tool: pen, color: penColors[pen], brushSize, zoom: canvas.viewport.get().zoom, points });
  canvas.select({});
  return {
    move(_point, event) {
      points.push(...coalescedPointerPoints(event).map(canvas.viewport.toBoard));
      const drawn = stroke();
      if (drawn) canvas.setDraft({ stroke: drawn });
    },
    end() {
      const drawn = stroke();
      if (drawn) canvas.edit([{ type: 'strokes.add', strokes: [drawn] }]);
      canvas.setDraft(null);
    },
    cancel: () => canvas.setDraft(null),
  };
};
