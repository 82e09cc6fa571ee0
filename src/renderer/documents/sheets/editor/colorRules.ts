/** Replaces functions of the editor's conditional formats that are faulty. See `scripts/sheetEditorRepair.ts`. */
import { LexerTreeBuilder } from '@univerjs/preset-sheets-core';
import type { IDocumentData, IRange, IStyleData } from '@univerjs/presets';
import { amountCell } from '../../../../shared/office/amounts.ts';
import { formattedParts } from '../export/formattedParts.ts';

type Place = Pick<IRange, 'startRow' | 'startColumn'>;

export interface ColorRule {
  ranges: IRange[];
  rule: { type?: string; subType?: string; value?: unknown };
  /** The ranges of the original, if this is a copy for another tab. */
  copiedRanges?: IRange[];
}

/** The rules of copied cells by their id, with the ranges within these cells. */
export interface CopiedRules {
  rules: Map<string, IRange[]>;
  info: { cfMap: Record<string, Omit<ColorRule, 'ranges'>> };
}

/** What the editor has copied last, and what it pastes from another document. */
export const ruleClipboard: { copied: CopiedRules | null; pasted: CopiedRules | null } = { copied: null, pasted: null };

const lexer = new LexerTreeBuilder();

/** Returns where a colored range is within copied cells. */
export function rangeWithin(range: IRange, { startRow, startColumn }: Place): IRange {
  return rangeFrom(range, { startRow: -startRow, startColumn: -startColumn });
}

/**
 * Returns where a colored range is after pasting. The editor's own function expects sizes instead of last rows and columns,
 * so the colors would reach into other cells, or nothing would be pasted at all.
 */
export function rangeFrom(range: IRange, { startRow, startColumn }: Place): IRange {
  return {
    startRow: range.startRow + startRow,
    endRow: range.endRow + startRow,
    startColumn: range.startColumn + startColumn,
    endColumn: range.endColumn + startColumn,
  };
}

/**
 * Gives a rule other ranges. Its formula is written for the first cell of these, so it has to change if that is another one.
 * Otherwise, =$B2="Done" would color the wrong rows after its first row was replaced.
 */
export function withRanges<T extends ColorRule>({ copiedRanges, ...rule }: T, ranges: IRange[]) {
  const { subType, value } = rule.rule;
  const [from, to] = [firstCell(copiedRanges ?? rule.ranges), firstCell(ranges)];
  if (subType !== 'formula' || !from || !to) return { ...rule, ranges };
  const moved = lexer.moveFormulaRefOffset(
    String(value),
    to.startColumn - from.startColumn,
    to.startRow - from.startRow,
  );
  // The rule reads the cells above, and the first row has none. Then only the other cells keep their colors.
  if (!copiedRanges && moved.includes('#REF!')) return rule;
  return { ...rule, ranges, rule: { ...rule.rule, value: moved } };
}

function firstCell(ranges: readonly IRange[]): Place | undefined {
  return ranges.toSorted((a, b) => a.startRow - b.startRow || a.startColumn - b.startColumn)[0];
}

/** Reads the limit of a rule, such as 1000000 or "1,000,000원". Returns NaN for other texts. */
export function limitOf(text: string): number {
  const number = Number(text);
  return Number.isNaN(number) ? Number(amountCell(text.trim())?.v ?? Number.NaN) : number;
}

/**
 * Texts with several lines or formats contain their own colors, which would hide that of the rule. When such a cell is edited,
 * the editor removes the style of the rule from the parts of the text, but not from the whole document.
 */
export function withRuleStyle(text: IDocumentData, { bg: _, ...style }: IStyleData): IDocumentData {
  let end = 0;
  const textRuns = formattedParts(text)?.map((part) => {
    const st = end;
    end += part.text.length;
    return { st, ed: end, ts: { ...(part.style as IStyleData | null), ...style } };
  });
  return text.body && textRuns ? { ...text, body: { ...text.body, textRuns } } : text;
}
