import type { LayerMaskData, Psd, Layer as PsdLayer } from 'ag-psd';
import type { ImageDocument, ImageLayer } from '../../../../shared/imageEditor/imageDocument.ts';
import { composeDocument } from '../compositing/composeDocument.ts';
import { type Canvas, type CanvasFactory, createCanvas, type SurfaceStore, type Surfaces } from '../surfaces.ts';
import { adjustmentToPsd, blendToPsd } from './psdRules.ts';
import { resampled } from './psdToImageDocument.ts';

/** Text layers must be drawn before this is called, because the fonts of the window are not available in a worker. */
export function imageDocumentToPsd(doc: ImageDocument, surfaces: SurfaceStore): Psd {
  const { width, height, layers } = doc;
  const children = layers.map((layer) => layerToPsd(layer, surfaces));
  return { width, height, children, canvas: forPsd(composeDocument(doc, surfaces)) };
}

function layerToPsd(layer: ImageLayer, surfaces: SurfaceStore): PsdLayer {
  const entry = surfaces.get(layer.id);
  const mask = layerMaskToPsd(layer, entry, createCanvas);
  const shared: PsdLayer = {
    name: layer.name,
    hidden: !layer.visible,
    opacity: layer.opacity,
    blendMode: blendToPsd(layer.blend),
    clipping: layer.clipped === true,
    ...(mask && { mask }),
  };
  if (layer.type === 'group') {
    const children = layer.children.map((child) => layerToPsd(child, surfaces));
    return { ...shared, children, opened: !layer.collapsed };
  }
  if (layer.type === 'adjustment') return { ...shared, adjustment: adjustmentToPsd(layer) };
  if (layer.type === 'text' || !entry?.canvas || layer.width <= 0 || layer.height <= 0) return shared;
  const [left, top] = [Math.round(layer.x), Math.round(layer.y)];
  const size = { width: Math.max(1, Math.round(layer.width)), height: Math.max(1, Math.round(layer.height)) };
  const canvas = forPsd(resampled(entry.canvas, size, createCanvas));
  return { ...shared, left, top, right: left + size.width, bottom: top + size.height, canvas };
}

export function layerMaskToPsd(
  { mask }: Pick<ImageLayer, 'mask'>,
  entry: Surfaces | undefined,
  newCanvas: CanvasFactory,
): LayerMaskData | undefined {
  if (!mask) return undefined;
  const [width, height] = [Math.round(mask.width ?? 0), Math.round(mask.height ?? 0)];
  const shared = { defaultColor: mask.fill, disabled: !mask.enabled };
  if (width <= 0 || height <= 0 || !entry?.maskCanvas) return { ...shared, left: 0, top: 0, right: 0, bottom: 0 };
  const [left, top] = [Math.round(mask.x ?? 0), Math.round(mask.y ?? 0)];
  const canvas = forPsd(resampled(entry.maskCanvas, { width, height }, newCanvas));
  return { ...shared, left, top, right: left + width, bottom: top + height, canvas };
}

/** The library only reads pixels, which works with both kinds of canvas. */
function forPsd(canvas: Canvas): HTMLCanvasElement {
  return canvas as unknown as HTMLCanvasElement;
}
