/** Merges changes of two people to the same table, cell by cell, even if rows or columns were added or removed. */
import { isSameValue } from '../content/plainValues.ts';
import { mergeTexts } from '../text/mergeTexts.ts';
import {
  cellIndex,
  EMPTY_CELL,
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
  normalizeTable,
  type TableCell,
  type TableMerge,
  type TableModel,
  type TableRect,
} from './tableModel.ts';

type Axis = 'rows' | 'columns';

/** A row or column of the merged table, and its index in each version. Null if that version doesn't contain it. */
interface Track {
  base: number | null;
  mine: number | null;
  theirs: number | null;
}

export function mergeTables(base: TableModel, mine: TableModel, theirs: TableModel): TableModel {
  const rows = withinLimit(mergedTracks(base, mine, theirs, 'rows'), MAX_TABLE_ROWS);
  const columns = withinLimit(mergedTracks(base, mine, theirs, 'columns'), MAX_TABLE_COLUMNS);
  const cells = rows.flatMap((row) =>
    columns.map((column) => {
      const cellIn = (table: TableModel, side: keyof Track) => cellAt(table, row[side], column[side]);
      return mergedCell(cellIn(base, 'base'), cellIn(mine, 'mine'), cellIn(theirs, 'theirs'));
    }),
  );
  const mergesIn = (table: TableModel, side: keyof Track) =>
    table.merges.map((merge) => movedMerge(merge, { rows, columns, side }));
  const merged = normalizeTable({
    rows: rows.length,
    columns: columns.length,
    rowHeights: rows.map((track) => sizeOf(track, base.rowHeights, mine.rowHeights, theirs.rowHeights)),
    columnWidths: columns.map((track) => sizeOf(track, base.columnWidths, mine.columnWidths, theirs.columnWidths)),
    cells,
    merges: combinedMerges(mergesIn(base, 'base'), mergesIn(mine, 'mine'), mergesIn(theirs, 'theirs')),
  });
  return { ...merged, cells: withShownTexts(merged) };
}

/** If one person merges cells while the other writes in one of them, the merged cell would hide that text. */
function withShownTexts(table: TableModel): TableModel['cells'] {
  const cells = [...table.cells];
  for (const { row, column, rowSpan, columnSpan } of table.merges) {
    const place = cellIndex(table, row, column);
    for (let index = place + 1; index < cellIndex(table, row + rowSpan, 0); index += 1) {
      const [across, hidden] = [index % table.columns, cells[index]];
      if (!hidden?.text || across < column || across >= column + columnSpan) continue;
      const shown = cells[place] ?? EMPTY_CELL;
      cells[place] = { ...shown, text: [shown.text, hidden.text].filter(Boolean).join('\n') };
      cells[index] = null;
    }
  }
  return cells;
}

/** Returns the same cells after somebody else has changed the table, or null if they were removed. */
export function followTableRect<Rect extends TableRect>(
  rect: Rect,
  before: TableModel,
  after: TableModel,
): Rect | null {
  const rows = shiftBetween(before, after, 'rows').moved;
  const columns = shiftBetween(before, after, 'columns').moved;
  const [row, endRow] = [rows[rect.row] ?? null, rows[rect.endRow] ?? null];
  const [column, endColumn] = [columns[rect.column] ?? null, columns[rect.endColumn] ?? null];
  if (row === null || endRow === null || column === null || endColumn === null) return null;
  return { ...rect, row, column, endRow, endColumn };
}

/** Returns the cells of the later version for each cell of the earlier one. Undefined if the cell was removed. */
export function followTableCells(before: TableModel, after: TableModel): (TableCell | null | undefined)[] {
  const [rows, columns] = [shiftBetween(before, after, 'rows').moved, shiftBetween(before, after, 'columns').moved];
  return rows.flatMap((row) => columns.map((column) => cellAt(after, row, column)));
}

function mergedTracks(base: TableModel, mine: TableModel, theirs: TableModel, axis: Axis): Track[] {
  const [ownLines, otherLines] = [linesOf(mine, axis), linesOf(theirs, axis)];
  const [own, other] = [shiftBetween(base, mine, axis), shiftBetween(base, theirs, axis)];
  const [isWrittenByMe, isWrittenByThem] = [writtenCheck(base, mine, axis), writtenCheck(base, theirs, axis)];
  const tracks: Track[] = [];
  for (let index = 0; index <= base[axis]; index += 1) {
    const [ownAdded, added] = [own.added[index] ?? [], other.added[index] ?? []];
    const isAtEnd = axis === 'rows' && index === base.rows;
    const isShared = isAtEnd && ownAdded.every((row, place) => canShareRow(mine, row, theirs, added[place]));
    // A row that is in both versions may come from an earlier merge by somebody else. Empty rows are alike, but everybody
    // is about to write in their own.
    const known = new Set(added.map((track) => otherLines[track]).filter(Boolean));
    const separate = isShared ? ownAdded.slice(added.length) : ownAdded.filter((track) => !known.has(ownLines[track]));
    tracks.push(
      ...added.map((track, place) => ({
        base: null,
        mine: isShared ? (ownAdded[place] ?? null) : null,
        theirs: track,
      })),
      ...separate.map((track) => ({ base: null, mine: track, theirs: null })),
    );
    const track = { base: index, mine: own.moved[index] ?? null, theirs: other.moved[index] ?? null };
    const isRemoved = track.mine === null || track.theirs === null;
    // If one person removed a row while the other was writing in it, keep it.
    const isWritten = isWrittenByMe(index, track.mine) || isWrittenByThem(index, track.theirs);
    if (index < base[axis] && (!isRemoved || isWritten)) tracks.push(track);
  }
  return tracks;
}

/**
 * Returns whether two rows that were added at the end can be one: people who fill their own columns downwards add the same
 * rows, even if one of them hasn't written there yet.
 */
function canShareRow(mine: TableModel, row: number, theirs: TableModel, other: number | undefined): boolean {
  if (other === undefined) return true;
  const textsIn = (table: TableModel, line: number) =>
    Array.from({ length: table.columns }, (_, column) => cellAt(table, line, column)?.text ?? '');
  const [own, others] = [textsIn(mine, row), textsIn(theirs, other)];
  return own.every((text, column) => isSameEntry(text, others[column] ?? ''));
}

/**
 * Returns a function that tells whether the texts of a row or column have changed. Compares only the cells that both versions
 * have: deleting a column changes all rows, but must not bring back a row that the other person has deleted.
 */
function writtenCheck(base: TableModel, after: TableModel, axis: Axis) {
  const across = axis === 'rows' ? 'columns' : 'rows';
  const shift = shiftBetween(base, after, across);
  const added = shift.added.flat();
  const before = linesOf(base, axis, (track) => shift.moved[track] !== null);
  const now = linesOf(after, axis, (track) => !added.includes(track));
  return (index: number, track: number | null) => track !== null && now[track] !== before[index];
}

/** Leaves out the last own rows that don't fit. Without this, the whole merge would fail and lose all own changes. */
function withinLimit(tracks: Track[], limit: number): Track[] {
  const excess = Math.max(0, tracks.length - limit);
  const own = tracks.filter(({ theirs }) => theirs === null);
  const dropped = new Set(own.slice(own.length - excess));
  return tracks.filter((track) => !dropped.has(track));
}

/** Where the rows or columns of a table are in another version of it. */
interface Shift {
  /** The new index of each one. Null if it was removed. */
  moved: (number | null)[];
  /** The indexes of the new ones before each one, and at the end. */
  added: number[][];
}

/**
 * Matches the rows or columns of two versions, so that as many texts as possible stay in their row. Rows can be added and
 * removed in several places, because an undo or a new connection merges many edits at once.
 */
function shiftBetween(before: TableModel, after: TableModel, axis: Axis): Shift {
  const shift: Shift = {
    moved: Array.from({ length: before[axis] }, () => null),
    added: Array.from({ length: before[axis] + 1 }, () => []),
  };
  if (areTextsInPlace(before, after)) {
    const [earlier, later] = [before[axis], after[axis]];
    shift.moved = shift.moved.map((_, index) => (index < later ? index : null));
    shift.added[earlier] = Array.from({ length: Math.max(0, later - earlier) }, (_, index) => earlier + index);
    return shift;
  }
  const likeness = likenessOf(linesOf(before, axis), linesOf(after, axis), axis);
  // The highest total likeness of the first rows of both versions, as in a text diff.
  const totals = [Array.from({ length: after[axis] + 1 }, () => 0)];
  for (const [index, row] of likeness.entries()) {
    const [above = [], totalsOfRow] = [totals[index], [0]];
    for (const [next, alike] of row.entries()) {
      totalsOfRow.push(Math.max(above[next + 1] ?? 0, totalsOfRow[next] ?? 0, (above[next] ?? 0) + alike));
    }
    totals.push(totalsOfRow);
  }
  let [index, next] = [before[axis], after[axis]];
  while (index > 0 || next > 0) {
    const total = totals[index]?.[next];
    // If several places are equally good, use the last one, because rows are usually added at the end.
    if (next > 0 && total === totals[index]?.[next - 1]) {
      next -= 1;
      shift.added[index]?.unshift(next);
    } else {
      index -= 1;
      const isRemoved = total === totals[index]?.[next];
      if (!isRemoved) next -= 1;
      shift.moved[index] = isRemoved ? null : next;
    }
  }
  return shift;
}

/** Returns true if people have only written in the table, or added rows and columns at the end. */
function areTextsInPlace(before: TableModel, after: TableModel): boolean {
  return before.cells.every((cell, index) => {
    if (!cell?.text) return true;
    const [row, column] = [Math.floor(index / before.columns), index % before.columns];
    const text = column < after.columns ? cellAt(after, row, column)?.text : undefined;
    return text === cell.text || (text !== undefined && isContinued(cell.text, text));
  });
}

/** Words are synced while they are typed. In Hangul, the last consonant can still move to the next syllable. */
function isContinued(text: string, later: string): boolean {
  return later.normalize('NFKD').startsWith(text.normalize('NFKD').replace(/[\u11a8-\u11ff]$/, ''));
}

/** Returns whether the cell is empty, or its text ends with a single consonant, as while a Hangul syllable is typed. */
const isUnfinished = (text: string) => /(?:^|[\u1100-\u1112])$/.test(text.normalize('NFKD'));

/**
 * Returns whether two new texts are equal, or one is certainly an earlier version of the other. The same beginning isn't
 * enough: if two people add "lamp" and "lamp shade", one item would be lost.
 */
function isSameEntry(text: string, other: string): boolean {
  const isEarlier = (earlier: string, later: string) => isUnfinished(earlier) && isContinued(earlier, later);
  return text === other || isEarlier(text, other) || isEarlier(other, text);
}

/** The weight of a text that only one row contains, such as the name of an item. Units and quantities appear in many rows. */
const UNIQUE = 1000;

/** Returns how similar each row or column is to each one of the other version. 0 means that they can't be the same. */
function likenessOf(before: readonly string[], after: readonly string[], axis: Axis): number[][] {
  const [textsBefore, textsAfter] = [before.map(textsOf), after.map(textsOf)];
  const [placesBefore, placesAfter] = [placesOf(textsBefore), placesOf(textsAfter)];
  const shared = before.map(() => after.map(() => 0));
  for (const [text, places] of placesBefore) {
    const others = placesAfter.get(text) ?? [];
    // Row numbers change when a row is added.
    const weight = /\p{L}/u.test(text) && places.length === 1 && others.length === 1 ? UNIQUE : 1;
    for (const index of places) {
      const row = shared[index] ?? [];
      for (const next of others) row[next] = (row[next] ?? 0) + weight;
    }
  }
  return shared.map((row, index) =>
    row.map((alike, next) => {
      const texts = Math.min(textsBefore[index]?.size ?? 0, textsAfter[next]?.size ?? 0);
      // Somebody deleted one item and added another at the same place. In a column, all texts can change, such as the prices.
      if (axis === 'rows' && texts > 2 && !alike) return 0;
      // Rows without common texts can be the same, because a list has only one text in each row.
      const isInPlace = before.length === after.length && index === next;
      return alike * UNIQUE + (isInPlace ? 2 : 1);
    }),
  );
}

function textsOf(line: string): Set<string> {
  return new Set(line.split('\n').filter(Boolean));
}

function placesOf(lines: readonly Set<string>[]): Map<string, number[]> {
  const places = new Map<string, number[]>();
  for (const [index, texts] of lines.entries()) {
    for (const text of texts) {
      const found = places.get(text);
      if (found) found.push(index);
      else places.set(text, [index]);
    }
  }
  return places;
}

/**
 * Returns the texts of each row or column. Empty cells are ignored, so that a row is still recognized after a column
 * was added. `isIncluded` can leave out the cells of some columns or rows.
 */
function linesOf(
  { cells, columns, ...counts }: TableModel,
  axis: Axis,
  isIncluded: (across: number) => boolean = () => true,
): string[] {
  const lines = Array.from({ length: { columns, ...counts }[axis] }, () => '');
  for (const [index, cell] of cells.entries()) {
    const place = [Math.floor(index / columns), index % columns] as const;
    const [line, across] = axis === 'rows' ? place : ([place[1], place[0]] as const);
    if (cell?.text && isIncluded(across)) lines[line] += `${cell.text}\n`;
  }
  return lines;
}

/** Undefined if the table doesn't have this row or column; null if the cell is empty. */
type MaybeCell = TableCell | null | undefined;

function mergedCell(base: MaybeCell, mine: MaybeCell, theirs: MaybeCell): TableCell | null {
  if (mine === undefined || theirs === undefined) return mine ?? theirs ?? null;
  if (isSameValue(mine, base)) return theirs;
  if (isSameValue(theirs, base)) return mine;
  const [before, own, other] = [base ?? EMPTY_CELL, mine ?? EMPTY_CELL, theirs ?? EMPTY_CELL];
  const changed = Object.entries(own).filter(([field, value]) => value !== before[field as keyof TableCell]);
  return { ...other, ...Object.fromEntries(changed), text: mergedText(before.text, own.text, other.text) };
}

/**
 * Words are synced while they are typed, so the other person's version can contain the beginning of an own word. Without this,
 * a price could become "41000 41".
 */
function mergedText(before: string, own: string, other: string): string {
  const isPart = own.startsWith(other) || other.startsWith(own) || isSameEntry(own, other);
  if (before || !isPart) return mergeTexts(before, own, other);
  return isContinued(own, other) ? other : own;
}

function cellAt(table: TableModel, row: number | null, column: number | null): MaybeCell {
  return row === null || column === null ? undefined : (table.cells[cellIndex(table, row, column)] ?? null);
}

function sizeOf(track: Track, base: readonly number[], mine: readonly number[], theirs: readonly number[]): number {
  const [before, own, other] = [base[track.base ?? -1], mine[track.mine ?? -1], theirs[track.theirs ?? -1]];
  if (own === undefined || other === undefined) return own ?? other ?? 1;
  if (own === before) return other;
  // If both have written in different cells of a row, it has to fit the longer text.
  return other === before ? own : Math.max(own, other);
}

/** Own merges come first: if two overlap, only the first one is kept. */
function combinedMerges(
  base: readonly TableMerge[],
  mine: readonly TableMerge[],
  theirs: readonly TableMerge[],
): TableMerge[] {
  const isIn = (merges: readonly TableMerge[], merge: TableMerge) => merges.some((one) => isSameValue(one, merge));
  return [
    ...mine.filter((merge) => !isIn(base, merge)),
    ...theirs.filter((merge) => isIn(mine, merge) || !isIn(base, merge)),
  ];
}

/** Returns where the cells of one version are in the merged table. */
function movedMerge(
  merge: TableMerge,
  { rows, columns, side }: { rows: readonly Track[]; columns: readonly Track[]; side: keyof Track },
): TableMerge {
  const rangeOf = (tracks: readonly Track[], start: number, span: number) => {
    const isInside = ({ [side]: index }: Track) => index !== null && index >= start && index < start + span;
    const first = tracks.findIndex(isInside);
    return [first, tracks.findLastIndex(isInside) - first + 1] as const;
  };
  const [row, rowSpan] = rangeOf(rows, merge.row, merge.rowSpan);
  const [column, columnSpan] = rangeOf(columns, merge.column, merge.columnSpan);
  return { row, column, rowSpan, columnSpan };
}
