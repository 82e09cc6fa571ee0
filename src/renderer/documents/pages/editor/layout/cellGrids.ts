/**
 * The formats of single table cells. A grid has a list for each row, with an entry for each of its cells. It is stored
 * as text in a prop of the table.
 */
import { BORDER_KINDS, type CellGrid } from '../../../../../shared/pages/pageCellBorders.ts';

export type CellPlace = readonly [row: number, cell: number];

const SIDES = ['top', 'right', 'bottom', 'left'] as const;
const NO_BORDERS = '----';
const THICK = '2px';

export const BORDER_CHOICES = ['default', 'thick', 'outer', 'dotted', 'none'] as const;
export type BorderChoice = (typeof BORDER_CHOICES)[number];

/** Hidden borders are shown as faint lines in the editor. */
export function cellBorderStyleText(entry: string | null | undefined, isEditor: boolean): string {
  if (!entry) return '';
  return SIDES.flatMap((side, place) => {
    const kind = BORDER_KINDS[entry[place] as keyof typeof BORDER_KINDS];
    const line = `border-${side}`;
    if (kind === 'thick')
      return [`${line}-width: ${THICK}`, `${line}-style: solid`, `${line}-color: var(--sorn-ink, currentColor)`];
    if (kind === 'dotted') return [`${line}-style: dotted`];
    if (kind !== 'none') return [];
    return isEditor
      ? [`${line}-style: dashed`, `${line}-color: var(--sorn-hairline, currentColor)`]
      : [`${line}-style: none`];
  }).join('; ');
}

/** "outer" draws a thick border around the selected area. */
export function withBorders(grid: CellGrid, cells: readonly EdgedCell[], choice: BorderChoice): CellGrid {
  const kinds = { default: NO_BORDERS, thick: 'tttt', dotted: 'dddd', none: 'nnnn' };
  return withEntries(grid, cells, (entry, { edges }) =>
    choice === 'outer'
      ? edges.map((isEdge, side) => (isEdge ? 't' : (entry ?? NO_BORDERS)[side])).join('')
      : kinds[choice],
  );
}

interface PlacedCell {
  place: CellPlace;
}

interface EdgedCell extends PlacedCell {
  edges: readonly boolean[];
}

export function withEntries<Cell extends PlacedCell>(
  grid: CellGrid,
  cells: readonly Cell[],
  change: (entry: string | null, cell: Cell) => string | null,
): CellGrid {
  const next = grid.map((row) => [...row]);
  for (const cell of cells) {
    const [row, index] = cell.place;
    while (next.length <= row) next.push([]);
    const entries = next[row] as (string | null)[];
    while (entries.length <= index) entries.push(null);
    const entry = change(entries[index] ?? null, cell);
    entries[index] = entry === NO_BORDERS ? null : entry;
  }
  return next;
}
