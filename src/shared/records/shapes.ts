/** Value shapes that records of every area share. */
import { z } from 'zod';

/** Canonical lower-case form, versions 1 to 5. */
export const uuid = z.string().regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
/** Windows and servers may write ids in capitals; they are held in small letters. */
export const anyCaseUuid = z.string().toLowerCase().pipe(uuid);
export const sha256Hex = z.string().regex(/^[0-9a-f]{64}$/);
/** Printable, and without white space around it. */
export const plainText = z
  .string()
  .min(1)
  .regex(/^[^\u0000-\u001f\u007f-\u009f]*$/)
  .refine((text) => text === text.trim());
export const readableTime = z.string().refine((text) => !Number.isNaN(Date.parse(text)));
/** Two texts for one instant become the same text. */
export const instant = readableTime.transform((text) => new Date(text).toISOString());
/** Only the form that the time prints back as: UTC with milliseconds. */
export const canonicalTime = z.string().refine(isCanonicalTime);
/** The opaque key with which a write lease is handed back. */
export const releaseCapability = z.string().regex(/^[A-Za-z0-9._~-]{64,1024}$/);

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
