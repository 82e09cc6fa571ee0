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
  /** Called before each change of the registered formulas. */
  _transformWholeRangeFormulas?: (
    ...change: [unitId: string, tabId: string, ranges: IRange[], formulas: string[], command: ICommandInfo]
  ) => unknown;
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
    edit = editOf(parts[4]);
    return change.apply(this, parts);
  };
  service.registerRangeFormula = function (unitId, tabId, ranges, rules, callback) {
    return register.call(this, unitId, tabId, ranges, rules, (changed) => {
      const workbook = this._univerInstanceService.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
      const sheet = workbook?.getActiveSheet();
      const isAffected = (tab: string | null) =>
        tab === null ? tabId === sheet?.getSheetId() : tab === sheet?.getName();
      const moved = (formula: string) => (edit ? withMovedFixedParts(formula, edit, isAffected) : formula);
      return callback(changed.map((rule) => ({ ...rule, formulas: rule.formulas.map(moved) })));
    });
  };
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
