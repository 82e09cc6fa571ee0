import type { ImageSize } from '../../../../../shared/ai/standardAspectGeometry.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';

const ASPECT_TOLERANCE = 0.005;

/** Returns the size that the window chose for the request. Throws if it is missing or invalid. */
export function requireGptImageSize({ gptImage25 }: LooseRecord, message: string): ImageSize {
  const { width, height } = recordOf(recordOf(gptImage25).imageSize);
  if (isWholeSide(width) && isWholeSide(height)) return { width, height };
  throw codedError('invalid_gpt_image_25_size', { message });
}

/** For small images, rounding to whole pixels alone can exceed the tolerance. */
export function isSameAspect({ width, height }: ImageSize, wanted: ImageSize): boolean {
  const ratio = wanted.width / wanted.height;
  if (Math.abs(width / height / ratio - 1) <= ASPECT_TOLERANCE) return true;
  return Math.abs(width - height * ratio) <= 0.5 || Math.abs(height - width / ratio) <= 0.5;
}

function isWholeSide(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}
