import type { LayerMaskData, PixelData, Psd, Layer as PsdLayer } from 'ag-psd';
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import {
  IMAGE_DOC_MAX_SIDE,
  type ImageDocument,
  type ImageLayer,
  type LayerMask,
  MAX_LAYER_NAME_LENGTH,
} from '../../../../shared/imageEditor/imageDocument.ts';
import type { SurfaceTriple } from '../editorDocument.ts';
import { type Canvas, type CanvasFactory, type Pen, penOf, type SurfaceField } from '../surfaces.ts';
import { blendFromPsd, hasOtherChannels, psdAdjustmentToLayer } from './psdRules.ts';

/** How many things of the file could not be kept. */
export interface PsdLosses {
  adjustments: number;
  effects: number;
  /** Masks of groups. */
  groupMasks: number;
  /** Blend modes that were replaced by a similar one. */
  blendModes: number;
  /** Texts that can no longer be edited as such. */
  texts: number;
}

export interface PsdImport {
  doc: ImageDocument;
  canvases: SurfaceTriple[];
  left: PsdLosses;
  /** Less than 1 if the file was too large. */
  scale: number;
}

interface ImportOptions {
  createCanvas: CanvasFactory;
  untitled?: string;
  maxSide?: number;
}

export function psdToImageDocument(
  psd: Psd,
  { createCanvas, untitled = '', maxSide = IMAGE_DOC_MAX_SIDE }: ImportOptions,
): PsdImport {
  const scale = Math.min(1, maxSide / Math.max(psd.width, psd.height));
  const scaled = (value = 0) => Math.round(value * scale);
  const canvases: SurfaceTriple[] = [];
  const left: PsdLosses = { adjustments: 0, effects: 0, groupMasks: 0, blendModes: 0, texts: 0 };
  const width = Math.max(1, scaled(psd.width));
  const height = Math.max(1, scaled(psd.height));

  function boxOf({ left: x, top: y, right, bottom }: Pick<PsdLayer, 'left' | 'top' | 'right' | 'bottom'>): Rect {
    return { x: scaled(x), y: scaled(y), width: scaled(right) - scaled(x), height: scaled(bottom) - scaled(y) };
  }

  /** False if there are no pixels to take. */
  function takePixels(id: string, field: SurfaceField, box: Rect, pixels: PixelData | undefined): boolean {
    if (!pixels || !(pixels.width > 0 && pixels.height > 0) || box.width <= 0 || box.height <= 0) return false;
    canvases.push([id, field, resampled(canvasOf(pixels, createCanvas), box, createCanvas)]);
    return true;
  }

  function maskOf(id: string, mask: LayerMaskData | undefined): { mask?: LayerMask } {
    if (!mask) return {};
    const box = boxOf(mask);
    const hasPixels = takePixels(id, 'maskCanvas', box, mask.imageData);
    const fill = mask.defaultColor === 255 ? 255 : 0;
    return { mask: { fill, enabled: !mask.disabled, ...(hasPixels && { ...box, pixels: null }) } };
  }

  function convert(source: PsdLayer): ImageLayer[] {
    const { blend, isExact } = blendFromPsd(source.blendMode);
    if (!isExact) left.blendModes += 1;
    if (hasEffects(source)) left.effects += 1;
    const id = crypto.randomUUID();
    const opacity = Number.isFinite(source.opacity) ? Number(source.opacity) : 1;
    const shared = {
      id,
      name: (source.name || untitled).slice(0, MAX_LAYER_NAME_LENGTH),
      visible: !source.hidden,
      opacity: Math.min(1, Math.max(0, Math.round(opacity * 100) / 100)),
      blend: source.children || blend !== 'pass-through' ? blend : 'normal',
      ...(source.clipping && { clipped: true as const }),
    };
    if (source.children) {
      if (source.mask) left.groupMasks += 1;
      return [{ ...shared, type: 'group', children: source.children.flatMap(convert), collapsed: !source.opened }];
    }
    if (source.adjustment) {
      const adjustment = psdAdjustmentToLayer(source.adjustment);
      if (!adjustment || hasOtherChannels(source.adjustment)) left.adjustments += 1;
      return adjustment
        ? [{ ...shared, type: 'adjustment', ...adjustment, ...maskOf(id, source.mask) } as ImageLayer]
        : [];
    }
    if (source.text) left.texts += 1;
    const box = boxOf(source);
    const hasPixels = takePixels(id, 'canvas', box, source.imageData);
    const place = hasPixels ? box : { x: 0, y: 0, width: 0, height: 0 };
    return [{ ...shared, type: 'raster', ...place, pixels: null, ...maskOf(id, source.mask) }];
  }

  let layers = (psd.children ?? []).flatMap(convert);
  if (layers.length === 0 && psd.imageData) {
    const box = { left: 0, top: 0, right: psd.width, bottom: psd.height };
    layers = convert({ name: untitled, imageData: psd.imageData, ...box });
  }
  const doc: ImageDocument = {
    ...{ docId: crypto.randomUUID(), width, height, layers },
    activeLayerId: layers.at(-1)?.id ?? null,
    ...{ foreground: '#000000', background: '#ffffff' },
  };
  return { doc, canvases, left, scale };
}

function hasEffects({ effects }: PsdLayer): boolean {
  if (!effects || effects.disabled) return false;
  return Object.values(effects).some((effect) =>
    Array.isArray(effect) ? effect.length > 0 : typeof effect === 'object',
  );
}

function canvasOf(pixels: PixelData, createCanvas: CanvasFactory): Canvas {
  const canvas = createCanvas(pixels.width, pixels.height);
  const pen = penOf(canvas);
  pen.putImageData(psdPixelsToImageData(pixels, pen), 0, 0);
  return canvas;
}

/** Files can have 8, 16 or 32 bits for each color. */
export function psdPixelsToImageData({ data, width, height }: PixelData, pen: Pick<Pen, 'createImageData'>): ImageData {
  if (data instanceof Uint8ClampedArray && data.buffer instanceof ArrayBuffer)
    return new ImageData(data as Uint8ClampedArray<ArrayBuffer>, width, height);
  const image = pen.createImageData(width, height);
  for (let at = 0; at < data.length; at += 1) {
    const value = data[at] ?? 0;
    if (data instanceof Float32Array) image.data[at] = Math.round((at % 4 === 3 ? value : value ** (1 / 2.2)) * 255);
    else image.data[at] = data instanceof Uint16Array ? value >> 8 : value;
  }
  return image;
}

export function resampled(
  canvas: Canvas,
  { width, height }: Pick<Rect, 'width' | 'height'>,
  createCanvas: CanvasFactory,
) {
  if (canvas.width === width && canvas.height === height) return canvas;
  const smaller = createCanvas(width, height);
  const pen = penOf(smaller);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(canvas, 0, 0, width, height);
  return smaller;
}
