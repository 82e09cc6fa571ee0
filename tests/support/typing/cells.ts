/** Calculates the cells of a sheet. */
import { recordOf } from '../../../src/shared/records/looseValues.ts';

export type Place = readonly [row: number, column: number];
/** The first and the last cell of a range, or the two cells of a calculation. */
export type Corners = readonly [Place, Place];
/** The places are relative to the cell, so that a copy refers to other cells. ":" is the sum of a range. */
interface Formula {
  by: '+' | '*' | ':';
  places: Corners;
}
type Cell = string | number | Formula;
/** The names of the cells are those that users see, such as "B12". */
export type Cells = Readonly<Record<string, Cell | undefined>>;

/** These cells are visible without scrolling. */
const [ROWS, COLUMNS] = [20, 10];
export const ALL_CELLS: Corners = [
  [0, 0],
  [ROWS - 1, COLUMNS - 1],
];

export const nameOf = ([row, column]: Place): string => `${String.fromCharCode(65 + column)}${row + 1}`;
export const move = ([row, column]: Place, [rows, columns]: Place): Place => [row + rows, column + columns];
export const distance = ([row, column]: Place, [toRow, toColumn]: Place): Place => [toRow - row, toColumn - column];
export const isVisible = ([row, column]: Place): boolean => row >= 0 && column >= 0 && row < ROWS && column < COLUMNS;

export function placesIn([[top, left], [bottom, right]]: Corners): Place[] {
  const places: Place[] = [];
  for (let row = top; row <= bottom; row += 1)
    for (let column = left; column <= right; column += 1) places.push([row, column]);
  return places;
}

/** Returns the contents of a table by their names. Stored cells are objects with a value `v`. */
export function namedCells(table: Readonly<Record<number, Readonly<Record<number, unknown>>>>): Record<string, string> {
  const cells = Object.entries(table).flatMap(([row, contents]) =>
    Object.entries(contents).map(([column, content]) => {
      const value = typeof content === 'string' ? content : recordOf(content).v;
      return [nameOf([Number(row), Number(column)]), String(value ?? '')] as const;
    }),
  );
  return Object.fromEntries(cells.filter(([, text]) => text !== ''));
}

/** Returns what the cells show, or null if a formula has no result. */
export function valuesOf(cells: Cells): Record<string, string> | null {
  const values: Record<string, string> = {};
  for (const place of placesIn(ALL_CELLS)) {
    const cell = cells[nameOf(place)];
    if (cell === undefined) continue;
    const value = typeof cell === 'string' ? cell : numberAt(cells, place);
    if (Number.isNaN(value)) return null;
    values[nameOf(place)] = String(value);
  }
  return values;
}

/** `users` are the formulas that need this number. A formula that needs itself has no result. */
function numberAt(cells: Cells, place: Place, users: readonly string[] = [], isInSum = false): number {
  const name = nameOf(place);
  const cell = cells[name] ?? 0;
  if (typeof cell === 'string') return isInSum ? 0 : Number.NaN;
  if (typeof cell === 'number') return cell;
  const { by, places } = cell;
  const [first, second] = [move(place, places[0]), move(place, places[1])];
  if (users.includes(name) || !isVisible(first) || !isVisible(second)) return Number.NaN;
  const isSum = by === ':';
  const numbers = (isSum ? placesIn([first, second]) : [first, second]).map((one) =>
    numberAt(cells, one, [...users, name], isSum),
  );
  return numbers.reduce((total, one) => (by === '*' ? total * one : total + one));
}
