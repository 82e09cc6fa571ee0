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

export function isSameAspect(size: ImageSize, wanted: ImageSize): boolean {
  return Math.abs(size.width / size.height / (wanted.width / wanted.height) - 1) <= ASPECT_TOLERANCE;
}

function isWholeSide(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}
