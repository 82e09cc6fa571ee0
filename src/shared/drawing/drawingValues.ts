/** Value rules that all records of a drawing document share. */

import { codedError } from '../errors/codedError.ts';
import { finiteNumberOf, textOf } from '../records/looseValues.ts';
import { clampNumber } from '../records/numbers.ts';
import { cutText, foldedLine } from '../records/texts.ts';

/** The longest side of a page or picture. */
export const MAX_PAGE_EDGE = 16_384;

/** Embedded files travel as texts that hold one of these; no drawing record takes them. */
const DATA_MARKERS = /data:|base64|blob:/i;
const HEX_COLOR = /^#[0-9a-f]{6}$/i;

export function cleanText(value: unknown, fallback = '', maxLength = 160): string {
  const text = foldedLine(typeof value === 'number' ? String(value || '') : textOf(value));
  if (DATA_MARKERS.test(text)) throw codedError('drawing_document_text_unsafe');
  // A blank at the cut would be trimmed at the next reading.
  return cutText(text || fallback, maxLength).trimEnd();
}

/** For titles that nobody can correct, such as those of AI drafts: `cleanText` takes the answer. */
export function withoutDataMarkers(text: string): string {
  return text.replace(/(data|blob):/gi, '$1 :').replace(/base64/gi, 'Base 64');
}

export function cleanTextOrNull(value: unknown, maxLength: number): string | null {
  return cleanText(value, '', maxLength) || null;
}

/** Whole and at most `MAX_PAGE_EDGE`; what rounds to nothing is no size. */
export function normalizePositiveInteger<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  const rounded = Math.round(finiteNumberOf(value) ?? 0);
  return rounded > 0 ? Math.min(rounded, MAX_PAGE_EDGE) : fallback;
}

/** Zero and what is no number take the fallback; the answer stays within the bounds. */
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
