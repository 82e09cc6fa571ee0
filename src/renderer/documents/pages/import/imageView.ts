/** Crops, mirrors and rotates an image as in its office file, because pages always show whole images. */
import { withoutOrientation } from '../../presentation/package/photoOrientation.ts';

export interface ImageView {
  /** The hidden part at each side, in fractions of the image. */
  crop: { left: number; top: number; right: number; bottom: number };
  /** Clockwise. The crop and the flips are applied first. */
  quarterTurns: number;
  isFlippedX?: boolean;
  isFlippedY?: boolean;
}

const QUALITY = 0.92;
const MIN_SHOWN = 0.01;

/** Returns undefined if the whole image is shown upright and not mirrored. */
export function imageViewOf({ crop, quarterTurns, isFlippedX, isFlippedY }: ImageView): ImageView | undefined {
  const [left, top, right, bottom] = [crop.left, crop.top, crop.right, crop.bottom].map((part) =>
    // Negative values add an empty border.
    Number.isFinite(part) && part > 0.001 ? part : 0,
  ) as [number, number, number, number];
  const isVisible = left + right < 1 - MIN_SHOWN && top + bottom < 1 - MIN_SHOWN;
  const sides = isVisible ? { left, top, right, bottom } : { left: 0, top: 0, right: 0, bottom: 0 };
  const turns = ((quarterTurns % 4) + 4) % 4;
  const flips = { ...(isFlippedX && { isFlippedX }), ...(isFlippedY && { isFlippedY }) };
  const isChanged = turns > 0 || isFlippedX || isFlippedY || Object.values(sides).some((part) => part > 0);
  return isChanged ? { crop: sides, quarterTurns: turns, ...flips } : undefined;
}

export async function applyImageView(
  bytes: Uint8Array<ArrayBuffer>,
  { crop, quarterTurns, isFlippedX, isFlippedY }: ImageView,
): Promise<Uint8Array<ArrayBuffer>> {
  const image = await createImageBitmap(new Blob([withoutOrientation(bytes)]));
  const [x, y] = [crop.left * image.width, crop.top * image.height];
  const width = Math.max(1, Math.round(image.width * (1 - crop.left - crop.right)));
  const height = Math.max(1, Math.round(image.height * (1 - crop.top - crop.bottom)));
  const surface = quarterTurns % 2 === 0 ? new OffscreenCanvas(width, height) : new OffscreenCanvas(height, width);
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('An image could not be drawn.');
  pen.translate(surface.width / 2, surface.height / 2);
  pen.rotate((quarterTurns * Math.PI) / 2);
  pen.scale(isFlippedX ? -1 : 1, isFlippedY ? -1 : 1);
  pen.drawImage(image, x, y, width, height, -width / 2, -height / 2, width, height);
  image.close();
  const blob = await surface.convertToBlob({ type: 'image/webp', quality: QUALITY });
  return new Uint8Array(await blob.arrayBuffer());
}
