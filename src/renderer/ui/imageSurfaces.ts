/** Resizes, combines and re-encodes images in the page. Each call frees its canvas before it returns. */
import type { Rect } from '../../shared/board/geometry/rects.ts';
import type { Size } from '../../shared/board/model.ts';

type ImageSource = HTMLImageElement | string;

interface ResizeOptions {
  maxSide?: number;
  allowUpscale?: boolean;
  mimeType?: string;
  quality?: number;
  kind?: string;
}

const UNREADABLE = 'Unable to read image.';
const WEBP = 'image/webp';

/** Returns 0 if the value is not a data URL. */
export function dataUrlByteLength(dataUrl: unknown): number {
  if (typeof dataUrl !== 'string' || !dataUrl.includes(',')) return 0;
  const comma = dataUrl.indexOf(',');
  const payload = dataUrl.slice(comma + 1);
  if (/;base64/i.test(dataUrl.slice(0, comma))) {
    const letters = payload.replace(/\s/g, '');
    const padding = letters.endsWith('==') ? 2 : Number(letters.endsWith('='));
    return Math.max(0, Math.floor((letters.length * 3) / 4) - padding);
  }
  try {
    return new TextEncoder().encode(decodeURIComponent(payload)).length;
  } catch {
    return payload.length;
  }
}

/** Clips the rectangle to the image, at least one pixel wide and high. */
export function clampImageRect(rect: Rect, image: Size): Rect {
  const within = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value || least));
  const [x, y] = [within(rect.x, 0, image.width), within(rect.y, 0, image.height)];
  return { x, y, width: within(rect.width, 1, image.width - x), height: within(rect.height, 1, image.height - y) };
}

/** Returns the PNG without the "data:" prefix. The overlay is stretched over the whole image. */
export async function compositeImagePngBase64(source: ImageSource, overlay?: ImageSource | null): Promise<string> {
  const image = await loaded(source);
  const layers = overlay ? [image, await loaded(overlay)] : [image];
  return encoded(layers, sizeOf(image)).replace(/^[^,]*,/, '');
}

/** `maxSide` limits the longer side. Without it, the image keeps its size. */
export async function resizeImagePreservingAspect(
  source: ImageSource,
  { maxSide, allowUpscale, mimeType, quality, kind = 'resized-image' }: ResizeOptions = {},
) {
  const image = await loaded(source);
  const originalSize = sizeOf(image);
  const scale = maxSide ? maxSide / Math.max(originalSize.width, originalSize.height) : 1;
  const scaled = (side: number) => Math.max(1, Math.round(side * (allowUpscale ? scale : Math.min(1, scale))));
  const outputSize = { width: scaled(originalSize.width), height: scaled(originalSize.height) };
  const requested = { maxSide: maxSide ?? null, allowUpscale: allowUpscale === true };
  return {
    dataUrl: encoded([image], outputSize, mimeType, quality),
    metadata: { kind, originalSize, outputSize, transform: 'resize-preserve-aspect', ...requested },
  };
}

/** Returns null if the image cannot be read, or if the browser cannot encode WebP. */
export async function encodeImageAsWebp(source: ImageSource, quality = 0.75) {
  const result = await resizeImagePreservingAspect(source, { mimeType: WEBP, quality }).catch(() => null);
  return result?.dataUrl.startsWith(`data:${WEBP}`) ? { data: result.dataUrl, mime: WEBP } : null;
}

export async function imageUrlToPngDataUrl(address: string): Promise<string> {
  return (await resizeImagePreservingAspect(address)).dataUrl;
}

/** Returns a data URL. */
export async function reencodeImageAsPng(image: Blob): Promise<string> {
  const bitmap = await createImageBitmap(image).catch(unreadable);
  try {
    return encoded([bitmap], bitmap);
  } finally {
    bitmap.close();
  }
}

async function loaded(source: ImageSource): Promise<HTMLImageElement> {
  const image = typeof source === 'string' ? Object.assign(new Image(), { src: source }) : source;
  await image.decode().catch(unreadable);
  return image;
}

function sizeOf(image: HTMLImageElement): Size {
  const size = { width: image.naturalWidth || image.width, height: image.naturalHeight || image.height };
  return size.width && size.height ? size : unreadable();
}

function encoded(layers: readonly CanvasImageSource[], { width, height }: Size, mimeType?: string, quality?: number) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  try {
    const context = canvas.getContext('2d') ?? unreadable();
    context.imageSmoothingQuality = 'high';
    for (const layer of layers) context.drawImage(layer, 0, 0, width, height);
    return canvas.toDataURL(mimeType, quality);
  } finally {
    // Frees the memory of a large photo now instead of at the next garbage collection.
    Object.assign(canvas, { width: 0, height: 0 });
  }
}

function unreadable(cause?: unknown): never {
  throw new Error(UNREADABLE, { cause });
}
