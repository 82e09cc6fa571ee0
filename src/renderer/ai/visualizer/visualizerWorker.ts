/** Applies materials in a worker, because drawing them in the window would make the sliders lag. */

import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import type { AlphaMask, SurfaceType } from '../../../shared/vision/masks.ts';
import { serveTasks } from '../../platform/workers/serveTasks.ts';
import { alphaOf, type MaskShape, maskSurface } from '../kit/mask/maskShapes.ts';
import type { Pixels } from '../retouch/pixels/filters.ts';
import { paintTiles } from '../tiles/paintTiles.ts';
import type { Quality } from '../tools/quality.ts';
import { layMaterial } from './painting/layMaterial.ts';
import { buildShadingMaps, type ShadingSettings } from './painting/shadingMaps.ts';
import { buildPyramid, powerOfTwo, type TexturePyramid } from './painting/texturePyramid.ts';
import { planesForMaterial, type RoomPlanes } from './planes/detectMaskPlanes.ts';
import { repeatSizeOf } from './realSize.ts';
import { buildMaskRegionPlan, type MaskRegionPlan } from './request/maskRegion.ts';
import { excludeObjects } from './selection/excludeObjects.ts';
import type { MaterialLaying, RealSize } from './surfaces.ts';

/**
 * The caches identify a picture by its assetId and never compare the file, so one id must stand
 * for one content.
 */
export interface ImageFile {
  assetId: string;
  file: Blob;
}

export interface DrawnSurface {
  type: SurfaceType;
  shapes: readonly MaskShape[];
  material: ImageFile & RealSize;
  laying: MaterialLaying;
  shading: ShadingSettings;
  pattern: TileManagerSettings | null;
}

/**
 * The surfaces are painted in their order, so a later one covers an earlier one where their
 * selections overlap.
 */
export interface VisualizerDrawing extends RoomPlanes {
  picture: ImageFile;
  /** The picture without its layers. The light on the surfaces is taken from it. */
  photo: ImageFile;
  surfaces: readonly DrawnSurface[];
  /** The maximum longer side of the result. Without it, the picture keeps its size. */
  side?: number;
}

/**
 * The argument and answer of each task. The handlers passed to serveTasks at the end must match
 * these names and types.
 */
export type VisualizerTasks = {
  draw: { argument: VisualizerDrawing; answer: ImageBitmap };
  encode: { argument: VisualizerDrawing & { type: 'image/png' | 'image/jpeg' }; answer: Size & { file: Blob } };
  mask: { argument: Size & { shapes: readonly MaskShape[] }; answer: AlphaMask };
  exclude: { argument: RoughSelection; answer: AlphaMask };
  /** Returns null if nothing is selected. */
  region: { argument: VisualizerDrawing & { quality: Quality }; answer: PreparedRegion | null };
};

export interface RoughSelection {
  picture: ImageFile;
  shapes: readonly MaskShape[];
  type: SurfaceType;
}

/** The region around the selected surfaces, as it is sent to the image model. */
export interface PreparedRegion {
  /**
   * All four pictures are cut from the source rectangle of this plan, so they show the same part
   * of the room.
   */
  plan: MaskRegionPlan;
  preview: Blob;
  original: Blob;
  /** A mask that is white where the picture changes. */
  mask: Blob;
  /** The same mask in the size of the result. */
  compositeMask: Blob;
}

/** The size at which tile patterns are drawn. */
const PATTERN_SIDE = 2048;
/** The number of cached materials, so that the user can quickly compare them. */
const MOST_TEXTURES = 6;
/**
 * Only affects JPEG, because PNG is lossless and ignores it.
 */
const QUALITY = 0.94;
/** This resolution is fine enough for the legs of a chair. */
const SELECTION_SIDE = 2048;

/** The number of cached pictures. A picture with layers also needs its original photo. */
const MOST_SOURCES = 2;
/**
 * Both caches hold promises, so that a task that asks while a picture is still being decoded
 * shares that work. The pixels are shared too and must not be changed.
 */
const sources = new Map<string, Promise<Pixels>>();
const textures = new Map<string, Promise<TexturePyramid>>();

/**
 * Lays the materials one after another on a copy of the picture. The planes, mask and shading are
 * worked out for each surface at the size of the decoded picture.
 */
async function paint(drawing: VisualizerDrawing): Promise<OffscreenCanvas> {
  const { picture, photo, surfaces, side } = drawing;
  const original = await readSource(picture, side);
  const { width, height } = original;
  // The photo is forced to the exact size of the picture, because the shading is combined with it
  // pixel by pixel. Without layers both are the same asset, and one decode is enough.
  const lit = photo.assetId === picture.assetId ? original : await readSource(photo, side, original);
  // layMaterial draws into these pixels. Without the copy, the materials would stay in the cached
  // picture and show up in the next drawing.
  const pixels: Pixels = { data: new Uint8ClampedArray(original.data), width, height };
  for (const surface of surfaces) {
    const mask = alphaOf(surface.shapes, { width, height });
    const { laying, shading } = surface;
    const texture = {
      pyramid: await readMaterial(surface),
      tileWorldM: repeatSizeOf(surface.material, surface),
      ...laying,
    };
    // The shading comes from the photo and not from the pixels painted so far, so a material laid
    // earlier doesn't count as light.
    layMaterial(pixels, {
      planes: planesForMaterial(surface.type, drawing, mask, { width, height }),
      alpha: mask.alpha,
      texture,
      shading: buildShadingMaps(lit, mask.alpha, shading),
    });
  }
  return surfaceOf(pixels);
}

function surfaceOf({ data, width, height }: Pixels): OffscreenCanvas {
  const surface = new OffscreenCanvas(width, height);
  penOf(surface).putImageData(new ImageData(data, width, height), 0, 0);
  return surface;
}

/**
 * Joins all selections on one canvas, plans the region from them, and cuts the preview, the
 * original and the masks from that region. Returns null if the plan finds no region.
 */
async function prepareRegion(drawing: VisualizerDrawing, quality: Quality): Promise<PreparedRegion | null> {
  const original = await readSource(drawing.picture, drawing.side);
  const { width, height } = original;
  const selected = new OffscreenCanvas(width, height);
  const pen = penOf(selected);
  for (const { shapes } of drawing.surfaces) pen.drawImage(maskSurface(shapes, original), 0, 0);
  // The alpha must be read before the black background is filled in. Afterwards every pixel is
  // opaque, and the whole picture would count as selected.
  const plan = buildMaskRegionPlan(alphaOfPixels(pen.getImageData(0, 0, width, height)), original, quality);
  if (!plan) return null;
  // Puts the black behind the selections instead of over them, so that soft edges blend into it.
  pen.globalCompositeOperation = 'destination-over';
  pen.fillStyle = '#000000';
  pen.fillRect(0, 0, width, height);
  // Scales the source rectangle to the given size. For example, a region of 1000 x 500 cut to 500
  // x 250 is halved on both sides.
  const cut = (from: OffscreenCanvas, size: Size) => {
    const surface = new OffscreenCanvas(size.width, size.height);
    const { x, y, width: wide, height: high } = plan.sourceRect;
    const cutPen = penOf(surface);
    cutPen.imageSmoothingQuality = 'high';
    cutPen.drawImage(from, x, y, wide, high, 0, 0, size.width, size.height);
    return surface.convertToBlob({ type: 'image/png' });
  };
  const { providerSize, outputPlan } = plan;
  // The first three share the size for the image model, so they match pixel by pixel. Only the
  // last one has the size of the result.
  const [preview, before, mask, compositeMask] = await Promise.all([
    paint(drawing).then((painted) => cut(painted, providerSize)),
    cut(surfaceOf(original), providerSize),
    cut(selected, providerSize),
    cut(selected, outputPlan.outputRect),
  ]);
  return { plan, preview, original: before, mask, compositeMask };
}

/**
 * Takes the fourth of the four bytes of each pixel. For pixel 2 that is byte 2 * 4 + 3 = 11.
 */
function alphaOfPixels({ data, width, height }: ImageData): AlphaMask {
  const alpha = new Uint8Array(width * height);
  for (let at = 0; at < alpha.length; at += 1) alpha[at] = data[at * 4 + 3] as number;
  return { width, height, alpha };
}

/**
 * An exact size takes precedence over the side, in the key as well as in decode. The same asset at
 * another size is a separate entry.
 */
function readSource({ assetId, file }: ImageFile, side?: number, size?: Size): Promise<Pixels> {
  const key = `${assetId} ${size ? `${size.width}x${size.height}` : side}`;
  return keptIn(sources, MOST_SOURCES, key, () => decode(file, side, size));
}

/** Adds a value to a cache that only keeps the latest entries. */
function keptIn<Value>(
  kept: Map<string, Promise<Value>>,
  most: number,
  key: string,
  open: () => Promise<Value>,
): Promise<Value> {
  const value = kept.get(key) ?? open();
  // A Map keeps the order of insertion, so removing and adding the key again makes it the newest.
  // With room for two, reading a, b, a, c drops b.
  kept.delete(key);
  kept.set(key, value);
  // A failed read is not kept, so the next call tries again. The caller still gets the error from
  // the returned promise.
  value.catch(() => kept.delete(key));
  const [oldest] = kept.keys();
  if (kept.size > most && oldest !== undefined) kept.delete(oldest);
  return value;
}

/**
 * Shrinks the picture to the side but never enlarges it: 4000 x 3000 with side 2048 gives a scale
 * of 0.512 and 2048 x 1536. An exact size is used as it is, even if the proportions differ.
 */
async function decode(file: Blob, side = Number.POSITIVE_INFINITY, size?: Size): Promise<Pixels> {
  const whole = await createImageBitmap(file);
  const scale = Math.min(1, side / Math.max(whole.width, whole.height));
  const { width, height } = size ?? {
    width: Math.round(whole.width * scale),
    height: Math.round(whole.height * scale),
  };
  const pen = penOf(new OffscreenCanvas(width, height));
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(whole, 0, 0, width, height);
  // Frees the memory of the full-size bitmap now instead of waiting for garbage collection.
  whole.close();
  const { data } = pen.getImageData(0, 0, width, height);
  return { data, width, height };
}

/**
 * The laying and shading are not in the key, so moving their sliders reuses the texture. Any
 * change to the pattern builds a new one.
 */
function readMaterial({ material, pattern }: DrawnSurface): Promise<TexturePyramid> {
  const key = `${material.assetId} ${JSON.stringify(pattern)}`;
  return keptIn(textures, MOST_TEXTURES, key, () => openTexture(material, pattern));
}

/**
 * A pattern fills a square of fixed size. Without one, the picture is stretched to the size that
 * powerOfTwo gives for each side separately, so its proportions can change. The real size of a
 * repeat is passed to layMaterial separately.
 */
async function openTexture(
  { file }: DrawnSurface['material'],
  pattern: TileManagerSettings | null,
): Promise<TexturePyramid> {
  const material = await createImageBitmap(file);
  const width = pattern ? PATTERN_SIDE : powerOfTwo(material.width);
  const height = pattern ? PATTERN_SIDE : powerOfTwo(material.height);
  const pen = penOf(new OffscreenCanvas(width, height));
  if (pattern) {
    paintTiles(pen, [material], pattern, PATTERN_SIDE);
  } else {
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(material, 0, 0, width, height);
  }
  material.close();
  const { data } = pen.getImageData(0, 0, width, height);
  return buildPyramid({ data, width, height });
}

/**
 * Most canvases here are read back with getImageData, so the context is asked to keep its pixels
 * where reading is fast.
 */
function penOf(surface: OffscreenCanvas): OffscreenCanvasRenderingContext2D {
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw codedError('canvas_unavailable');
  return pen;
}

serveTasks<VisualizerTasks>({
  async draw(drawing, { transfer }) {
    const picture = (await paint(drawing)).transferToImageBitmap();
    // Moves the bitmap to the window without copying it. The worker can't use it afterwards.
    transfer(picture);
    return picture;
  },
  async encode({ type, ...drawing }) {
    const surface = await paint(drawing);
    // The answer states the size that was really drawn, which is smaller than the picture if
    // "side" limited it.
    const { width, height } = surface;
    return { width, height, file: await surface.convertToBlob({ type, quality: QUALITY }) };
  },
  mask({ shapes, width, height }, { transfer }) {
    const mask = alphaOf(shapes, { width, height });
    transfer(mask.alpha.buffer);
    return mask;
  },
  async exclude({ picture, shapes, type }, { transfer }) {
    // The selection is rasterized at the size of these pixels, so the mask that is returned has
    // this size and not that of the full picture.
    const pixels = await readSource(picture, SELECTION_SIDE);
    const mask = excludeObjects(alphaOf(shapes, pixels), pixels, type);
    transfer(mask.alpha.buffer);
    return mask;
  },
  region: ({ quality, ...drawing }) => prepareRegion(drawing, quality),
});
