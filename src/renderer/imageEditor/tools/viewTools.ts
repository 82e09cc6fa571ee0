/** The tools that don't change the pixels: hand, zoom, eyedropper and the crop frame. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { toCanvas } from '../canvas/view.ts';
import { composeDocument } from '../document/compositing/composeDocument.ts';
import { pickDocumentColor } from '../document/documentActions.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { shiftLayer } from '../editor/layerEdits.ts';
import { draggedBox, type StartGesture, type ToolPoint } from './gesture.ts';
import { setToolOptions, toolOptions } from './toolOptions.ts';

const startHand: StartGesture = (editor, start) => {
  const { view: first } = editor.ui.getState();
  const grabbed = toCanvas(first, start);
  return {
    move(points) {
      const last = points.at(-1);
      const { view } = editor.ui.getState();
      if (!last) return;
      const now = toCanvas(view, last);
      editor.setView({ ...first, x: first.x + now.x - grabbed.x, y: first.y + now.y - grabbed.y });
    },
  };
};

/** A click zooms in by one step, or out with Alt. Dragging zooms continuously. */
const startZoom: StartGesture = (editor, start) => {
  const { view: first } = editor.ui.getState();
  const anchor = toCanvas(first, start);
  return {
    move(points) {
      const last = points.at(-1);
      if (!last) return;
      const way = toCanvas(editor.ui.getState().view, last).x - anchor.x;
      editor.setView(first);
      editor.zoomTo(first.zoom * 2 ** (way / 100), anchor);
    },
    end(to, hasMoved) {
      if (!hasMoved) editor.zoomBy(to.alt ? -CLICK_STEPS : CLICK_STEPS, anchor);
    },
  };
};

/** A click zooms further than one step of the wheel. */
const CLICK_STEPS = 2;

const startEyedropper: StartGesture = (editor, start) => {
  const pick = (point: ToolPoint) => {
    const color = colorAt(editor, point);
    if (color)
      editor.setColors(point.alt && !editor.ui.getState().heldTool ? { background: color } : { foreground: color });
  };
  pick(start);
  return {
    move(points) {
      const last = points.at(-1);
      if (last) pick(last);
    },
  };
};

/**
 * Returns the visible color at a point, including all layers and adjustments. Returns null outside the document and for
 * transparent pixels.
 */
export function colorAt(editor: ImageEditor, point: { x: number; y: number }): string | null {
  const doc = editor.doc();
  const [x, y] = [Math.floor(point.x), Math.floor(point.y)];
  if (x < 0 || y < 0 || x >= doc.width || y >= doc.height) return null;
  const layers = doc.layers.map((layer) => shiftLayer(layer, { x: -x, y: -y }));
  const pixel = composeDocument({ ...doc, width: 1, height: 1, layers }, editor.document.surfaces);
  return pickDocumentColor(pixel, pixel, { x: 0, y: 0 });
}

const startCrop: StartGesture = (editor, start) => {
  if (editor.isReadOnly) return null;
  return {
    move(points) {
      const last = points.at(-1);
      if (last) editor.ui.setState({ crop: cropBox(start, last) });
    },
  };
};

function cropBox(start: ToolPoint, to: ToolPoint): Rect {
  const box = draggedBox(start, to);
  const ratio = ratioOf(toolOptions.getState().crop.ratio);
  const width = Math.max(1, box.width);
  const height = ratio ? Math.max(1, Math.round(width / ratio)) : Math.max(1, box.height);
  // The corner where the drag started stays fixed.
  const y = ratio && to.y < start.y ? box.y + box.height - height : box.y;
  return { x: box.x, y, width, height };
}

/** Also applies the ratio to the current crop frame, which shrinks around its center. */
export function chooseCropRatio(editor: ImageEditor, text: string): void {
  setToolOptions('crop', { ratio: text });
  const { crop } = editor.ui.getState();
  const ratio = ratioOf(text);
  if (!crop || !ratio) return;
  const width = Math.max(1, Math.round(Math.min(crop.width, crop.height * ratio)));
  const height = Math.max(1, Math.round(width / ratio));
  const [x, y] = [crop.x + (crop.width - width) / 2, crop.y + (crop.height - height) / 2];
  editor.ui.setState({ crop: { x: Math.round(x), y: Math.round(y), width, height } });
}

/** Converts "16:9" to a number. Returns null for any aspect ratio. */
export function ratioOf(text: string): number | null {
  const [width, height] = text.split(':').map(Number);
  return width && height ? width / height : null;
}

export const VIEW_GESTURES = {
  hand: startHand,
  zoom: startZoom,
  eyedropper: startEyedropper,
  crop: startCrop,
};
