/** Operations on whole documents. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import {
  type ImageDocument,
  type ImageLayer,
  MAX_LAYER_NAME_LENGTH,
  type RasterLayer,
  type TextLayer,
  walkLayers,
} from '../../../shared/imageEditor/imageDocument.ts';
import { cutText } from '../../../shared/records/texts.ts';
import { composeDocument } from './compositing/composeDocument.ts';
import type { SurfaceTriple } from './editorDocument.ts';
import { type Canvas, type CanvasFactory, createCanvas, penOf, type SurfaceStore } from './surfaces.ts';

export interface DocumentColors {
  foreground: string;
  background: string;
}

const COLORS: DocumentColors = { foreground: '#000000', background: '#ffffff' };

export function createNewImageDocument(
  { width, height }: Size,
  background: 'white' | 'transparent',
  { backgroundName = 'Background', colors = COLORS, newCanvas = createCanvas as CanvasFactory } = {},
): { doc: ImageDocument; canvases: SurfaceTriple[] } {
  const empty = { docId: crypto.randomUUID(), width, height, ...colors };
  if (background !== 'white') return { doc: { ...empty, layers: [], activeLayerId: null }, canvases: [] };
  const canvas = newCanvas(width, height);
  const pen = penOf(canvas);
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, width, height);
  const layer = createRasterLayer(backgroundName, { x: 0, y: 0, width, height });
  return { doc: { ...empty, layers: [layer], activeLayerId: layer.id }, canvases: [[layer.id, 'canvas', canvas]] };
}

/** Creates an empty layer. If no box is given, the layer gets one with the first stroke. */
export function createRasterLayer(name: string, box: Rect = { x: 0, y: 0, width: 0, height: 0 }): RasterLayer {
  return {
    id: crypto.randomUUID(),
    type: 'raster',
    name: cutText(name, MAX_LAYER_NAME_LENGTH),
    visible: true,
    opacity: 1,
    blend: 'normal',
    x: box.x,
    y: box.y,
    width: box.width,
    height: box.height,
    pixels: null,
  };
}

export interface Margins {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Returns how far the layers extend beyond the document, or null if they don't. */
export function contentOverflow(doc: ImageDocument, textBounds: (layer: TextLayer) => Rect): Margins | null {
  const frame = { x: 0, y: 0, width: doc.width, height: doc.height };
  const boxes = [frame];
  for (const layer of walkLayers(doc.layers)) {
    if (layer.type === 'raster' && layer.width > 0 && layer.height > 0) boxes.push(layer);
    if (layer.type === 'text') boxes.push(textBounds(layer));
  }
  const { x, y, width, height } = unionOf(boxes) ?? frame;
  const margin = (value: number) => Math.max(0, Math.ceil(value));
  const margins = {
    left: margin(-x),
    top: margin(-y),
    right: margin(x + width - doc.width),
    bottom: margin(y + height - doc.height),
  };
  return Object.values(margins).some((value) => value > 0) ? margins : null;
}

/**
 * Returns those of a list of siblings that are visible. Layers that are clipped to a hidden one are hidden as well, whatever
 * their own setting is.
 */
export function shownLayers(siblings: readonly ImageLayer[]): ImageLayer[] {
  let base: ImageLayer | undefined;
  return siblings.filter((layer) => {
    // Layers can't be clipped to an adjustment layer, because it has no pixels.
    if (!layer.clipped || !base || base.type === 'adjustment') base = layer;
    return layer.visible && base.visible;
  });
}

/** Returns null if there are fewer than two visible layers. */
export function mergeVisibleLayers(
  doc: ImageDocument,
  store: SurfaceStore,
  name: string,
): { doc: ImageDocument; surfaces: SurfaceTriple[] } | null {
  const shown = new Set(shownLayers(doc.layers));
  const isMerged = (layer: ImageLayer) => shown.has(layer);
  const first = doc.layers.findIndex(isMerged);
  if (shown.size < 2) return null;
  const merged = createRasterLayer(name, { x: 0, y: 0, width: doc.width, height: doc.height });
  const layers = doc.layers.flatMap((layer, index) => {
    if (index === first) return merged;
    return isMerged(layer) ? [] : layer;
  });
  return {
    doc: { ...doc, layers, activeLayerId: merged.id },
    surfaces: [[merged.id, 'canvas', composeDocument(doc, store)]],
  };
}

const BAND = 256;

/** Returns the box around all pixels that are not fully transparent, or that fulfill another condition. */
export function surfaceAlphaBounds(canvas: Canvas, isSeen: (pixel: number) => boolean = isVisible): Rect | null {
  let [left, top, right, bottom] = [canvas.width, -1, -1, -1];
  for (let start = 0; start < canvas.height; start += BAND) {
    const rows = Math.min(BAND, canvas.height - start);
    const { data } = penOf(canvas).getImageData(0, start, canvas.width, rows);
    const pixels = new Uint32Array(data.buffer);
    for (let row = 0; row < rows; row += 1) {
      const line = pixels.subarray(row * canvas.width, (row + 1) * canvas.width);
      const first = line.findIndex(isSeen);
      if (first < 0) continue;
      left = Math.min(left, first);
      right = Math.max(right, line.findLastIndex(isSeen));
      if (top < 0) top = start + row;
      bottom = start + row;
    }
  }
  return top < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

function isVisible(pixel: number): boolean {
  return pixel >>> 24 !== 0;
}

/** Returns the color as "#rrggbb", or null for transparent pixels and positions outside the document. */
export function pickDocumentColor(composite: Canvas | null, { width, height }: Size, { x, y }: Point): string | null {
  if (!composite || !(width > 0 && height > 0) || x < 0 || y < 0 || x >= width || y >= height) return null;
  const left = Math.min(composite.width - 1, Math.floor((x * composite.width) / width));
  const top = Math.min(composite.height - 1, Math.floor((y * composite.height) / height));
  const [red = 0, green = 0, blue = 0, alpha = 0] = penOf(composite).getImageData(left, top, 1, 1).data;
  if (alpha === 0) return null;
  return `#${[red, green, blue].map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}

/** Calculates the histogram of the layers below a levels layer. A small picture is accurate enough for the curve. */
export function levelsHistogram(doc: ImageDocument, surfaces: SurfaceStore, layerId: string): number[] {
  const bins = new Array<number>(256).fill(0);
  const { layers } = layersBelow(doc.layers, layerId);
  const scale = Math.min(1, 512 / Math.max(doc.width, doc.height));
  const canvas = composeDocument(doc, surfaces, { scale, layers });
  const { data } = penOf(canvas).getImageData(0, 0, canvas.width, canvas.height);
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] === 0) continue;
    const light = 0.299 * (data[at] ?? 0) + 0.587 * (data[at + 1] ?? 0) + 0.114 * (data[at + 2] ?? 0);
    const bin = Math.min(255, Math.round(light));
    bins[bin] = (bins[bin] ?? 0) + 1;
  }
  return bins;
}

/** If the layer is in a group, only the layers of that group are returned. */
function layersBelow(layers: readonly ImageLayer[], id: string): { layers: readonly ImageLayer[]; isFound: boolean } {
  for (const [index, layer] of layers.entries()) {
    if (layer.id === id) return { layers: layers.slice(0, index), isFound: true };
    const inside = layer.type === 'group' ? layersBelow(layer.children, id) : null;
    if (inside?.isFound) return inside;
  }
  return { layers: [], isFound: false };
}
