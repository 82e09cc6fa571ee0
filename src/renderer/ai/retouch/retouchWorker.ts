/** Adjusts pictures in a worker. In the window, a photo of 24 megapixels would block the page for a second. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { serveTasks } from '../../platform/workers/serveTasks.ts';
import { type AutoPerspective, autoPerspective } from './perspective/autoPerspective.ts';
import { type WarpPlan, warpPixels } from './perspective/warpPixels.ts';
import { retouchPixels } from './pixels/retouchPixels.ts';
import { ensureWebglFilters, type WebglFilters } from './pixels/webgl.ts';
import type { RetouchSettings } from './settings.ts';
import { type AutoAdjustment, autoAdjustmentOf, type ImageStats, measureImageStats } from './toneMatch.ts';

export interface RetouchSource {
  assetId: string;
  file: Blob;
}

export interface PictureFacts {
  width: number;
  height: number;
  auto: AutoAdjustment;
  stats: ImageStats;
}

export interface EncodedPicture {
  file: Blob;
  width: number;
  height: number;
}

export interface RetouchDrawing {
  source: RetouchSource;
  settings: RetouchSettings;
  side: number;
  /** Allows software rendering, for benchmarks on computers without a graphics card. */
  acceptsSoftware?: boolean;
}

export type RetouchTasks = {
  measure: { argument: RetouchSource; answer: PictureFacts };
  /** `side` is the longer side of the result. */
  draw: { argument: RetouchDrawing; answer: ImageBitmap };
  /** Returns the whole picture as a file. */
  encode: { argument: { source: RetouchSource; settings: RetouchSettings }; answer: EncodedPicture };
  findPerspective: { argument: RetouchSource; answer: AutoPerspective };
  warp: { argument: { source: RetouchSource; plan: WarpPlan }; answer: EncodedPicture };
};

const STATISTICS_SIDE = 320;
const EDGES_SIDE = 900;
const QUALITY = 0.95;

interface ScaledPicture {
  pixels: ImageData;
  /** The width of the whole picture. */
  width: number;
  height: number;
}

/** The decoded sizes of one picture, because thumbnails, previews and statistics use different ones. */
let held: { assetId: string; sizes: Map<number, Promise<ScaledPicture>> } | null = null;

function openPicture({ assetId, file }: RetouchSource, side: number): Promise<ScaledPicture> {
  if (held?.assetId !== assetId) held = { assetId, sizes: new Map() };
  const { sizes } = held;
  const known = sizes.get(side);
  if (known) return known;
  const opening = readScaled(file, side);
  sizes.set(side, opening);
  opening.catch(() => sizes.delete(side));
  return opening;
}

/** The picture is upright, because the browser applies the rotation that cameras save in their files. */
async function readScaled(file: Blob, side: number): Promise<ScaledPicture> {
  const picture = await createImageBitmap(file);
  const { width, height } = picture;
  const scale = Math.min(1, side / Math.max(width, height));
  const surface = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
  const pen = penOf(surface);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(picture, 0, 0, surface.width, surface.height);
  picture.close();
  return { pixels: pen.getImageData(0, 0, surface.width, surface.height), width, height };
}

function penOf(surface: OffscreenCanvas): OffscreenCanvasRenderingContext2D {
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw codedError('retouch_surface_unavailable');
  return pen;
}

let filters: WebglFilters | null | undefined;

function drawWithWebgl(pixels: ImageData, { source, side, settings, ...how }: RetouchDrawing): ImageBitmap | null {
  if (filters === undefined) filters = ensureWebglFilters(how);
  const drawn = filters?.draw({ key: `${source.assetId} ${side}`, pixels }, settings) ?? null;
  // A lost WebGL context can't be restored for this canvas, so the processor is used from now on.
  if (!drawn) filters = null;
  return drawn;
}

async function encode(pixels: ImageData, { type }: Blob): Promise<EncodedPicture> {
  const surface = new OffscreenCanvas(pixels.width, pixels.height);
  penOf(surface).putImageData(pixels, 0, 0);
  // Other formats can contain transparency, which JPEG would lose.
  const file = await surface.convertToBlob({ type: type === 'image/jpeg' ? type : 'image/png', quality: QUALITY });
  return { file, width: pixels.width, height: pixels.height };
}

serveTasks<RetouchTasks>({
  async measure(source) {
    const { pixels, width, height } = await openPicture(source, STATISTICS_SIDE);
    return { width, height, auto: autoAdjustmentOf(pixels), stats: measureImageStats(pixels) };
  },
  async draw(drawing, { transfer }) {
    const { source, settings, side } = drawing;
    const { pixels } = await openPicture(source, side);
    let picture = drawWithWebgl(pixels, drawing);
    if (!picture) {
      const copy = new ImageData(pixels.data.slice(), pixels.width, pixels.height);
      retouchPixels(copy, settings);
      picture = await createImageBitmap(copy);
    }
    transfer(picture);
    return picture;
  },
  async encode({ source, settings }) {
    const { pixels } = await readScaled(source.file, Number.POSITIVE_INFINITY);
    retouchPixels(pixels, settings);
    return encode(pixels, source.file);
  },
  async findPerspective(source) {
    return autoPerspective((await openPicture(source, EDGES_SIDE)).pixels);
  },
  async warp({ source, plan }) {
    const { pixels } = await readScaled(source.file, Number.POSITIVE_INFINITY);
    const { data, width, height } = warpPixels(pixels, plan);
    return encode(new ImageData(data, width, height), source.file);
  },
});
