/** Schemas for values that are used in records of every area. */
import { z } from 'zod';

/** In lower case, versions 1 to 5. */
export const uuid = z.string().regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
/** Accepts upper case as well and converts it to lower case. */
export const anyCaseUuid = z.string().toLowerCase().pipe(uuid);
export const sha256Hex = z.string().regex(/^[0-9a-f]{64}$/);
/** Without control characters and without whitespace at the ends. */
export const plainText = z
  .string()
  .min(1)
  .regex(/^[^\u0000-\u001f\u007f-\u009f]*$/)
  .refine((text) => text === text.trim());
export const readableTime = z.string().refine((text) => !Number.isNaN(Date.parse(text)));
/** Converts the time to its canonical form, so that equal times have equal strings. */
export const instant = readableTime.transform((text) => new Date(text).toISOString());
/** Accepts only the canonical form: UTC with milliseconds. */
export const canonicalTime = z.string().refine(isCanonicalTime);
/** The secret key that is needed to release a write lease. */
export const releaseCapability = z.string().regex(/^[A-Za-z0-9._~-]{64,1024}$/);

/** A field that may have any value, or be missing (null). `z.unknown()` alone refuses records without the field. */
export const anyValue = z.unknown().default(null);

export function wholeNumber(min = 0, max = Number.MAX_SAFE_INTEGER) {
  return z.int().min(min).max(max);
}

export function isUuid(value: unknown): value is string {
  return uuid.safeParse(value).success;
}

function isCanonicalTime(text: string): boolean {
  const time = new Date(text);
  return !Number.isNaN(time.getTime()) && time.toISOString() === text;
}
