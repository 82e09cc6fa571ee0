/** Finds the layers under the pointer. */
import { containsPoint, expandRect, intersectionOf, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import type { ImageLayer, TextLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { layoutTextLayer } from '../document/compositing/textLayers.ts';
import { surfaceAlphaBounds } from '../document/documentActions.ts';
import { createCanvas, penOf, type SurfaceStore } from '../document/surfaces.ts';
import type { ImageEditor } from './imageEditor.ts';
import { boxAfter, IDENTITY } from './transformLayer.ts';

/** The distance at which a layer still counts as hit, in screen pixels. */
const HIT_RADIUS = 4;
/** Pixels with less alpha count as transparent, for example those of a shadow. */
const SEEN_ALPHA = 12;

/** Returns the layers that are visible at this point, the topmost first. Pixels that are nearly transparent are ignored. */
export function hitLayers(editor: ImageEditor, point: Point): ImageLayer[] {
  const radius = HIT_RADIUS / editor.ui.getState().view.zoom;
  const within = (layers: readonly ImageLayer[]): ImageLayer[] =>
    layers
      .flatMap((layer, index) => {
        // Results of AI edits often cover the whole picture, and their masks hide everything but a small part.
        if (!layer.visible || isMaskedOut(editor, layer, point)) return [];
        const base = layer.clipped ? layers.slice(0, index).findLast(({ clipped }) => !clipped) : undefined;
        if (base && base.type !== 'adjustment' && within([base]).length === 0) return [];
        if (layer.type === 'group') return [within(layer.children)];
        return isHit(editor, layer, point, radius) ? [[layer]] : [];
      })
      .toReversed()
      .flat();
  return within(editor.doc().layers);
}

/** Returns true if the layer's own mask hides it at this point. */
function isMaskedOut({ document }: ImageEditor, { id, mask }: ImageLayer, point: Point): boolean {
  if (!mask?.enabled) return false;
  const { x = 0, y = 0, width = 0, height = 0, fill } = mask;
  const canvas = document.surfaces.get(id)?.maskCanvas;
  if (!canvas || !containsPoint({ x, y, width, height }, point)) return fill === 0;
  const left = Math.min(canvas.width - 1, Math.floor(((point.x - x) * canvas.width) / width));
  const top = Math.min(canvas.height - 1, Math.floor(((point.y - y) * canvas.height) / height));
  return (penOf(canvas).getImageData(left, top, 1, 1).data[0] ?? 0) <= SEEN_ALPHA;
}

function isHit(editor: ImageEditor, layer: ImageLayer, point: Point, radius: number): boolean {
  if (layer.type === 'text') return containsPoint(expandRect(textBox(layer), radius), point);
  const canvas = editor.document.surfaces.get(layer.id)?.canvas;
  if (layer.type !== 'raster' || !canvas || layer.width === 0) return false;
  const reach = Math.max(0, Math.floor(radius));
  const x = Math.floor(((point.x - layer.x) * canvas.width) / layer.width) - reach;
  const y = Math.floor(((point.y - layer.y) * canvas.height) / layer.height) - reach;
  const side = 2 * reach + 1;
  if (x + side <= 0 || y + side <= 0 || x >= canvas.width || y >= canvas.height) return false;
  const { data } = penOf(canvas).getImageData(x, y, side, side);
  return data.some((value, index) => index % 4 === 3 && value > SEEN_ALPHA);
}

/** Returns the boxes around the visible pixels of a layer, in document pixels. */
export function contentBoxes(layer: ImageLayer, surfaces: Pick<SurfaceStore, 'get'>): Rect[] {
  if (layer.type === 'group') return layer.children.flatMap((child) => contentBoxes(child, surfaces));
  if (layer.type === 'text') return [textBox(layer)];
  const { canvas, maskCanvas } = surfaces.get(layer.id) ?? {};
  if (layer.type !== 'raster' || !canvas) return [];
  const seen = placedBounds(surfaceAlphaBounds(canvas), canvas, layer);
  const { x = 0, y = 0, width = 0, height = 0, fill, enabled } = layer.mask ?? {};
  if (!seen || !enabled || fill !== 0) return seen ? [seen] : [];
  // In the 32-bit value of a pixel, the lowest byte is red.
  const shown = maskCanvas && surfaceAlphaBounds(maskCanvas, (pixel) => (pixel & 255) > SEEN_ALPHA);
  const unmasked = maskCanvas && shown && placedBounds(shown, maskCanvas, { x, y, width, height });
  const common = unmasked && intersectionOf(seen, unmasked);
  return common ? [common] : [];
}

/** Converts a box in pixels of a canvas to document pixels. The canvas fills `place`, and can have another resolution. */
function placedBounds(inside: Rect | null, canvas: Size, place: Rect): Rect | null {
  if (!inside) return null;
  const [wide, high] = [place.width / canvas.width, place.height / canvas.height];
  const corner = { x: place.x + inside.x * wide, y: place.y + inside.y * high };
  return { ...corner, width: inside.width * wide, height: inside.height * high };
}

let measuring: ReturnType<typeof penOf> | null = null;

export function textBox(layer: TextLayer) {
  measuring ??= penOf(createCanvas(1, 1));
  const { box } = layoutTextLayer(measuring, layer);
  const placed = boxAfter(layer.matrix ?? IDENTITY, box);
  return { ...placed, x: placed.x + layer.x, y: placed.y + layer.y };
}
