/** The title and page number on pages: their styles, and the settings that single pages override. */

import { deepFreeze } from '../records/exactRecord.ts';
import { finiteNumberOf, recordOf } from '../records/looseValues.ts';
import { cleanText, MAX_PAGE_EDGE, normalizeBoundedNumber, normalizeHexColor } from './drawingValues.ts';

interface ChromeStyle {
  enabled: boolean;
  fontFamily: string;
  fontSize: number;
  fontWeight: number;
  color: string;
  /** The distance from the corner of the page: top left for the title, bottom right for the page number. */
  marginX: number;
  marginY: number;
}

export interface ChromeTitle extends ChromeStyle {
  /** Whether the title of the document or that of the page is shown. */
  source: 'document' | 'page';
}

export interface ChromePageNumber extends ChromeStyle {
  format: 'number' | 'number-total';
}

export interface DrawingPageChrome {
  title: ChromeTitle;
  pageNumber: ChromePageNumber;
}

/** Contains only the settings that the page overrides. */
export interface DrawingChromeOverrides {
  titleEnabled?: boolean;
  pageNumberEnabled?: boolean;
  title?: string;
}

const FONT_SIZES = [8, 160] as const;
const FONT_WEIGHTS = [400, 500, 600, 700];

export const DEFAULT_PAGE_CHROME: DrawingPageChrome = deepFreeze({
  title: {
    enabled: true,
    source: 'document',
    fontFamily: 'Arial',
    fontSize: 28,
    fontWeight: 600,
    color: '#6B6B6B',
    marginX: 48,
    marginY: 42,
  },
  pageNumber: {
    enabled: true,
    fontFamily: 'Arial',
    fontSize: 18,
    fontWeight: 400,
    color: '#4A4A4A',
    marginX: 48,
    marginY: 38,
    format: 'number',
  },
});

/** The fallback is only used for styles. `enabled` and `source` are always taken from the value. */
export function normalizePageChrome(
  value?: unknown,
  fallback: Partial<DrawingPageChrome> = DEFAULT_PAGE_CHROME,
): DrawingPageChrome {
  const title = recordOf(recordOf(value).title);
  const pageNumber = recordOf(recordOf(value).pageNumber);
  return {
    title: {
      enabled: title.enabled !== false,
      source: title.source === 'page' ? 'page' : 'document',
      ...chromeStyle(title, fallback.title ?? DEFAULT_PAGE_CHROME.title),
    },
    pageNumber: {
      enabled: pageNumber.enabled !== false,
      ...chromeStyle(pageNumber, fallback.pageNumber ?? DEFAULT_PAGE_CHROME.pageNumber),
      format: pageNumber.format === 'number-total' ? 'number-total' : 'number',
    },
  };
}

export function normalizeChromeOverrides(value: unknown): DrawingChromeOverrides {
  const { titleEnabled, pageNumberEnabled, title } = recordOf(value);
  return {
    ...(typeof titleEnabled === 'boolean' && { titleEnabled }),
    ...(typeof pageNumberEnabled === 'boolean' && { pageNumberEnabled }),
    ...(title !== undefined && title !== null && { title: cleanText(title, '', 160) }),
  };
}

function chromeStyle(given: Readonly<Record<string, unknown>>, fallback: ChromeStyle): Omit<ChromeStyle, 'enabled'> {
  const fontWeight = finiteNumberOf(given.fontWeight);
  return {
    fontFamily: cleanText(given.fontFamily, fallback.fontFamily, 80),
    fontSize: normalizeBoundedNumber(given.fontSize, fallback.fontSize, FONT_SIZES),
    fontWeight: fontWeight !== null && FONT_WEIGHTS.includes(fontWeight) ? fontWeight : fallback.fontWeight,
    color: normalizeHexColor(given.color, fallback.color),
    marginX: normalizeMargin(given.marginX, fallback.marginX),
    marginY: normalizeMargin(given.marginY, fallback.marginY),
  };
}

/**
 * A stored 0 means that no margin was set. Negative values must not be stored as 0, because they would then change
 * again when they are loaded.
 */
function normalizeMargin(value: unknown, fallback: number): number {
  const margin = finiteNumberOf(value) ?? 0;
  return margin > 0 ? Math.min(margin, MAX_PAGE_EDGE) : fallback;
}
