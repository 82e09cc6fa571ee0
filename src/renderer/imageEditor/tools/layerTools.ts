/** The tools that move or create layers: move, text and shapes. */
import { expandRect, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { ImageLayer, TextLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { i18n } from '../../locales/index.ts';
import { createCanvas, drawOn } from '../document/surfaces.ts';
import { hitLayers } from '../editor/hitLayers.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { addLayerAbove, shiftLayers, topLayers } from '../editor/layerEdits.ts';
import { COMMON_FIELDS, newLayerId, numberedName } from '../editor/newLayers.ts';
import { withinCanvasLimit } from '../editor/transformLayer.ts';
import { isSelected } from '../selection/selections.ts';
import { draggedBox, type StartGesture, snappedLine, type ToolPoint } from './gesture.ts';
import { startMovingPixels } from './movePixels.ts';
import { type ToolOptions, toolOptions } from './toolOptions.ts';

const startMove: StartGesture = (editor, start) => {
  const { document, ui, isReadOnly } = editor;
  const { selection } = document.state.getState();
  if (selection && isSelected(selection, start)) return isReadOnly ? null : startMovingPixels(editor, start);
  if (toolOptions.getState().move.autoSelect && !start.mod) {
    const hit = hitLayers(editor, start)[0];
    if (hit && !ui.getState().selectedIds.has(hit.id)) editor.chooseLayer(hit.id, { adds: start.shift });
  }
  const { selectedIds } = ui.getState();
  if (isReadOnly || selectedIds.size === 0) return {};
  const wayTo = (point: ToolPoint) => {
    const to = point.shift ? snappedLine(start, point) : point;
    return { x: Math.round(to.x - start.x), y: Math.round(to.y - start.y) };
  };
  const layerIds = new Set(topLayers(editor.doc().layers, selectedIds).map(({ id }) => id));
  return {
    move(points) {
      const last = points.at(-1);
      if (last) ui.setState({ moving: { layerIds, by: wayTo(last) } });
    },
    end(to, hasMoved) {
      ui.setState({ moving: null });
      if (hasMoved) document.change((doc) => shiftLayers(doc, layerIds, wayTo(to)));
    },
    cancel: () => ui.setState({ moving: null }),
  };
};

const startText: StartGesture = (editor, start) => {
  if (editor.isReadOnly) return null;
  return {
    end() {
      const hit = hitLayers(editor, start).find((layer) => layer.type === 'text');
      const isWriting = editor.ui.getState().textId !== null;
      if (hit) {
        editor.chooseLayer(hit.id);
        editor.ui.setState({ textId: hit.id, textStart: null });
        // A click outside a text only ends the editing. The next click creates a new text.
      } else if (isWriting) editor.ui.setState({ textId: null });
      else editor.ui.setState({ textId: newLayerId(), textStart: { x: start.x, y: start.y } });
    },
  };
};

export function newTextLayer(id: string, { x, y }: Point, options: ToolOptions['text'], color: string): TextLayer {
  const { align, ...style } = options;
  return {
    ...COMMON_FIELDS,
    id,
    type: 'text',
    name: i18n.t('imageEditor:layers.textName'),
    text: '',
    ...style,
    x: Math.round(x),
    y: Math.round(y - style.size / 2),
    align: align as TextLayer['align'],
    color,
    underline: false,
    strike: false,
  };
}

type ShapeKind = 'rectangle' | 'ellipse' | 'line';

/** Each shape gets a new layer, so that it can be moved and deleted. */
function drawShape(kind: ShapeKind): StartGesture {
  return (editor, start) => {
    if (editor.isReadOnly) return null;
    const shapeTo = (to: ToolPoint) => shapeOf(editor, kind, start, to);
    return {
      move(points) {
        const last = points.at(-1);
        if (last) editor.ui.setState({ draft: { kind: 'shape', ...shapeTo(last) } });
      },
      end(to, hasMoved) {
        editor.ui.setState({ draft: null });
        if (hasMoved) addShape(editor, kind, shapeTo(to));
      },
      cancel: () => editor.ui.setState({ draft: null }),
    };
  };
}

interface Shape {
  path: string;
  fill: string | null;
  stroke: string | null;
  strokeWidth: number;
  box: Rect;
}

function shapeOf(editor: ImageEditor, kind: ShapeKind, start: Point, to: ToolPoint): Shape {
  const { isFilled, strokeWidth, radius } = toolOptions.getState().shape;
  const color = editor.doc().foreground;
  if (kind === 'line') {
    const end = to.shift ? snappedLine(start, to) : to;
    const box = draggedBox(start, { ...end, shift: false, alt: false, mod: false, pressure: 1 });
    return { path: `M${start.x} ${start.y}L${end.x} ${end.y}`, fill: null, stroke: color, strokeWidth, box };
  }
  const box = draggedBox(start, to);
  const look = isFilled ? { fill: color, stroke: null } : { fill: null, stroke: color };
  return { path: kind === 'ellipse' ? ellipsePath(box) : rectanglePath(box, radius), ...look, strokeWidth, box };
}

function ellipsePath({ x, y, width, height }: Rect): string {
  const [middle, radii] = [y + height / 2, `${width / 2} ${height / 2}`];
  return `M${x} ${middle}A${radii} 0 0 1 ${x + width} ${middle}A${radii} 0 0 1 ${x} ${middle}Z`;
}

function rectanglePath({ x, y, width, height }: Rect, wanted: number): string {
  const radius = Math.min(wanted, width / 2, height / 2);
  const [wide, high] = [width - 2 * radius, height - 2 * radius];
  const turn = (dx: number, dy: number) => (radius ? `a${radius} ${radius} 0 0 1 ${dx} ${dy}` : '');
  return [
    `M${x + radius} ${y}h${wide}${turn(radius, radius)}`,
    `v${high}${turn(-radius, radius)}h${-wide}${turn(-radius, -radius)}`,
    `v${-high}${turn(radius, -radius)}Z`,
  ].join('');
}

function addShape(editor: ImageEditor, kind: ShapeKind, { path, fill, stroke, strokeWidth, box }: Shape): void {
  const reach = stroke ? Math.ceil(strokeWidth / 2) + 1 : 0;
  const whole = expandRect(box, reach);
  if (whole.width < 1 || whole.height < 1) return;
  const doc = editor.doc();
  // At a small zoom, a shape can extend far beyond the document. A layer of that size could not be saved.
  const place = withinCanvasLimit(whole, doc);
  const canvas = drawOn(createCanvas(place.width, place.height), (pen) => {
    pen.translate(-place.x, -place.y);
    const shape = new Path2D(path);
    if (fill) {
      pen.fillStyle = fill;
      pen.fill(shape);
    }
    if (stroke) {
      pen.strokeStyle = stroke;
      pen.lineWidth = strokeWidth;
      pen.lineCap = 'round';
      pen.stroke(shape);
    }
  });
  const layer: ImageLayer = {
    ...COMMON_FIELDS,
    id: newLayerId(),
    type: 'raster',
    name: numberedName(doc, i18n.t(`imageEditor:tools.${kind}`)),
    ...place,
    pixels: null,
  };
  editor.document.change((each) => addLayerAbove(each, each.activeLayerId, layer), {
    surfaces: [[layer.id, 'canvas', canvas]],
  });
  editor.chooseLayer(layer.id);
}

export const LAYER_GESTURES = {
  move: startMove,
  text: startText,
  rectangle: drawShape('rectangle'),
  ellipse: drawShape('ellipse'),
  line: drawShape('line'),
};
