/** Merges an image and its visible layers into one image at full size. */
import sharp from 'sharp';
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import type { LayerComposite } from '../../../../shared/channels/layers.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { adjustLayerPixels, type LayerAdjust } from '../../../../shared/layers/layerAdjust.ts';
import { type LayerAlign, MAX_FRAME_PIXELS } from '../../../../shared/layers/layerStack.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { type RowRange, warpToFrame } from './layerAlign.ts';
import { type LayerPicture, pictureAt, pictureOf, readGrayPixels } from './layerPictures.ts';
import { isSize } from './layerSizeRule.ts';

/** A larger PNG is replaced by a JPEG, or by a WebP if it has transparent areas. */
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
  mime: LayerComposite['mimeType'];
}

export async function composeLayers({
  baseBuffer,
  baseMime,
  frame,
  layers = [],
}: CompositeInput): Promise<CompositeResult> {
  if (!isSize(frame)) throw codedError('layer_frame_size_invalid');
  if (frame.width * frame.height > MAX_FRAME_PIXELS) throw codedError('layer_frame_too_large');
  const canvas = await pictureAt(baseBuffer, frame);
  for (const layer of layers) {
    const opacity = Math.min(1, Math.max(0, layer.opacity ?? 1));
    if (layer.hidden || opacity === 0) continue;
    const result = await pictureOf(layer.resultBuffer);
    const resultAlpha = result.alpha && { ...result, pixels: grayRgb(result.alpha) };
    const mask = layer.maskBuffer && (await readGrayPixels(layer.maskBuffer, frame));
    for (let from = 0; from < frame.height; from += ROWS_PER_SLICE) {
      const rows = { from, to: Math.min(frame.height, from + ROWS_PER_SLICE) };
      const { rgb, coverage } = warpToFrame(result, layer.align, frame, rows);
      adjustLayerPixels(rgb, 3, layer.adjust);
      const alpha = resultAlpha && warpToFrame(resultAlpha, layer.align, frame, rows).rgb;
      blend(canvas, rows, { rgb, alpha, coverage, mask, opacity });
    }
  }
  return { ...(await encode(canvas, baseMime)), ...frame };
}

/** Repeats each value for red, green and blue, so that transparency can be aligned like an image. */
function grayRgb(values: Uint8Array): Uint8Array {
  const rgb = new Uint8Array(values.length * 3);
  for (let i = 0; i < values.length; i += 1) rgb.fill(values[i] ?? 0, i * 3, i * 3 + 3);
  return rgb;
}

interface Slice {
  rgb: Uint8Array;
  /** The transparency of the result, with three equal bytes for each pixel. Null if the result is opaque. */
  alpha: Uint8Array | null;
  coverage: Uint8Array;
  /** The mask of the whole frame, not only of this slice. */
  mask: Uint8Array | null;
  opacity: number;
}

function blend(canvas: LayerPicture, { from, to }: RowRange, layer: Slice): void {
  const { rgb, coverage, mask, opacity } = layer;
  const start = from * canvas.width;
  const count = (to - from) * canvas.width;
  const { pixels } = canvas;
  for (let i = 0; i < count; i += 1) {
    const visible = ((mask?.[start + i] ?? 255) / 255) * ((layer.alpha?.[i * 3] ?? 255) / 255);
    const alpha = coverage[i] ? visible * opacity : 0;
    if (alpha === 0) continue;
    const below = ((canvas.alpha?.[start + i] ?? 255) / 255) * (1 - alpha);
    const total = canvas.alpha ? alpha + below : 1;
    for (let channel = 0; channel < 3; channel += 1) {
      const at = (start + i) * 3 + channel;
      const blended = ((pixels[at] ?? 0) * below + (rgb[i * 3 + channel] ?? 0) * alpha) / total;
      pixels[at] = Math.floor(blended + 0.5);
    }
    if (canvas.alpha) canvas.alpha[start + i] = Math.round(total * 255);
  }
}

type EncodedPicture = Pick<CompositeResult, 'buffer' | 'mime'>;

/** Uses the format of the base image, or a smaller one if the file would be too large to upload. */
async function encode({ pixels, alpha, width, height }: LayerPicture, baseMime: string): Promise<EncodedPicture> {
  const isTransparent = alpha?.some((value) => value < 255) ?? false;
  const picture = () => {
    const rgb = sharp(pixels, { raw: { width, height, channels: 3 } });
    return alpha && isTransparent
      ? rgb.joinChannel(Buffer.from(alpha.buffer, alpha.byteOffset, alpha.length), {
          raw: { width, height, channels: 1 },
        })
      : rgb;
  };
  const compressed = async (quality: number): Promise<EncodedPicture> =>
    isTransparent
      ? { buffer: await picture().webp({ quality }).toBuffer(), mime: 'image/webp' }
      : { buffer: await picture().jpeg({ quality, chromaSubsampling: '4:4:4' }).toBuffer(), mime: 'image/jpeg' };
  const isPng = baseMime === 'image/png' || isTransparent;
  const png = isPng ? await picture().png({ compressionLevel: 6 }).toBuffer() : null;
  if (png && png.length <= PNG_LIMIT_BYTES) return { buffer: png, mime: 'image/png' };
  const large = await compressed(isPng ? 92 : 95);
  if (large.buffer.length <= MAX_ASSET_BYTES) return large;
  const smaller = await compressed(85);
  if (smaller.buffer.length <= MAX_ASSET_BYTES) return smaller;
  throw codedError('layer_composite_too_large');
}
