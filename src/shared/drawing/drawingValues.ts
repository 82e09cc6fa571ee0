/** Normalizes values that occur in all records of a drawing document. */

import { codedError } from '../errors/codedError.ts';
import { finiteNumberOf, textOf } from '../records/looseValues.ts';
import { clampNumber } from '../records/numbers.ts';
import { cutText, toSingleLine } from '../records/texts.ts';

/** The maximum length of the longer side of a page or image. */
export const MAX_PAGE_EDGE = 16_384;

/** Text with embedded files contains one of these. Such text is rejected in all drawing records. */
const DATA_MARKERS = /data:|base64|blob:/i;
const HEX_COLOR = /^#[0-9a-f]{6}$/i;

export function cleanText(value: unknown, fallback = '', maxLength = 160): string {
  const text = toSingleLine(typeof value === 'number' ? String(value || '') : textOf(value));
  if (DATA_MARKERS.test(text)) throw codedError('drawing_document_text_unsafe');
  // Remove a space at the end, because the next normalization would remove it as well.
  return cutText(text || fallback, maxLength).trimEnd();
}

/** Makes a text acceptable for `cleanText`. Used for titles that the user can't correct, such as those of AI drafts. */
export function withoutDataMarkers(text: string): string {
  return text.replace(/(data|blob):/gi, '$1 :').replace(/base64/gi, 'Base 64');
}

export function cleanTextOrNull(value: unknown, maxLength: number): string | null {
  return cleanText(value, '', maxLength) || null;
}

/** Rounds the value and limits it to `MAX_PAGE_EDGE`. Returns the fallback if the result isn't positive. */
export function normalizePositiveInteger<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  const rounded = Math.round(finiteNumberOf(value) ?? 0);
  return rounded > 0 ? Math.min(rounded, MAX_PAGE_EDGE) : fallback;
}

/** Limits the number to the range. Uses the fallback for 0 and for values that aren't numbers. */
export function normalizeBoundedNumber(
  value: unknown,
  fallback: number,
  [min, max]: readonly [number, number],
): number {
  return clampNumber(finiteNumberOf(value) || fallback, min, max);
}

export function normalizeRevision(value: unknown, fallback = 1): number {
  const revision = finiteNumberOf(value) ?? 0;
  return Number.isInteger(revision) && revision > 0 ? revision : fallback;
}

export function normalizeIso<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  if (!value || (typeof value !== 'string' && typeof value !== 'number')) return fallback;
  const time = new Date(value);
  return Number.isNaN(time.getTime()) ? fallback : time.toISOString();
}

export function normalizeHexColor(value: unknown, fallback: string): string {
  return typeof value === 'string' && HEX_COLOR.test(value) ? value : fallback;
}
