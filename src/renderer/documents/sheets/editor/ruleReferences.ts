/**
 * Changes the rules of conditional formats when rows or columns are inserted, removed or dragged. In a formula such as
 * =$D2>$D$7, the editor leaves everything after a $ as it is, so the rule would compare other cells.
 */
import {
  FormulaRefRangeService,
  InsertColCommand,
  InsertRowCommand,
  RemoveColCommand,
  RemoveRowCommand,
} from '@univerjs/preset-sheets-core';
import {
  type ICommandInfo,
  type IRange,
  type IUniverInstanceService,
  isFormulaString,
  RANGE_TYPE,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { contains, mapReferences, mapWholeReferences, type Span } from './formulaReferences.ts';
import { movedBefore, moveOf, spanAfterMove } from './movedReferences.ts';

interface Edit {
  axis: 'rows' | 'columns';
  /** Returns null if all of these rows were removed. */
  spanAfter: (span: Span) => Span | null;
}

interface RuleFormulas {
  readonly _univerInstanceService: IUniverInstanceService;
  registerRangeFormula: FormulaRefRangeService['registerRangeFormula'];
  /** Finds the cells whose changes affect the formula. */
  _getFormulaDependcy?: (unitId: string, tabId: string, formula: string, ranges: IRange[]) => unknown;
  /** Called before each change of the registered formulas. Returns undefined if the rule isn't for whole rows or columns. */
  _transformWholeRangeFormulas?: (
    ...change: [unitId: string, tabId: string, ranges: IRange[], formulas: string[], command: ICommandInfo]
  ) => { ranges: IRange[]; formulas: string[] }[] | undefined;
}

/** Changes the editor's own class, so call it only once. */
export function moveFixedReferencesOfRules(): void {
  const service = FormulaRefRangeService.prototype as unknown as RuleFormulas;
  const { registerRangeFormula: register, _getFormulaDependcy: find, _transformWholeRangeFormulas: change } = service;
  // If an update of the editor removes these functions, rules only change as before.
  if (!find || !change) return;
  let edit: Edit | null = null;
  service._getFormulaDependcy = function (unitId, tabId, formula, ranges) {
    // The editor ignores fixed cells.
    return find.call(this, unitId, tabId, String(formula).replaceAll('$', ''), ranges);
  };
  service._transformWholeRangeFormulas = function (...parts) {
    const [, tabId, [range], formulas, command] = parts;
    edit = editOf(command);
    const rules = change.apply(this, parts);
    // A rule for whole columns still begins in the first row. Otherwise, =$D1>100 would become =$D2>100 when a row is inserted
    // above, and =#REF!>100 when the first row is removed.
    const keepsStart = edit && isWhole(range, edit.axis) && tabId === shownTab(this)?.getSheetId();
    return keepsStart ? rules?.map((rule) => ({ ...rule, formulas })) : rules;
  };
  service.registerRangeFormula = function (unitId, tabId, ranges, rules, callback) {
    return register.call(this, unitId, tabId, ranges, rules, (changed) => {
      const sheet = shownTab(this);
      const isAffected = (tab: string | null) =>
        tab === null ? tabId === sheet?.getSheetId() : tab === sheet?.getName();
      // The limits of data bars and color scales can be numbers.
      const moved = (formula: string) =>
        edit && isFormulaString(formula) ? withMovedFixedParts(formula, edit, isAffected) : formula;
      return callback(changed.map((rule) => ({ ...rule, formulas: rule.formulas.map(moved) })));
    });
  };
}

function shownTab({ _univerInstanceService: units }: RuleFormulas) {
  return units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET)?.getActiveSheet();
}

/** Returns whether the range contains all rows or all columns. */
function isWhole(range: IRange | undefined, axis: Edit['axis']): boolean {
  const { rangeType } = range ?? {};
  return rangeType === RANGE_TYPE.ALL || rangeType === (axis === 'rows' ? RANGE_TYPE.COLUMN : RANGE_TYPE.ROW);
}

function editOf({ id, params }: ICommandInfo): Edit | null {
  const move = moveOf(id, params);
  if (move) return { axis: move.axis, spanAfter: (span) => spanAfterMove(span, move.from, move.target) };
  const isInserted = id === InsertRowCommand.id || id === InsertColCommand.id;
  if (!isInserted && id !== RemoveRowCommand.id && id !== RemoveColCommand.id) return null;
  const { startRow, endRow, startColumn, endColumn } = (params as { range: IRange }).range;
  const axis = id === InsertRowCommand.id || id === RemoveRowCommand.id ? 'rows' : 'columns';
  const lines: Span = axis === 'rows' ? [startRow, endRow] : [startColumn, endColumn];
  const count = lines[1] - lines[0] + 1;
  const pushed = (position: number) => (position < lines[0] ? position : position + count);
  const spanAfter = ([first, last]: Span): Span | null => {
    if (isInserted) return [pushed(first), pushed(last)];
    return contains(lines, [first, last])
      ? null
      : [first - movedBefore(first, lines), last - movedBefore(last + 1, lines)];
  };
  return { axis, spanAfter };
}

function withMovedFixedParts(
  formula: string,
  { axis, spanAfter }: Edit,
  isAffected: (tab: string | null) => boolean,
): string {
  const result = mapReferences(formula, (reference) => {
    const [isFirstFixed, isLastFixed] = axis === 'rows' ? reference.areRowsFixed : reference.areColumnsFixed;
    if (!isAffected(reference.tab) || !(isFirstFixed || isLastFixed)) return reference;
    const [first, last] = reference[axis];
    const after = spanAfter([first, last]);
    return after && { ...reference, [axis]: [isFirstFixed ? after[0] : first, isLastFixed ? after[1] : last] };
  });
  return mapWholeReferences(result, axis, (span, tab, isFixed) =>
    isFixed && isAffected(tab) ? (spanAfter(span) ?? span) : span,
  );
}
