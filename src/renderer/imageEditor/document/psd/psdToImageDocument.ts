import type { LayerMaskData, LayerVectorMask, PixelData, Psd, Layer as PsdLayer, RGB } from 'ag-psd';
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import {
  IMAGE_DOC_MAX_SIDE,
  type ImageDocument,
  type ImageLayer,
  type LayerMask,
  MAX_LAYER_NAME_LENGTH,
} from '../../../../shared/imageEditor/imageDocument.ts';
import { isRecord } from '../../../../shared/records/looseValues.ts';
import { cutText } from '../../../../shared/records/texts.ts';
import type { SurfaceTriple } from '../editorDocument.ts';
import { type Canvas, type CanvasFactory, penOf, type SurfaceField } from '../surfaces.ts';
import { drawPathMask, pathMaskEdges, pathMaskOf, showsOutside } from './psdPathMasks.ts';
import { blendFromPsd, fillColorOf, hasOtherChannels, psdAdjustmentToLayer } from './psdRules.ts';

/** The number of features in the file that could not be imported. */
export interface PsdLosses {
  adjustments: number;
  effects: number;
  /** Blend modes that were replaced by a similar one. */
  blendModes: number;
  /** Texts that were converted to pixels. */
  texts: number;
}

interface ConvertedPsd {
  doc: ImageDocument;
  left: PsdLosses;
  /** Less than 1 if the file was scaled down because it was too large. */
  scale: number;
}

export interface PsdImport extends ConvertedPsd {
  canvases: SurfaceTriple[];
}

type ReadPixels = (createCanvas: CanvasFactory) => PixelData | undefined;

/**
 * Pixels of the file that will become a canvas. They are read one after another, because all of them together may not
 * fit in memory.
 */
export interface PsdSurface {
  layerId: string;
  field: SurfaceField;
  size: Size;
  read: ReadPixels;
}

/** Each method returns null if there are no pixels. */
export interface PsdPixels {
  ofLayer(layer: PsdLayer): ReadPixels | null;
  ofMask(layer: PsdLayer): ReadPixels | null;
}

const DECODED: PsdPixels = {
  ofLayer: ({ imageData }) => readerOf(imageData),
  ofMask: ({ mask }) => readerOf(mask?.imageData),
};

function readerOf(pixels: PixelData | undefined): ReadPixels | null {
  return pixels && pixels.width > 0 && pixels.height > 0 ? () => pixels : null;
}

interface ConvertOptions {
  untitled?: string;
  maxSide?: number;
}

export function psdToImageDocument(
  psd: Psd,
  { createCanvas, ...options }: ConvertOptions & { createCanvas: CanvasFactory },
): PsdImport {
  const { surfaces, ...converted } = convertPsd(psd, options);
  const canvases = surfaces.map((surface) => {
    const { layerId, field } = surface;
    return [layerId, field, canvasOf(readPsdSurface(surface, createCanvas), createCanvas)] as const;
  });
  return { ...converted, canvases };
}

/** Returns the document without its pixels, and a list of the pixels that have to be read. */
export function convertPsd(
  psd: Psd,
  { untitled = '', maxSide = IMAGE_DOC_MAX_SIDE }: ConvertOptions,
  pixels: PsdPixels = DECODED,
): ConvertedPsd & { surfaces: PsdSurface[] } {
  const scale = Math.min(1, maxSide / Math.max(psd.width, psd.height));
  const scaled = (value = 0) => Math.round(value * scale);
  const surfaces: PsdSurface[] = [];
  const left: PsdLosses = { adjustments: 0, effects: 0, blendModes: 0, texts: 0 };
  const width = Math.max(1, scaled(psd.width));
  const height = Math.max(1, scaled(psd.height));

  function boxOf({ left: x, top: y, right, bottom }: Pick<PsdLayer, 'left' | 'top' | 'right' | 'bottom'>): Rect {
    return { x: scaled(x), y: scaled(y), width: scaled(right) - scaled(x), height: scaled(bottom) - scaled(y) };
  }

  /** Returns false if there are no pixels. */
  function takePixels(layerId: string, field: SurfaceField, size: Size, read: ReadPixels | null): boolean {
    if (!read || size.width <= 0 || size.height <= 0) return false;
    surfaces.push({ layerId, field, size, read });
    return true;
  }

  function maskOf(id: string, source: PsdLayer): { mask?: LayerMask } {
    const { mask } = source;
    const path = pathMaskOf(source);
    if (path) return { mask: pathMask(id, source, path) };
    if (!mask) return {};
    const box = boxOf(mask);
    const hasPixels = takePixels(id, 'maskCanvas', box, pixels.ofMask(source));
    const fill = mask.defaultColor === 255 ? 255 : 0;
    return { mask: { fill, enabled: !mask.disabled, ...(hasPixels && { ...box, pixels: null }) } };
  }

  /** Returns a mask that shows only what is inside the path and also visible in the painted mask of the layer. */
  function pathMask(id: string, source: PsdLayer, path: LayerVectorMask): LayerMask {
    const { mask } = source;
    const box = boxOf(pathMaskEdges(path, source, psd));
    // A file can also have a mask without pixels here, which only contains settings of the path.
    const painted = mask && !mask.disabled && pixels.ofMask(source);
    const hasPixels = takePixels(id, 'maskCanvas', box, (createCanvas) => {
      const pen = penOf(drawPathMask(path, { box, scale, createCanvas }));
      if (painted) {
        pen.globalCompositeOperation = 'multiply';
        pen.drawImage(paintedMask(mask, painted, box, createCanvas), 0, 0);
      }
      return pen.getImageData(0, 0, box.width, box.height);
    });
    const fill = showsOutside(path) && (!painted || mask.defaultColor === 255) ? 255 : 0;
    return { fill, enabled: !path.disable, ...(hasPixels && { ...box, pixels: null }) };
  }

  function paintedMask(mask: LayerMaskData, read: ReadPixels, box: Rect, createCanvas: CanvasFactory): Canvas {
    const canvas = createCanvas(box.width, box.height);
    const pen = penOf(canvas);
    pen.fillStyle = mask.defaultColor === 255 ? '#ffffff' : '#000000';
    pen.fillRect(0, 0, box.width, box.height);
    const { x, y, ...size } = boxOf(mask);
    if (size.width <= 0 || size.height <= 0) return canvas;
    pen.drawImage(canvasOf(readPsdSurface({ size, read }, createCanvas), createCanvas), x - box.x, y - box.y);
    return canvas;
  }

  function convert(source: PsdLayer): ImageLayer[] {
    const { blend, isExact } = blendFromPsd(source.blendMode);
    if (!isExact) left.blendModes += 1;
    if (hasEffects(source)) left.effects += 1;
    const id = crypto.randomUUID();
    // Photoshop's "Fill" is a second opacity, which only differs for layer effects.
    const opacity = (Number.isFinite(source.opacity) ? Number(source.opacity) : 1) * (source.fillOpacity ?? 1);
    const shared = {
      id,
      name: cutText(source.name || untitled, MAX_LAYER_NAME_LENGTH),
      visible: !source.hidden,
      opacity: Math.min(1, Math.max(0, Math.round(opacity * 100) / 100)),
      blend: source.children || blend !== 'pass-through' ? blend : 'normal',
      ...(source.clipping && { clipped: true as const }),
    };
    if (source.children) {
      const children = source.children.flatMap(convert);
      return [{ ...shared, type: 'group', children, collapsed: !source.opened, ...maskOf(id, source) }];
    }
    if (source.adjustment) {
      const adjustment = psdAdjustmentToLayer(source.adjustment);
      if (!adjustment || hasOtherChannels(source.adjustment)) left.adjustments += 1;
      return adjustment ? [{ ...shared, type: 'adjustment', ...adjustment, ...maskOf(id, source) } as ImageLayer] : [];
    }
    if (source.text) left.texts += 1;
    const ownPixels = pixels.ofLayer(source);
    const color = ownPixels ? null : fillColorOf(source);
    // A gradient or pattern can't be drawn, and the layer stays empty.
    if (!ownPixels && !color && source.vectorFill) left.effects += 1;
    const box = color ? { x: 0, y: 0, width, height } : boxOf(source);
    const hasPixels = takePixels(id, 'canvas', box, color ? () => filledPixels(box, color) : ownPixels);
    const place = hasPixels ? box : { x: 0, y: 0, width: 0, height: 0 };
    return [{ ...shared, type: 'raster', ...place, pixels: null, ...maskOf(id, source) }];
  }

  let layers = (psd.children ?? []).flatMap(convert);
  // Some programs only save the flattened picture, with an empty layer above it.
  if (surfaces.length === 0 && psd.imageData) {
    const box = { left: 0, top: 0, right: psd.width, bottom: psd.height };
    layers = [...convert({ name: untitled, imageData: psd.imageData, ...box }), ...layers];
  }
  const doc: ImageDocument = {
    docId: crypto.randomUUID(),
    width,
    height,
    layers,
    activeLayerId: layers.at(-1)?.id ?? null,
    foreground: '#000000',
    background: '#ffffff',
  };
  return { doc, surfaces, left, scale };
}

/** Photoshop stores no pixels for a layer with a single color, which covers the whole picture. */
function filledPixels({ width, height }: Size, { r, g, b }: RGB): PixelData {
  const data = new Uint8ClampedArray(width * height * 4);
  // The byte order of the platform doesn't matter, because the first pixel is written byte by byte.
  data.set([r, g, b, 255]);
  new Uint32Array(data.buffer).fill(new Uint32Array(data.buffer, 0, 1)[0] ?? 0);
  return { width, height, data };
}

function hasEffects({ effects }: PsdLayer): boolean {
  const styles = effects?.disabled ? [] : Object.values(effects ?? {}).flat();
  // Photoshop also stores effects that are turned off.
  return styles.some((style) => isRecord(style) && style.enabled !== false);
}

/** Reads the pixels and scales them to the size of the layer in our document. */
export function readPsdSurface(
  { size, read }: Pick<PsdSurface, 'size' | 'read'>,
  createCanvas: CanvasFactory,
): ImageData {
  const { width, height } = size;
  const pixels = read(createCanvas);
  if (!pixels) return new ImageData(width, height);
  const image = psdPixelsToImageData(pixels, { createImageData });
  if (image.width === width && image.height === height) return image;
  return penOf(resampled(canvasOf(image, createCanvas), size, createCanvas)).getImageData(0, 0, width, height);
}

const createImageData = (width: number, height: number) => new ImageData(width, height);

function canvasOf(image: ImageData, createCanvas: CanvasFactory): Canvas {
  const canvas = createCanvas(image.width, image.height);
  penOf(canvas).putImageData(image, 0, 0);
  return canvas;
}

/** Supports files with 8, 16 or 32 bits per channel. */
export function psdPixelsToImageData(
  { data, width, height }: PixelData,
  pen: { createImageData(width: number, height: number): ImageData },
): ImageData {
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

export function resampled(canvas: Canvas, { width, height }: Size, createCanvas: CanvasFactory) {
  if (canvas.width === width && canvas.height === height) return canvas;
  const smaller = createCanvas(width, height);
  const pen = penOf(smaller);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(canvas, 0, 0, width, height);
  return smaller;
}
