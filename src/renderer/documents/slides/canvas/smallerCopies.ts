/**
 * Makes the canvas library draw large images from smaller copies. Otherwise, it would scale all pixels of a photo down
 * whenever the canvas changes, also while the user drags something.
 */
import { FabricImage } from 'fabric';

/** Smaller images are drawn from their files. */
const LARGE_PIXELS = 1_000_000;
/** The width and height are divided by these. If a copy were drawn at less than half its size, thin lines would disappear. */
const REDUCTIONS = [32, 16, 8, 4, 2];
/** The copies that were not used for the longest time are dropped: 32 million pixels need 128 MB. */
const MAX_PIXELS = 32_000_000;

/** The copies by reduction and address, the last used one at the end. */
const copies = new Map<string, ImageBitmap>();

const { _renderFill } = FabricImage.prototype;

FabricImage.prototype._renderFill = function (pen) {
  // With filters, it is a canvas.
  const image = this.getElement();
  const isLarge = image instanceof HTMLImageElement && image.naturalWidth * image.naturalHeight > LARGE_PIXELS;
  const copy = isLarge && smallerCopy(image, drawnScale(pen));
  if (!copy) return _renderFill.call(this, pen);
  const [cropX, cropY] = [Math.max(this.cropX, 0), Math.max(this.cropY, 0)];
  const width = Math.min(this.width, image.naturalWidth - cropX);
  const height = Math.min(this.height, image.naturalHeight - cropY);
  const [scaleX, scaleY] = [copy.width / image.naturalWidth, copy.height / image.naturalHeight];
  const source = [cropX * scaleX, cropY * scaleY, width * scaleX, height * scaleY] as const;
  pen.drawImage(copy, ...source, -this.width / 2, -this.height / 2, width, height);
};

function drawnScale(pen: CanvasRenderingContext2D): number {
  const { a, b, c, d } = pen.getTransform();
  return Math.max(Math.hypot(a, b), Math.hypot(c, d));
}

/** Returns null if the image is drawn too large for a copy. */
function smallerCopy(image: HTMLImageElement, scale: number): ImageBitmap | null {
  const reduction = REDUCTIONS.find((each) => scale * each <= 1);
  return reduction ? copyOf(image, reduction) : null;
}

function copyOf(image: HTMLImageElement, reduction: number): ImageBitmap {
  const key = `${reduction} ${image.src}`;
  const copy = copies.get(key) ?? reduced(image, reduction);
  copies.delete(key);
  copies.set(key, copy);
  let pixels = 0;
  for (const { width, height } of copies.values()) pixels += width * height;
  for (const [oldKey, old] of copies) {
    if (pixels <= MAX_PIXELS) break;
    pixels -= old.width * old.height;
    old.close();
    copies.delete(oldKey);
  }
  return copy;
}

function reduced(image: HTMLImageElement, reduction: number): ImageBitmap {
  const [width, height] = [image.naturalWidth, image.naturalHeight].map((side) => Math.ceil(side / reduction));
  const surface = new OffscreenCanvas(width ?? 1, height ?? 1);
  // Reading all pixels of a photo can take half a second, so use a larger copy where possible.
  const larger = reduction > 4 ? copyOf(image, reduction / 2) : copies.get(`${reduction / 2} ${image.src}`);
  const pen = surface.getContext('2d');
  if (pen) pen.imageSmoothingQuality = 'high';
  pen?.drawImage(larger ?? image, 0, 0, surface.width, surface.height);
  return surface.transferToImageBitmap();
}
