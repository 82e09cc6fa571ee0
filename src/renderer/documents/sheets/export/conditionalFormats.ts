/** Converts conditional formats to those of Excel. */
import type { Color, ConditionalFormattingRule, Cvfo, IconSetTypes, Style } from 'exceljs';
import { argbFromCss } from '../../../../shared/office/cssColors.ts';
import { excelFormulaText } from '../../../../shared/office/excelFormulaText.ts';
import type { CellStyle } from '../../../../shared/office/workbookSnapshot.ts';
import { type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { addressOf, clampRangeToSheet, type SnapshotRange } from './snapshotRanges.ts';
import { colorOf, fontFromSnapshotStyle, solidFill } from './snapshotStyles.ts';

/**
 * The open data bar variant accepts any further field, so dataBarRule can set color, gradient and
 * showValue next to the thresholds.
 */
type Rule = ConditionalFormattingRule | { type: 'dataBar'; [field: string]: unknown };
/**
 * Omit on the whole union would keep only the fields that its members have in common. The
 * conditional type applies it to one member at a time, so each rule type keeps its own fields.
 */
type RuleWithoutPriority = Rule extends infer One ? (One extends unknown ? Omit<One, 'priority'> : never) : never;

export interface WorkbookConditionalFormat {
  ref: string;
  /** Without the priority, which the caller adds. */
  rule: RuleWithoutPriority;
}

/**
 * Returns undefined if there is no rule, if no range is left after clamping to the sheet, or if
 * ruleOf can't express the rule. The caller must then leave the format out.
 */
export function conditionalFormatRule(
  format: { rule?: unknown; ranges?: unknown },
  sheet: { rowCount?: number | undefined; columnCount?: number | undefined },
): WorkbookConditionalFormat | undefined {
  const ranges = listOf(format.ranges).flatMap((range) => clampRangeToSheet(range as SnapshotRange, sheet) ?? []);
  const [first] = ranges;
  if (!format.rule || !first) return undefined;
  const settings = recordOf(format.rule);
  // The top left cell of the first range, for which the formulas are written. It has no $ signs,
  // so Excel shifts it for the other cells: for B1:B5, the test B1>3 becomes B2>3 in the second
  // row.
  const cell = addressOf({ ...first, endRow: first.startRow, endColumn: first.startColumn });
  const ref = ranges.map(addressOf).join(' ');
  const rule = ruleOf(settings, cell, ref);
  return rule && { ref, rule };
}

function ruleOf(settings: LooseRecord, cell: string, ref: string): RuleWithoutPriority | undefined {
  switch (settings.type) {
    case 'highlightCell': {
      const rule = highlightRule(settings, cell, ref);
      const style = conditionalStyle(recordOf(settings.style) as CellStyle);
      // A rule without a usable style is kept, just without the style field.
      return rule && style ? { ...rule, style } : rule;
    }
    case 'colorScale':
      return colorScaleRule(settings);
    case 'dataBar':
      return dataBarRule(settings);
    case 'iconSet':
      return iconSetRule(settings);
    default:
      return undefined;
  }
}

export function conditionalStyle(style: CellStyle): Partial<Style> | undefined {
  // Excel doesn't let a conditional format change the name or size of a font, so both are taken
  // out and only the rest, such as bold, is kept.
  const { name: _, size: __, ...font } = fontFromSnapshotStyle(style) ?? {};
  const background = colorOf(style.bg);
  const found: Partial<Style> = {
    ...(Object.keys(font).length > 0 && { font }),
    // In conditional formats, Excel uses the background color of the pattern as the fill.
    ...(background && { fill: solidFill({ bgColor: background }) }),
  };
  // Spreading false or undefined adds no field, so a style without font settings and background
  // ends up empty and counts as none.
  return Object.keys(found).length > 0 ? found : undefined;
}

export function colorScaleRule({ config }: LooseRecord): Omit<ColorScale, 'priority'> | undefined {
  // The order of the points in the snapshot doesn't matter, because index decides. A point without
  // an index counts as 0.
  const points = listOf(config)
    .map(recordOf)
    .toSorted((a, b) => Number(a.index ?? 0) - Number(b.index ?? 0));
  const cfvo = points.flatMap(({ value }) => thresholdOf(value) ?? []);
  const color = points.flatMap((point): Partial<Color>[] => {
    const argb = argbFromCss(point.color);
    return argb ? [{ argb }] : [];
  });
  // Excel pairs thresholds and colors by their position. Unreadable ones were dropped above, so
  // the counts must still agree: three points with one unreadable color leave two colors, and the
  // whole scale is rejected.
  const isWhole = cfvo.length === points.length && color.length === points.length;
  // Excel knows color scales with two or three points only.
  return points.length >= 2 && points.length <= 3 && isWhole ? { type: 'colorScale', cfvo, color } : undefined;
}
type ColorScale = Extract<ConditionalFormattingRule, { type: 'colorScale' }>;

/**
 * The lowest and highest value need no number. Formulas lose their leading equals sign, and values
 * of other types are converted to numbers.
 */
function thresholdOf(given: unknown): Cvfo | undefined {
  const { type, value } = recordOf(given);
  if (typeof type !== 'string') return undefined;
  if (type === 'min' || type === 'max') return { type };
  const text = type === 'formula' ? excelFormulaText(String(value ?? '').replace(/^=/, '')) : Number(value);
  return { type, value: text } as Cvfo;
}

function dataBarRule({ config, isShowValue }: LooseRecord): RuleWithoutPriority | undefined {
  const { min, max, positiveColor, isGradient } = recordOf(config);
  const [from, to] = [thresholdOf(min), thresholdOf(max)];
  const argb = argbFromCss(positiveColor);
  // A bar needs both ends and a color, so the rule is left out if one of them can't be read.
  if (!from || !to || !argb) return undefined;
  return {
    type: 'dataBar',
    cfvo: [from, to],
    color: { argb },
    gradient: isGradient !== false,
    showValue: isShowValue !== false,
  };
}

/** The editor lists the icons from the highest to the lowest value, and Excel in reverse. */
function iconSetRule({ config, isShowValue }: LooseRecord): RuleWithoutPriority | undefined {
  const icons = listOf(config).map(recordOf);
  const [highest] = icons;
  // The last icon stands for everything below the other limits, so its own value is not read.
  const limits = icons.slice(0, -1).flatMap(({ value }) => thresholdOf(value) ?? []);
  // The limits belong to the icons by position, so a single unreadable limit rejects the set
  // instead of shifting the others.
  if (typeof highest?.iconType !== 'string' || icons.length < 3 || limits.length !== icons.length - 1) return undefined;
  // With limits of 80 and 50 for the first two of three icons, the thresholds become 0 percent, 50
  // and 80. The icons are reversed if the one for the highest values has a greater iconId than the
  // last one.
  return {
    type: 'iconSet',
    iconSet: highest.iconType as IconSetTypes,
    showValue: isShowValue !== false,
    reverse: Number(highest.iconId) > Number(icons.at(-1)?.iconId),
    cfvo: [{ type: 'percent', value: 0 }, ...limits.toReversed()],
  };
}

/**
 * Writes a text literal for a formula, in which a quote is doubled: 3" pipe becomes "3"" pipe".
 */
const quoted = (value: unknown) => `"${String(value ?? '').replaceAll('"', '""')}"`;

/**
 * The text arrives here already quoted. SEARCH returns an error if it finds nothing, so ISERROR
 * turns its result into true or false. The tests for blanks use TRIM, so a cell with nothing but
 * spaces is blank too.
 */
const TEXT_TESTS: Readonly<Record<string, (cell: string, text: string) => string>> = {
  beginsWith: (cell, text) => `LEFT(${cell},LEN(${text}))=${text}`,
  endsWith: (cell, text) => `RIGHT(${cell},LEN(${text}))=${text}`,
  containsText: (cell, text) => `NOT(ISERROR(SEARCH(${text},${cell})))`,
  notContainsText: (cell, text) => `ISERROR(SEARCH(${text},${cell}))`,
  equal: (cell, text) => `${cell}=${text}`,
  notEqual: (cell, text) => `${cell}<>${text}`,
  containsBlanks: (cell) => `LEN(TRIM(${cell}))=0`,
  notContainsBlanks: (cell) => `LEN(TRIM(${cell}))>0`,
  containsErrors: (cell) => `ISERROR(${cell})`,
  notContainsErrors: (cell) => `NOT(ISERROR(${cell}))`,
};
/**
 * The operators between and notBetween need two limits, so highlightRule handles them itself.
 */
const COMPARISONS: Readonly<Record<string, string>> = {
  greaterThan: '>',
  greaterThanOrEqual: '>=',
  lessThan: '<',
  lessThanOrEqual: '<=',
  equal: '=',
  notEqual: '<>',
};

/**
 * Expresses most subtypes as a formula for the first cell. Only rank and timePeriod use rule types
 * of Excel. An unknown subtype or operator gives undefined.
 */
function highlightRule(
  { subType, operator, value, isBottom, isPercent }: LooseRecord,
  cell: string,
  ref: string,
): RuleWithoutPriority | undefined {
  const expression = (formula: string): RuleWithoutPriority => ({ type: 'expression', formulae: [formula] });
  // The tested cell shifts from row to row, but the range it is compared with must not, so B1:B5
  // becomes $B$1:$B$5. In the replacement, $$ stands for one dollar sign.
  const fixed = ref.replace(/([A-Z]+)(\d+)/g, '$$$1$$$2');
  // These functions don't accept a list of ranges separated by spaces, so only the first one is used.
  const [firstRange = ''] = fixed.split(' ');
  const comparison = COMPARISONS[String(operator)];
  switch (subType) {
    case 'text': {
      const test = TEXT_TESTS[String(operator)];
      return test && expression(test(cell, quoted(value)));
    }
    case 'number': {
      const [from, to] = Array.isArray(value) ? value.map(Number) : [Number(value)];
      if (operator === 'between') return expression(`AND(${cell}>=${from},${cell}<=${to})`);
      if (operator === 'notBetween') return expression(`OR(${cell}<${from},${cell}>${to})`);
      // Excel ranks text above all numbers, so without ISNUMBER a text would count as greater than
      // 3, and an empty cell, read as 0, as less than 3.
      return comparison ? expression(`AND(ISNUMBER(${cell}),${cell}${comparison}${from})`) : undefined;
    }
    case 'average':
      return comparison ? expression(`${cell}${comparison}AVERAGE(${firstRange})`) : undefined;
    case 'duplicateValues':
      return expression(`COUNTIF(${firstRange},${cell})>1`);
    case 'uniqueValues':
      return expression(`COUNTIF(${firstRange},${cell})=1`);
    case 'rank':
      // A missing, zero or unreadable rank becomes 10.
      return { type: 'top10', rank: Number(value) || 10, percent: isPercent === true, bottom: isBottom === true };
    case 'timePeriod':
      return { type: 'timePeriod', timePeriod: operator } as unknown as RuleWithoutPriority;
    case 'formula':
      return expression(excelFormulaText(String(value ?? '').replace(/^=/, '')));
    default:
      return undefined;
  }
}
