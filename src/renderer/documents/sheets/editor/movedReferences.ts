/** Calculates what ranges contain after rows or columns were dragged. */
import { contains, mapReferences, overlaps, type Reference, type Span } from './formulaReferences.ts';

interface Move {
  axis: 'rows' | 'columns';
  from: Span;
  /** The rows are inserted before this one. */
  target: number;
  /** Whether the formula refers to a cell of the tab with the dragged rows. */
  isAffected: (reference: Reference) => boolean;
  /** The row or column of the formula, or null if it is in another tab. */
  own: number | null;
}

/** References to whole rows and columns, such as 5:5 and E:E. `mapReferences` would leave them at their old place. */
const WHOLE = { rows: /\d:\$?\d/, columns: /[A-Z]:\$?[A-Z]/i };

/** Returns null if the editor has to adjust the formula itself, for example because no range contains moved cells. */
export function formulaAfterMove(formula: string, { axis, from, target, isAffected, own }: Move): string | null {
  if (WHOLE[axis].test(formula)) return null;
  const moved: Span = [Math.min(from[0], target), Math.max(from[1], target)];
  let hasMovedRange = false;
  const result = mapReferences(formula, (reference) => {
    if (!isAffected(reference)) return reference;
    const span = reference[axis];
    hasMovedRange ||= reference.isRange && overlaps(span, moved);
    const [isFirstFixed, isLastFixed] = reference.areRowsFixed;
    // A running total such as =SUM(E$2:E5) ends in its own row.
    const isRunning = axis === 'rows' && reference.isRange && isFirstFixed && !isLastFixed && span[1] === own;
    const after = isRunning
      ? ([startAfterMove(span[0], from, target), positionAfterMove(span[1], from, target)] as const)
      : spanAfterMove(span, from, target);
    return { ...reference, [axis]: after };
  });
  return hasMovedRange ? result : null;
}

export function positionAfterMove(position: number, from: Span, target: number): number {
  return spanAfterMove([position, position], from, target)[0];
}

function spanAfterMove(span: Span, from: Span, target: number): Span {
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
