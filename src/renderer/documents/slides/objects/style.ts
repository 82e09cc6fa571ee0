/** The style of new objects. It depends on the user's choice and on the size of the page. */

import { SLIDE_DRAFT_DASHES, SLIDE_DRAFT_FONTS } from '../../../../shared/drawing/slideDraft/slideDraftFormat.ts';

export const DASH_STYLES = ['solid', 'dash', 'dot', 'dashDot'] as const;
export type DashStyle = (typeof DASH_STYLES)[number];

export interface MarkupStyle {
  /** The color of shapes, lines and marks. */
  color: string;
  textColor: string;
  strokeWidth: number;
  opacity: number;
  fill: 'fill' | 'outline';
  dash: DashStyle;
  fontFamily: string;
  fontSize: number;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  /** The alignment of texts. */
  align: string;
}

export const DEFAULT_STYLE: MarkupStyle = {
  color: '#E5484D',
  textColor: '#2C2A27',
  strokeWidth: 4,
  opacity: 1,
  fill: 'outline',
  dash: 'solid',
  fontFamily: SLIDE_DRAFT_FONTS.Pretendard,
  fontSize: 40,
  bold: false,
  italic: false,
  underline: false,
  align: 'left',
};

export const MARKUP_FONT = SLIDE_DRAFT_FONTS.Pretendard;
export const PAPER_COLOR = '#FFFFFF';
/** The font weight of bold texts. */
export const BOLD = 700;
const A4_LONG_SIDE = 1684;

/** Marks grow with the page, so that they look the same on A3 and A4. */
export function markScaleOf({ width, height }: { width: number; height: number }): number {
  return Math.max(width, height) / A4_LONG_SIDE;
}

/** In page units. Returns null for a solid line. */
export function dashArrayOf(dash: DashStyle, strokeWidth: number): number[] | null {
  const lengths = SLIDE_DRAFT_DASHES[dash];
  return lengths.length ? lengths.map((length) => length * strokeWidth) : null;
}

export function dashStyleOf(lengths: readonly number[] | null | undefined, strokeWidth: number): DashStyle {
  const ratios = lengths?.map((length) => Math.round(length / strokeWidth)).join();
  return DASH_STYLES.find((dash) => SLIDE_DRAFT_DASHES[dash].join() === (ratios ?? '')) ?? 'dash';
}

export function withAlpha(color: string, alpha: number): string {
  const [red, green, blue] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16) || 0);
  return `rgba(${red},${green},${blue},${alpha})`;
}

/**
 * Korean text may be broken between any two syllables. Otherwise, a long word without spaces would be wider than its
 * box.
 */
export function breaksBetweenCharacters(text: string, width: number, fontSize: number): boolean {
  return text.split(/\s+/).some((word) => {
    const length = [...word].reduce((sum, character) => sum + (character > '\u2e7f' ? 1 : 0.55), 0);
    return length * fontSize > width;
  });
}
