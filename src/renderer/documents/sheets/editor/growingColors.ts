/** Colors the new items of a list like the others. The editor only does this for rows that are inserted between colored ones. */
import { ConditionalFormattingRuleModel } from '@univerjs/preset-sheets-conditional-formatting';
import { expandToContinuousRange } from '@univerjs/preset-sheets-core';
import type { Injector, IRange, Worksheet } from '@univerjs/presets';
import { changeRules } from './changedRules.ts';
import { withRanges } from './colorRules.ts';
import { contains, overlaps, type Span } from './formulaReferences.ts';

/** Extends the conditional formats of a whole list to the new rows directly above or below it. */
export function colorNewItems(
  injector: Injector,
  { sheet, column, rows, list }: { sheet: Worksheet; column: number; rows: Span; list: Span },
): Record<'redos' | 'undos', { id: string; params: object }[]> {
  const [unitId, subUnitId] = [sheet.getUnitId(), sheet.getSheetId()];
  const rules = injector.get(ConditionalFormattingRuleModel).getSubunitRules(unitId, subUnitId) ?? [];
  // Finding the columns of a long table takes a while.
  if (rules.length === 0) return { redos: [], undos: [] };
  const rowsOf = ({ startRow, endRow }: IRange): Span => [startRow, endRow];
  const items = { startRow: Math.min(rows[0], list[0]), endRow: Math.max(rows[1], list[1]) };
  const table = expandToContinuousRange(
    { ...items, startColumn: column, endColumn: column },
    { left: true, right: true, up: true, down: true },
    sheet,
  );
  // Ranges of whole rows have no columns (NaN), so they are never beside the table.
  const isBeside = (range: IRange) => range.startColumn > table.endColumn || range.endColumn < table.startColumn;
  const extended = (range: IRange): IRange => {
    if (isBeside(range) || !contains(rowsOf(range), list)) return range;
    if (range.endRow === list[1] && rows[0] > list[1]) return { ...range, endRow: rows[1] };
    return range.startRow === list[0] && rows[1] < list[0] ? { ...range, startRow: rows[0] } : range;
  };
  const changes = rules.flatMap((rule) => {
    // Items that are moved bring their colors with them.
    if (rule.ranges.some((range) => !isBeside(range) && overlaps(rowsOf(range), rows))) return [];
    const ranges = rule.ranges.map(extended);
    if (ranges.every((range, index) => range === rule.ranges[index])) return [];
    return { unitId, subUnitId, rule: withRanges(rule, ranges) };
  });
  return changeRules(injector, changes);
}
