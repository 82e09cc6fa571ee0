/** The page size of a drawing document in logical pixels. All pages have the same size. */

import { codedError } from '../errors/codedError.ts';
import { isRecord, recordOf, textOf } from '../records/looseValues.ts';
import { normalizePositiveInteger } from './drawingValues.ts';

/** A4 and A3 have the same pixel density. */
export const PAGE_PRESETS = Object.freeze({
  'a4-landscape': { width: 1684, height: 1190 },
  'a4-portrait': { width: 1190, height: 1684 },
  'a3-landscape': { width: 2382, height: 1684 },
  'a3-portrait': { width: 1684, height: 2382 },
  widescreen: { width: 1920, height: 1080 },
  square: { width: 1600, height: 1600 },
} as const);

export type NamedPagePreset = keyof typeof PAGE_PRESETS;
/** "legacy" is any size that doesn't match a preset. Users can only choose it to return to it. */
export type PagePreset = NamedPagePreset | 'legacy';

export interface DrawingPageSetup {
  preset: PagePreset;
  width: number;
  height: number;
}

/** An overlay that has this frame as its `background` contains objects in page coordinates. */
export interface DrawingPageCoordinateFrame {
  left: number;
  top: number;
  width: number;
  height: number;
  scaleX: number;
  scaleY: number;
}

export const { width: DEFAULT_PAGE_WIDTH, height: DEFAULT_PAGE_HEIGHT } = PAGE_PRESETS['a4-landscape'];

const A3_PAGE_LONG_EDGE = PAGE_PRESETS['a3-landscape'].width;
const PAPER_RATIO = 297 / 210;

export function normalizePageSetup(value?: unknown, fallback?: unknown): DrawingPageSetup {
  const given = recordOf(value);
  const known = recordOf(fallback);
  const preset = (textOf(given.preset) || textOf(known.preset)).toLowerCase();
  const standard = isNamedPreset(preset)
    ? PAGE_PRESETS[preset]
    : { width: DEFAULT_PAGE_WIDTH, height: DEFAULT_PAGE_HEIGHT };
  const width = normalizePositiveInteger(given.width, normalizePositiveInteger(known.width, standard.width));
  const height = normalizePositiveInteger(given.height, normalizePositiveInteger(known.height, standard.height));
  return { preset: isNamedPreset(preset) ? preset : inferPagePreset(width, height), width, height };
}

/** Pages with the aspect ratio of paper are treated as A4 unless they have the size of A3. */
export function inferPagePreset(width: number, height: number): PagePreset {
  const isA3 = Math.abs(Math.max(width, height) - A3_PAGE_LONG_EDGE) <= A3_PAGE_LONG_EDGE / 100;
  const hasRatio = (ratio: number) => Math.abs(width / height - ratio) < 0.01;
  if (hasRatio(PAPER_RATIO)) return isA3 ? 'a3-landscape' : 'a4-landscape';
  if (hasRatio(1 / PAPER_RATIO)) return isA3 ? 'a3-portrait' : 'a4-portrait';
  if (hasRatio(16 / 9)) return 'widescreen';
  return hasRatio(1) ? 'square' : 'legacy';
}

/** Returns the size of the preset that the user has chosen. Throws if it doesn't exist. */
export function resolvePageSetupPreset(wanted: unknown): DrawingPageSetup {
  const preset = textOf(isRecord(wanted) ? wanted.preset : wanted).toLowerCase();
  if (!isNamedPreset(preset)) throw codedError('drawing_document_page_setup_invalid');
  return { preset, ...PAGE_PRESETS[preset] };
}

/**
 * Returns the size of a pixel on paper in millimeters, or null for pages without a paper size. Pages of imported
 * presentations have another number of pixels than those of the preset.
 */
export function paperMmPerPx({ preset, width, height }: DrawingPageSetup): number | null {
  const longSide = { a3: 420, a4: 297 }[preset.slice(0, 2)];
  return longSide ? longSide / Math.max(width, height) : null;
}

export function createPageCoordinateFrame(pageSetup: unknown): DrawingPageCoordinateFrame {
  const { width, height } = normalizePageSetup(pageSetup, pageSetup);
  return { left: 0, top: 0, width, height, scaleX: 1, scaleY: 1 };
}

function isNamedPreset(preset: string): preset is NamedPagePreset {
  return Object.hasOwn(PAGE_PRESETS, preset);
}
