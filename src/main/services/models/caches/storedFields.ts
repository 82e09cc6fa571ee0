/** Helpers for reading and naming that all image caches share. */
import { createHash } from 'node:crypto';
import { bytesOf } from '../../../utils/byteSlices.ts';

export function safeSegment(text: string, maxLength: number): string {
  return text
    .replace(/[^A-Za-z0-9_-]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, maxLength);
}

export function sha256Text(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

export function parseJson(bytes: Uint8Array | null | undefined): unknown {
  try {
    return bytes ? JSON.parse(Buffer.from(bytes).toString('utf8')) : null;
  } catch {
    return null;
  }
}

/** Returns milliseconds, or null if the value is not a date. */
export function parseSavedAt(value: unknown): number | null {
  const time = typeof value === 'string' && value ? Date.parse(value) : Number.NaN;
  return Number.isFinite(time) ? time : null;
}

/**
 * Returns whether a copied result may replace the stored one: it must be newer, and both ages must be known. Results
 * without an original save time always replace it.
 */
export function isPromotionNewer(promotedSavedAt: unknown, storedSavedAt: unknown): boolean {
  const [promoted, stored] = [parseSavedAt(promotedSavedAt), parseSavedAt(storedSavedAt)];
  return promoted !== null && stored !== null && promoted > stored;
}

export function maskBytesOf(value: unknown): Uint8Array | null {
  return Array.isArray(value) ? Uint8Array.from(value, Number) : bytesOf(value);
}
