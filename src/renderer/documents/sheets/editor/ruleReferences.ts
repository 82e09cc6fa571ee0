/**
 * Changes the rules of conditional formats when the cells move that they read. In a formula such as =$D2>$D$7, the editor
 * leaves everything after a $ as it is, so the rule would compare other cells. If another tab changes, the editor moves the
 * colors instead.
 */
import {
  FormulaRefRangeService,
  handleDefaultRangeChangeWithEffectRefCommands,
  type IMoveRangeCommandParams,
  MoveRangeCommand,
  ReorderRangeCommand,
} from '@univerjs/preset-sheets-core';
import {
  type ICommandInfo,
  type IRange,
  type IUniverInstanceService,
  isFormulaString,
  RANGE_TYPE,
  Rectangle,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { mapReferences, mapWholeReferences, type Span } from './formulaReferences.ts';
import { moveOf, spanAfterMove } from './movedReferences.ts';

/** The number of rows and columns with a rule. Its formula is written for the first cell, and reads more for the others. */
interface Size {
  rows: number;
  columns: number;
}

type Axis = keyof Size;

/** Only changes what is fixed with a $. */
const UNKNOWN_SIZE: Size = { rows: Infinity, columns: Infinity };

interface RuleFormulas {
  readonly _univerInstanceService: IUniverInstanceService;
  registerRangeFormula: FormulaRefRangeService['registerRangeFormula'];
  transformFormulaByEffectCommand(unitId: string, tabId: string, formula: string, command: ICommandInfo): string;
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
  let edit: { command: ICommandInfo; size: Size } | null = null;
  service._getFormulaDependcy = function (unitId, tabId, formula, ranges) {
    // The editor ignores fixed cells.
    return find.call(this, unitId, tabId, String(formula).replaceAll('$', ''), ranges);
  };
  service._transformWholeRangeFormulas = function (...parts) {
    const [unitId, tabId, ranges, formulas, command] = parts;
    const refersToRemovedTab = (formula: string) => {
      try {
        if (isFormulaString(formula)) this.transformFormulaByEffectCommand(unitId, tabId, formula, command);
        return false;
      } catch {
        return true;
      }
    };
    const rulesAfter = () => {
      const isOtherTab = tabId !== shownTab(this)?.getSheetId();
      const kept = isOtherTab ? ranges : rangesAfterCut(ranges, command);
      if (kept) return [{ ranges: kept, formulas }];
      const rules = change.call(this, unitId, tabId, ranges, [], command);
      if (rules) return rules.map((rule) => ({ ...rule, formulas }));
      if (!formulas.some(refersToRemovedTab)) return undefined;
      // The editor would throw an error, and no row could be inserted any more.
      const after = ranges.flatMap((range) => rangeAfter(range, command) ?? []);
      return after.length > 0 ? [{ ranges: after, formulas }] : [];
    };
    const rules = rulesAfter();
    // Otherwise, the editor divides the rule and moves the other parts of its references.
    edit = { command, size: rules ? sizeOf(ranges) : UNKNOWN_SIZE };
    return rules;
  };
  service.registerRangeFormula = function (unitId, tabId, ranges, rules, callback) {
    return register.call(this, unitId, tabId, ranges, rules, (changed) => {
      const sheet = shownTab(this);
      const isAffected = (tab: string | null) =>
        tab === null ? tabId === sheet?.getSheetId() : tab === sheet?.getName();
      // The limits of data bars and color scales can be numbers.
      const moved = (formula: string) =>
        edit && sheet && isFormulaString(formula)
          ? withMovedReferences(formula, { ...edit, sheet, isAffected })
          : formula;
      return callback(changed.map((rule) => ({ ...rule, formulas: rule.formulas.map(moved) })));
    });
  };
}

function shownTab({ _univerInstanceService: units }: RuleFormulas) {
  return units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET)?.getActiveSheet();
}

/** Returns null if no cells were cut, or only some of those with the rule. */
function rangesAfterCut(ranges: IRange[], command: ICommandInfo): IRange[] | null {
  if (command.id !== MoveRangeCommand.id || isFromOtherTab(command)) return null;
  const { fromRange, toRange } = command.params as IMoveRangeCommandParams;
  const isUntouched = (range: IRange) => ![fromRange, toRange].some((other) => Rectangle.intersects(other, range));
  if (ranges.every(isUntouched)) return ranges;
  return ranges.every((range) => Rectangle.contains(fromRange, range))
    ? ranges.map((range) => ({ ...range, ...rangeAfter(range, command) }))
    : null;
}

function isFromOtherTab({ params }: ICommandInfo): boolean {
  const { fromSubUnitId, toSubUnitId = fromSubUnitId } = params as IMoveRangeCommandParams;
  return fromSubUnitId !== toSubUnitId;
}

/** A rule for a whole column still begins in its first row when others are inserted above. */
function sizeOf(ranges: readonly IRange[]): Size {
  const { startRow, startColumn, rangeType } = ranges[0] as IRange;
  const isAll = rangeType === RANGE_TYPE.ALL;
  return {
    rows: isAll || rangeType === RANGE_TYPE.COLUMN ? Infinity : Math.max(...ranges.map((r) => r.endRow)) - startRow + 1,
    columns:
      isAll || rangeType === RANGE_TYPE.ROW ? Infinity : Math.max(...ranges.map((r) => r.endColumn)) - startColumn + 1,
  };
}

/** Returns null if all cells of the range were removed. */
function rangeAfter(range: IRange, command: ICommandInfo): IRange | null {
  const { id, params } = command;
  const move = moveOf(id, params);
  if (move?.axis === 'rows') {
    const [startRow, endRow] = spanAfterMove([range.startRow, range.endRow], move.from, move.target);
    return { ...range, startRow, endRow };
  }
  if (move) {
    const [startColumn, endColumn] = spanAfterMove([range.startColumn, range.endColumn], move.from, move.target);
    return { ...range, startColumn, endColumn };
  }
  const isCut = id === MoveRangeCommand.id;
  // Sorting only moves values.
  if (id === ReorderRangeCommand.id || (isCut && isFromOtherTab(command))) return range;
  // If other cells are pasted over those that a formula reads, it reads the new ones.
  return handleDefaultRangeChangeWithEffectRefCommands(range, command) ?? (isCut ? range : null);
}

interface Change {
  command: ICommandInfo;
  size: Size;
  /** The tab that is changed, as it was before. */
  sheet: Worksheet;
  isAffected: (tab: string | null) => boolean;
}

function withMovedReferences(formula: string, { command, size, sheet, isAffected }: Change): string {
  const all: Record<Axis, Span> = { rows: [0, sheet.getRowCount() - 1], columns: [0, sheet.getColumnCount() - 1] };
  const after = ({ rows, columns }: Record<Axis, Span>): Record<Axis, Span> | null => {
    const [startRow, endRow] = rows;
    const [startColumn, endColumn] = columns;
    const range = rangeAfter({ startRow, endRow, startColumn, endColumn }, command);
    return range && { rows: [range.startRow, range.endRow], columns: [range.startColumn, range.endColumn] };
  };
  const result = mapReferences(formula, (reference) => {
    if (!isAffected(reference.tab)) return reference;
    const fixed = { rows: reference.areRowsFixed, columns: reference.areColumnsFixed };
    const readSpan = (axis: Axis): Span => {
      const [first, last] = reference[axis];
      if (fixed[axis].some(Boolean)) return [first, last];
      return size[axis] === Infinity ? all[axis] : [first, last + size[axis] - 1];
    };
    const read = { rows: readSpan('rows'), columns: readSpan('columns') };
    const moved = after(read);
    if (!moved) return null;
    const spanAfter = (axis: Axis): Span => {
      const step = size[axis] === Infinity ? 0 : moved[axis][0] - read[axis][0];
      const [first, last] = reference[axis];
      const [isFirstFixed, isLastFixed] = fixed[axis];
      return [isFirstFixed ? moved[axis][0] : first + step, isLastFixed ? moved[axis][1] : last + step];
    };
    return { rows: spanAfter('rows'), columns: spanAfter('columns') };
  });
  return (['rows', 'columns'] as const).reduce(
    (text, axis) =>
      mapWholeReferences(text, axis, (span, tab, isFixed) =>
        isAffected(tab) && (isFixed || size[axis] < Infinity)
          ? (after({ ...all, [axis]: span })?.[axis] ?? span)
          : span,
      ),
    result,
  );
}
