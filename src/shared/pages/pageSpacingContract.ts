/**
 * Spacing and indents of a text block, stored as one short string such as "l2 b12 i10 f-5". The editor stores every
 * property in every block, so separate properties would waste space. Default values are omitted.
 */
import { finiteNumberOf, recordOf } from '../records/looseValues.ts';
import { clampNumber } from '../records/numbers.ts';

export interface PageSpacing {
  /** A multiple of the font size, or null for the default. */
  line: number | null;
  /** In points, like all following values. */
  before: number;
  after: number;
  left: number;
  /** Relative to `left`. Negative for a hanging indent. */
  first: number;
}

export type FirstLineKind = 'first' | 'hanging' | 'none';

export const PAGE_SPACING_PROP = 'spacing';
export const PAGE_SPACING_BLOCK_TYPES: readonly string[] = Object.freeze([
  'paragraph',
  'heading',
  'quote',
  'bulletListItem',
  'numberedListItem',
  'checkListItem',
  'toggleListItem',
]);
export const PAGE_LINE_SPACING_DEFAULT = 1.5;

/** The values that the toolbar offers. */
export const PAGE_LINE_SPACINGS = Object.freeze([1, 1.15, 1.5, 2, 2.5, 3]);
export const PAGE_PARAGRAPH_GAPS = Object.freeze([0, 6, 12]);
export const PAGE_INDENT_STEP_PT = 10;

const LINE_BOUNDS = [0.8, 4] as const;
const MAX_GAP = 144;
const MAX_INDENT = 216;
const TOKEN = /^([lbaif])(-?\d+(?:\.\d+)?)$/;

export function cleanPageSpacing(value: unknown): PageSpacing {
  const { line, before, after, left, first } = recordOf(value);
  const margin = halfPoints(left, 0, MAX_INDENT);
  return {
    line: normalizeLineSpacing(line),
    before: halfPoints(before, 0, MAX_GAP),
    after: halfPoints(after, 0, MAX_GAP),
    left: margin,
    // The first line can't start outside of the block.
    first: halfPoints(first, -margin, MAX_INDENT),
  };
}

/** Ignores invalid tokens. If a letter occurs several times, the first one is used. */
export function parsePageSpacing(code: unknown): PageSpacing {
  const tokens = new Map<string, string>();
  for (const token of typeof code === 'string' ? code.trim().split(/\s+/) : []) {
    const [, letter, number] = TOKEN.exec(token) ?? [];
    if (letter && number && !tokens.has(letter)) tokens.set(letter, number);
  }
  return cleanPageSpacing({
    line: tokens.get('l'),
    before: tokens.get('b'),
    after: tokens.get('a'),
    left: tokens.get('i'),
    first: tokens.get('f'),
  });
}

export function serializePageSpacing(value: unknown): string {
  const { line, before, after, left, first } = cleanPageSpacing(value);
  return [line && `l${line}`, before && `b${before}`, after && `a${after}`, left && `i${left}`, first && `f${first}`]
    .filter(Boolean)
    .join(' ');
}

export function normalizePageSpacing(code: unknown): string {
  return serializePageSpacing(parsePageSpacing(code));
}

/** Returns where the text starts: the first line of a hanging indent, otherwise all lines. */
export function indentBase({ left, first }: PageSpacing): number {
  return first < 0 ? left + first : left;
}

export function firstLineKind({ first }: PageSpacing): FirstLineKind {
  if (first === 0) return 'none';
  return first > 0 ? 'first' : 'hanging';
}

export function withFirstLine(spacing: PageSpacing, kind: FirstLineKind): PageSpacing {
  const base = indentBase(spacing);
  const step = PAGE_INDENT_STEP_PT;
  if (kind === 'hanging') return cleanPageSpacing({ ...spacing, left: base + step, first: -step });
  return cleanPageSpacing({ ...spacing, left: base, first: kind === 'first' ? step : 0 });
}

/** Keeps the indent of the first line relative to the others. */
export function withLeftIndent(spacing: PageSpacing, steps: number): PageSpacing {
  const base = Math.max(0, indentBase(spacing) + steps * PAGE_INDENT_STEP_PT);
  return cleanPageSpacing({ ...spacing, left: base - Math.min(0, spacing.first) });
}

export function pageSpacingStyleText(code: unknown): string {
  const { line, before, after, left, first } = parsePageSpacing(code);
  return [
    line && `line-height: ${line}`,
    before && `margin-top: ${before}pt`,
    after && `margin-bottom: ${after}pt`,
    // Uses padding, because a margin would push blocks with full width beyond the right edge.
    left && `padding-left: ${left}pt; box-sizing: border-box`,
    first && `text-indent: ${first}pt`,
  ]
    .filter(Boolean)
    .join('; ');
}

/** Rounds to hundredths. Returns null for the default and for invalid values. */
export function normalizeLineSpacing(value: unknown): number | null {
  const line = finiteNumberOf(value) ?? 0;
  if (line <= 0) return null;
  const stepped = inSteps(clampNumber(line, ...LINE_BOUNDS), 100);
  return stepped === PAGE_LINE_SPACING_DEFAULT ? null : stepped;
}

function halfPoints(value: unknown, min: number, max: number): number {
  return inSteps(clampNumber(finiteNumberOf(value) ?? 0, min, max), 2);
}

/** Adding 0 converts -0 to 0. */
function inSteps(value: number, perUnit: number): number {
  return Math.floor(value * perUnit + 0.5) / perUnit + 0;
}
