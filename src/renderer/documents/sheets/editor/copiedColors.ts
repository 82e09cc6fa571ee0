/**
 * Takes the conditional formats of copied cells to other documents. The editor would only copy their present colors, which
 * would stay when the values change.
 */
import type { IRange } from '@univerjs/presets';
import { type ColorRule, ruleClipboard } from './colorRules.ts';

export interface CopiedRule extends Omit<ColorRule, 'ranges' | 'copiedRanges'> {
  id: string;
  /** In the copied cells. */
  ranges: IRange[];
}

/** The row or column of each copied cell in the other document, or undefined if it is hidden. */
type Places = readonly (number | undefined)[];

/** Returns the rules, and whether they alone decide about the color of a cell. */
export function copyColorRules(rows: Places, columns: Places) {
  const { rules = new Map<string, IRange[]>(), info } = ruleClipboard.copied ?? {};
  const all = [...rules].flatMap(([id, copied]): CopiedRule[] => {
    const ranges = copied.flatMap((range) => shownPart(range, rows, columns) ?? []);
    const { copiedRanges: _, ...rule } = info?.cfMap[id] ?? {};
    return 'rule' in rule && ranges.length > 0 ? [{ ...rule, id, ranges }] : [];
  });
  // A formula can read cells that were not copied. The other document keeps its present colors.
  const { true: fixed = [], false: usable = [] } = Object.groupBy(all, ({ rule }) =>
    /"=/.test(JSON.stringify(rule)) ? 'true' : 'false',
  );
  const contains = (row: number, column: number) => (rule: CopiedRule) =>
    rule.ranges.some(
      ({ startRow, endRow, startColumn, endColumn }) =>
        row >= startRow && row <= endRow && column >= startColumn && column <= endColumn,
    );
  return {
    rules: usable,
    isOnlyColoredByRules: (row: number, column: number) =>
      usable.some(contains(row, column)) && !fixed.some(contains(row, column)),
  };
}

export function pasteColorRules(rules: readonly CopiedRule[] = []): void {
  // The editor adds each rule above the previous one.
  const added = rules.toReversed();
  ruleClipboard.pasted = {
    rules: new Map(added.map(({ id, ranges }) => [id, ranges])),
    info: { cfMap: Object.fromEntries(added.map(({ id, ranges: _, ...rule }) => [id, rule])) },
  };
}

function shownPart(range: IRange, rows: Places, columns: Places): IRange | null {
  const [row, column] = [
    rows.slice(range.startRow, range.endRow + 1).filter((place) => place !== undefined),
    columns.slice(range.startColumn, range.endColumn + 1).filter((place) => place !== undefined),
  ];
  const [startRow, endRow, startColumn, endColumn] = [row[0], row.at(-1), column[0], column.at(-1)];
  if (startRow === undefined || endRow === undefined || startColumn === undefined || endColumn === undefined)
    return null;
  return { startRow, endRow, startColumn, endColumn };
}
