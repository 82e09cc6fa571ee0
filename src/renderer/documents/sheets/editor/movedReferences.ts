/**
 * Decides what all formulas refer to after rows or columns were dragged. The editor does this too, but it often finds the
 * wrong cells if several rows are dragged, and makes a range shorter if its first or last row is dragged within the table.
 */
import {
  type IMoveColsCommandParams,
  type IMoveRowsCommandParams,
  MoveColsCommand,
  MoveRowsCommand,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { type Injector, IUniverInstanceService, UniverInstanceType, type Workbook } from '@univerjs/presets';
import {
  contains,
  mapReferences,
  mapWholeReferences,
  overlaps,
  type Reference,
  type Span,
} from './formulaReferences.ts';
import { changeNames, definedNames } from './namesInFormulas.ts';
import { changeFormulas, formulasIn, isOfSheet } from './workbookFormulas.ts';

interface Move {
  axis: 'rows' | 'columns';
  from: Span;
  /** The rows are inserted before this one. */
  target: number;
}

interface Origin {
  /** Whether the formula refers to the tab with the dragged rows. */
  isAffected: (reference: Pick<Reference, 'tab'>) => boolean;
  /** The row of the formula, or null if it is in another tab or a name. */
  row: number | null;
}

export function keepMovedReferences(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
      const move = moveOf(id, params);
      if (!workbook || !move) return { redos: [], undos: [] };
      // The editor executes these after its own changes.
      const formulas = changedFormulas(injector, workbook, move);
      const names = changedNames(injector, workbook, move);
      return { redos: [...formulas.redos, ...names.redos], undos: [...formulas.undos, ...names.undos] };
    },
  });
}

export function moveOf(command: string, params: object | undefined): Move | null {
  if (command === MoveRowsCommand.id) {
    const { fromRange, toRange } = params as IMoveRowsCommandParams;
    return { axis: 'rows', from: [fromRange.startRow, fromRange.endRow], target: toRange.startRow };
  }
  if (command === MoveColsCommand.id) {
    const { fromRange, toRange } = params as IMoveColsCommandParams;
    return { axis: 'columns', from: [fromRange.startColumn, fromRange.endColumn], target: toRange.startColumn };
  }
  return null;
}

function changedFormulas(injector: Injector, workbook: Workbook, move: Move) {
  const { axis, from, target } = move;
  const sheet = workbook.getActiveSheet();
  const formulas = formulasIn(injector, workbook).flatMap((cell) => {
    const formula = formulaAfterMove(cell.formula, move, {
      isAffected: (reference) => isOfSheet(reference, sheet, cell),
      row: cell.sheet === sheet ? cell.row : null,
    });
    return formula === null ? [] : { ...cell, formula };
  });
  return changeFormulas(formulas, ({ row, column, ...cell }) => {
    if (cell.sheet !== sheet) return { row, column };
    return axis === 'rows'
      ? { row: positionAfterMove(row, from, target), column }
      : { row, column: positionAfterMove(column, from, target) };
  });
}

function changedNames(injector: Injector, workbook: Workbook, move: Move) {
  const unitId = workbook.getUnitId();
  const sheetName = workbook.getActiveSheet().getName();
  const changes = definedNames(injector, unitId).flatMap((name) => {
    const origin = { isAffected: ({ tab }: Pick<Reference, 'tab'>) => tab === sheetName, row: null };
    const content = formulaAfterMove(name.formulaOrRefString, move, origin);
    return content === null ? [] : { name, content };
  });
  return changeNames(unitId, changes);
}

/**
 * Returns null if the formula reads none of the dragged rows, nor those that they push up or down. All others are written
 * again, also if they stay the same, because the editor may have changed them.
 */
function formulaAfterMove(formula: string, { axis, from, target }: Move, { isAffected, row }: Origin): string | null {
  const changed: Span = [Math.min(from[0], target - 1), Math.max(from[1], target)];
  let readsChanged = false;
  const result = mapReferences(formula, (reference) => {
    if (!isAffected(reference)) return reference;
    const span = reference[axis];
    readsChanged ||= overlaps(changed, [Math.min(...span), Math.max(...span)]);
    const [isFirstFixed, isLastFixed] = reference.areRowsFixed;
    // A running total such as =SUM(E$2:E5) ends in its own row.
    const isRunning = axis === 'rows' && reference.isRange && isFirstFixed && !isLastFixed && span[1] === row;
    const after = isRunning
      ? ([startAfterMove(span[0], from, target), positionAfterMove(span[1], from, target)] as const)
      : spanAfterMove(span, from, target);
    return { ...reference, [axis]: after };
  });
  const complete = mapWholeReferences(result, axis, (span, tab) => {
    if (!isAffected({ tab })) return span;
    readsChanged ||= overlaps(changed, span);
    return spanAfterMove(span, from, target);
  });
  return readsChanged ? complete : null;
}

function positionAfterMove(position: number, from: Span, target: number): number {
  return spanAfterMove([position, position], from, target)[0];
}

export function spanAfterMove(span: Span, from: Span, target: number): Span {
  // Ranges can be written upwards, such as E9:E2.
  if (span[0] > span[1]) {
    const [first, last] = spanAfterMove([span[1], span[0]], from, target);
    return [last, first];
  }
  const count = from[1] - from[0] + 1;
  const place = placeAfterMove(from, target);
  if (contains(from, span)) return [span[0] + place - from[0], span[1] + place - from[0]];
  const [first, last] = [span[0] - movedBefore(span[0], from), span[1] - movedBefore(span[1] + 1, from)];
  // At the edge of a table, only its own rows stay in the range.
  const isInside = contains(span, from) ? place >= first && place <= last + 1 : place > first && place <= last;
  if (isInside) return [first, last + count];
  return place <= first ? [first + count, last + count] : [first, last];
}

/** A running total starts in the first row of the table, also if another row was dragged there. */
function startAfterMove(start: number, from: Span, target: number): number {
  const first = start - movedBefore(start, from);
  return placeAfterMove(from, target) < first ? first + from[1] - from[0] + 1 : first;
}

/** Returns the new first row of the moved rows. */
export function placeAfterMove(from: Span, target: number): number {
  return target > from[0] ? Math.max(from[0], target - (from[1] - from[0] + 1)) : target;
}

/** Returns how many of the moved rows were above this one. */
function movedBefore(position: number, from: Span): number {
  return Math.min(Math.max(position - from[0], 0), from[1] - from[0] + 1);
}
