/** Edits base64 images. If an operation fails, the image is returned unchanged with the reason. */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { finiteNumberOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { type ImageLibrary, INPUT_PIXEL_LIMIT, loadImageLibrary } from '../../file/assets/images/imageLibrary.ts';

const JPEG_QUALITY = 92;

/**
 * `base64` and `buffer` hold the same image. If `restored` is false, they are the input and
 * `metadata.skippedReason` says why.
 */
export interface PaddingRestore {
  base64: string;
  mime: string;
  buffer: Uint8Array;
  restored: boolean;
  metadata: Record<string, unknown>;
}

/**
 * The sizes are present only if the operation succeeded. Check `skippedReason` rather than
 * `resized` to detect a failure, because `resized` is also false for an image that already had the
 * right size.
 */
export interface ResizedPicture {
  data: string;
  mime: string;
  width?: number;
  height?: number;
  sourceWidth?: number;
  sourceHeight?: number;
  targetLongEdge?: number | null;
  scale?: number;
  resized: boolean;
  skippedReason?: string;
}

interface ResizeOptions {
  data: unknown;
  mime?: unknown;
  outputMime?: unknown;
  jpegQuality?: unknown;
}

/**
 * Base64 contains no comma, so everything up to the last one is a prefix. Without a comma the
 * slice starts at 0 and keeps the whole text. Other types than strings give an empty string.
 */
export function cleanBase64Data(data: unknown): string {
  const text = typeof data === 'string' ? data : '';
  return text.slice(text.lastIndexOf(',') + 1);
}

/**
 * Drops parameters after the semicolon, so 'image/JPG; q=1' becomes 'image/jpeg'. An empty value
 * counts as PNG.
 */
export function normalizeMime(value: unknown): string {
  const mime = String(value ?? '')
    .split(';', 1)
    .join('')
    .trim()
    .toLowerCase();
  return mime === 'image/jpg' ? 'image/jpeg' : mime || 'image/png';
}

/**
 * The type is taken from the prefix only if `;base64,` follows it directly. Otherwise the type is
 * reported as PNG and the text up to the last comma is removed.
 */
export function dataUrlToBase64Parts(dataUrl: string): { mime: string; data: string } {
  const head = /^data:([^;,]+);base64,/.exec(dataUrl);
  return head
    ? { mime: normalizeMime(head[1]), data: dataUrl.slice(head[0].length) }
    : { mime: 'image/png', data: cleanBase64Data(dataUrl) };
}

/** The provider returns an image of the padded source. This crops it to the area of the source itself. */
export async function restoreProviderInputPadding(result: {
  base64: unknown;
  mime?: unknown;
  paddingMetadata?: unknown;
}): Promise<PaddingRestore> {
  const base64 = cleanBase64Data(result.base64);
  const mime = normalizeMime(result.mime);
  const buffer = Buffer.from(base64, 'base64');
  const unchanged = (skippedReason: string): PaddingRestore => ({
    base64,
    mime,
    buffer,
    restored: false,
    metadata: { restored: false, skippedReason },
  });
  const { canvasSize, cropRect } = recordOf(result.paddingMetadata);
  if (!canvasSize || !cropRect) return unchanged('missing_padding_metadata');
  if (!base64) return unchanged('invalid_result_image');
  try {
    const sharp = await loadImageLibrary();
    // Missing sizes default to 0, so the check below covers them too.
    const { width = 0, height = 0 } = await sharp(buffer, { limitInputPixels: INPUT_PIXEL_LIMIT }).metadata();
    if (!width || !height) return unchanged('invalid_native_image');
    // The provider may answer in a different size than the padded canvas, so the crop is first
    // converted to the pixels of the returned image.
    const rect = scaledCrop(recordOf(cropRect), recordOf(canvasSize), { width, height });
    if (!rect) return unchanged('invalid_padding_crop');
    const cut = sharp(buffer, { limitInputPixels: INPUT_PIXEL_LIMIT }).extract({
      left: rect.x,
      top: rect.y,
      width: rect.width,
      height: rect.height,
    });
    // JPEG stays JPEG, and other types are written as PNG. The returned `mime` can therefore
    // differ from the one passed in.
    const outputMime = mime === 'image/jpeg' ? mime : 'image/png';
    // sharp does the pixel work only when the output is requested. This await must stay inside the
    // `try`, or a failing crop would reject instead of returning the unchanged image.
    const bytes = await encode(cut, outputMime, JPEG_QUALITY);
    return {
      base64: bytes.toString('base64'),
      mime: outputMime,
      buffer: bytes,
      restored: true,
      metadata: {
        restored: true,
        sourceCanvasSize: canvasSize,
        sourceCropRect: cropRect,
        generatedSize: { width, height },
        restoredCropRect: rect,
      },
    };
  } catch (error) {
    return unchanged(messageOf(error) || 'padding_restore_failed');
  }
}

/** Rounds inwards, so that no pixel of the padding remains. */
function scaledCrop(crop: Record<string, unknown>, canvas: Record<string, unknown>, generated: Size): Rect | null {
  // Converts one axis. With start 100, length 800, canvas 1000 and 1333 pixels, the factor is
  // 1.333. The start 133.3 is rounded up to 134 and the end 1199.7 down to 1199, which leaves 1065
  // pixels.
  const side = (start: unknown, length: unknown, whole: unknown, pixels: number) => {
    const factor = pixels / Number(whole);
    const from = Math.min(pixels - 1, Math.max(0, Math.ceil(Number(start) * factor)));
    const to = Math.min(pixels, Math.floor((Number(start) + Number(length)) * factor));
    // Keeps at least one pixel, and never reaches past the edge, because `extract` fails for an
    // empty area or one outside the image.
    return { from, length: Math.min(pixels - from, Math.max(1, to - from)) };
  };
  const across = side(crop.x, crop.width, canvas.width, generated.width);
  const down = side(crop.y, crop.height, canvas.height, generated.height);
  const rect = { x: across.from, y: down.from, width: across.length, height: down.length };
  // Missing or non-numeric values become NaN, which passes through `Math.min` and `Math.max` and
  // is caught here.
  return Object.values(rect).every(Number.isFinite) ? rect : null;
}

export function calculateResizeDimensions({
  width,
  height,
  targetLongEdge,
  allowUpscale = false,
}: Size & { targetLongEdge: number; allowUpscale?: boolean }): (Size & { scale: number; resized: boolean }) | null {
  // Zero, negative and non-finite sides are refused, which also rules out a division by zero
  // below.
  if (![width, height, targetLongEdge].every((side) => Number.isFinite(side) && side > 0)) return null;
  const longEdge = Math.max(width, height);
  if (!allowUpscale && longEdge <= targetLongEdge) {
    return { width: Math.round(width), height: Math.round(height), scale: 1, resized: false };
  }
  // One factor for both sides keeps the ratio: 4000 by 3000 with a target of 2000 gives 0.5 and so
  // 2000 by 1500. A very thin side is held at 1 pixel.
  const scale = targetLongEdge / longEdge;
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  // The small tolerance avoids resampling an image whose scale is practically 1.
  return { width: scaled(width), height: scaled(height), scale, resized: Math.abs(scale - 1) > 0.0001 };
}

export async function resizeImageBase64ForLongEdge({
  targetLongEdge,
  allowUpscale = false,
  ...options
}: ResizeOptions & { targetLongEdge: unknown; allowUpscale?: boolean }): Promise<ResizedPicture> {
  const target = finiteNumberOf(targetLongEdge);
  // `resize` does not return the scale, so the callback stores it here for the result below.
  let scale = 1;
  const resized = await resize(options, (source) => {
    // An unusable target becomes 0, which `calculateResizeDimensions` refuses. The result then
    // carries 'invalid_dimensions'.
    const plan = calculateResizeDimensions({ ...source, targetLongEdge: target ?? 0, allowUpscale });
    scale = plan?.scale ?? 1;
    return plan;
  });
  return {
    ...resized,
    targetLongEdge: target,
    ...(!resized.skippedReason && { scale: Math.round(scale * 1e6) / 1e6 }),
  };
}

/** Does not preserve the aspect ratio. */
export async function resizeImageBase64ToDimensions({
  width: wide,
  height: high,
  ...options
}: ResizeOptions & { width: unknown; height: unknown }): Promise<ResizedPicture> {
  const [width, height] = [Math.round(Number(wide)), Math.round(Number(high))];
  // NaN fails the comparisons, and infinite sides fail the check of the product.
  const isPossible = width > 0 && height > 0 && Number.isFinite(width * height);
  // Missing data is left to `resize`, so that it is reported as 'empty_image' and not as a wrong
  // target.
  if (options.data && !isPossible) return skipped(options, 'invalid_target_dimensions');
  return resize(options, (source) => ({
    width,
    height,
    resized: source.width !== width || source.height !== height,
  }));
}

/**
 * Shared by both resize functions: it decodes, asks `planFor` for the target size once the real
 * size is known, and encodes. Failures of loading, decoding and encoding become a `skippedReason`.
 * A null plan means that no valid size exists.
 */
async function resize(
  options: ResizeOptions,
  planFor: (source: Size) => (Size & { resized: boolean }) | null,
): Promise<ResizedPicture> {
  if (!options.data) return skipped(options, 'empty_image');
  const sharp = await loadImageLibrary().catch(() => null);
  if (!sharp) return skipped(options, 'native_image_unavailable');
  const bytes = Buffer.from(cleanBase64Data(options.data), 'base64');
  const picture = sharp(bytes, { limitInputPixels: INPUT_PIXEL_LIMIT });
  const { width = 0, height = 0 } = await picture.metadata().catch(() => ({}) as Partial<Size>);
  if (!width || !height) return skipped(options, 'decode_failed');
  const plan = planFor({ width, height });
  if (!plan) return skipped(options, 'invalid_dimensions');
  // The requested output type wins over the input type. The image is encoded anew even if its size
  // stays the same, so a change of format also works without resizing.
  const mime = normalizeMime(options.outputMime || options.mime) === 'image/jpeg' ? 'image/jpeg' : 'image/png';
  // `fill` stretches to exactly the planned sides. sharp would otherwise crop to preserve the
  // ratio.
  const scaled = plan.resized ? picture.resize(plan.width, plan.height, { fit: 'fill' }) : picture;
  try {
    const encoded = await encode(scaled, mime, qualityOf(options.jpegQuality));
    return {
      data: encoded.toString('base64'),
      mime,
      width: plan.width,
      height: plan.height,
      sourceWidth: width,
      sourceHeight: height,
      resized: plan.resized,
    };
  } catch {
    return skipped(options, 'decode_failed'); // A damaged image can have a valid header.
  }
}

function skipped({ data, mime }: ResizeOptions, skippedReason: string): ResizedPicture {
  // The data goes back exactly as given, including a data URL prefix. A successful result is plain
  // base64.
  return { data: typeof data === 'string' ? data : '', mime: normalizeMime(mime), resized: false, skippedReason };
}

/**
 * Zero and unusable values give the default of 92. Others are rounded and limited to 1 to 100, so
 * 150 becomes 100.
 */
function qualityOf(value: unknown): number {
  const quality = finiteNumberOf(value);
  return quality ? Math.min(100, Math.max(1, Math.round(quality))) : JPEG_QUALITY;
}

/**
 * JPEG has no transparency, so transparent areas are laid on white first. Without this they would
 * turn black. The quality has no effect on PNG.
 */
function encode(picture: ReturnType<ImageLibrary>, mime: string, quality: number): Promise<Buffer> {
  return (
    mime === 'image/jpeg' ? picture.flatten({ background: '#ffffff' }).jpeg({ quality }) : picture.png()
  ).toBuffer();
}
