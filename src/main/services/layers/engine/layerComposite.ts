/** Merges an image and its visible layers into one image at full size. */
import sharp from 'sharp';
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { adjustLayerPixels, type LayerAdjust } from '../../../../shared/layers/layerAdjust.ts';
import { type LayerAlign, MAX_FRAME_PIXELS } from '../../../../shared/layers/layerStack.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { type RowRange, warpToFrame } from './layerAlign.ts';
import { type RgbPicture, readGrayPixels, rgbAt, rgbOf } from './layerPictures.ts';
import { isSize } from './layerSizeRule.ts';

/** A larger PNG is replaced by a JPEG. */
const PNG_LIMIT_BYTES = 15 * 1024 * 1024;
/**
 * The image is processed in slices of rows, because a whole layer at full size would take several times as much memory.
 */
const ROWS_PER_SLICE = 64;

export interface ComposedLayer {
  /** The encoded AI result. */
  resultBuffer: Uint8Array;
  /** The encoded mask. Without one, the whole result is visible. */
  maskBuffer: Uint8Array | null;
  align: LayerAlign;
  opacity?: number;
  hidden?: boolean;
  adjust?: LayerAdjust;
}

export interface CompositeInput {
  baseBuffer: Uint8Array;
  baseMime: string;
  frame: PixelSize;
  /** From bottom to top. */
  layers?: readonly ComposedLayer[];
}

export interface CompositeResult extends PixelSize {
  buffer: Uint8Array;
  mime: 'image/png' | 'image/jpeg';
}

export async function composeLayers({
  baseBuffer,
  baseMime,
  frame,
  layers = [],
}: CompositeInput): Promise<CompositeResult> {
  if (!isSize(frame)) throw codedError('layer_frame_size_invalid');
  if (frame.width * frame.height > MAX_FRAME_PIXELS) throw codedError('layer_frame_too_large');
  const canvas = await rgbAt(baseBuffer, frame);
  for (const layer of layers) {
    const opacity = Math.min(1, Math.max(0, layer.opacity ?? 1));
    if (layer.hidden || opacity === 0) continue;
    const result = await rgbOf(layer.resultBuffer);
    const mask = layer.maskBuffer && (await readGrayPixels(layer.maskBuffer, frame));
    for (let from = 0; from < frame.height; from += ROWS_PER_SLICE) {
      const rows = { from, to: Math.min(frame.height, from + ROWS_PER_SLICE) };
      const { rgb, coverage } = warpToFrame(result, layer.align, frame, rows);
      adjustLayerPixels(rgb, 3, layer.adjust);
      blend(canvas, rows, { rgb, coverage, mask, opacity });
    }
  }
  return { ...(await encode(canvas, baseMime)), ...frame };
}

interface Slice {
  rgb: Uint8Array;
  coverage: Uint8Array;
  /** The mask of the whole frame, not only of this slice. */
  mask: Uint8Array | null;
  opacity: number;
}

function blend(canvas: RgbPicture, { from, to }: RowRange, { rgb, coverage, mask, opacity }: Slice): void {
  const start = from * canvas.width;
  const count = (to - from) * canvas.width;
  const { pixels } = canvas;
  for (let i = 0; i < count; i += 1) {
    const alpha = coverage[i] ? ((mask ? (mask[start + i] ?? 0) : 255) / 255) * opacity : 0;
    if (alpha === 0) continue;
    for (let channel = 0; channel < 3; channel += 1) {
      const at = (start + i) * 3 + channel;
      const blended = (pixels[at] ?? 0) * (1 - alpha) + (rgb[i * 3 + channel] ?? 0) * alpha;
      pixels[at] = Math.floor(blended + 0.5);
    }
  }
}

/** Uses the format of the base image, or JPEG if the file would be too large to upload. */
async function encode(
  { pixels, width, height }: RgbPicture,
  baseMime: string,
): Promise<Pick<CompositeResult, 'buffer' | 'mime'>> {
  const picture = () => sharp(pixels, { raw: { width, height, channels: 3 } });
  const jpeg = async (quality: number) => {
    const buffer = await picture().jpeg({ quality, chromaSubsampling: '4:4:4' }).toBuffer();
    return { buffer, mime: 'image/jpeg' as const };
  };
  const isPng = baseMime === 'image/png';
  const png = isPng ? await picture().png({ compressionLevel: 6 }).toBuffer() : null;
  if (png && png.length <= PNG_LIMIT_BYTES) return { buffer: png, mime: 'image/png' };
  const large = await jpeg(isPng ? 92 : 95);
  if (large.buffer.length <= MAX_ASSET_BYTES) return large;
  const smaller = await jpeg(85);
  if (smaller.buffer.length <= MAX_ASSET_BYTES) return smaller;
  throw codedError('layer_composite_too_large');
}
