/** A resolved table style, and the properties of a single cell in it. */
import type { LineStyle, SolidFill } from '../model/appearance.ts';
import type { CellBorders, TableStyleFlags } from '../model/table.ts';

export const STYLE_PARTS = [
  ...(['wholeTbl', 'band1H', 'band2H', 'band1V', 'band2V'] as const),
  ...(['firstRow', 'lastRow', 'firstCol', 'lastCol'] as const),
] as const;

export type TableStylePartName = (typeof STYLE_PARTS)[number];

export interface TableStylePart {
  fill?: SolidFill;
  textColor?: string;
  bold?: true;
  fontRef?: 'minor' | 'major';
  font?: { latin?: string; ea?: string; cs?: string };
}

export interface TableStyle extends Partial<Record<TableStylePartName, TableStylePart>> {
  /** Between rows and between columns. */
  insideH?: LineStyle;
  insideV?: LineStyle;
  outer?: CellBorders;
  firstRowBottom?: LineStyle;
  lastRowTop?: LineStyle;
  tblBg?: SolidFill;
  tblBgRef?: { idx: number; phClr?: string };
}

export interface CellPlace {
  flags: TableStyleFlags;
  row: number;
  col: number;
  rowCount: number;
  colCount: number;
}

/** The first row wins over the last one, rows over columns, and all of them over the bands. */
export function stylePropsForCell(
  style: TableStyle,
  { flags, row, col, rowCount, colCount }: CellPlace,
): TableStylePart {
  const isFirstRow = flags.firstRow && row === 0;
  const isLastRow = flags.lastRow && row === rowCount - 1;
  const isFirstCol = flags.firstCol && col === 0;
  const isLastCol = flags.lastCol && col === colCount - 1;
  const isOddRow = (flags.firstRow ? row - 1 : row) % 2 === 0;
  const isOddCol = (flags.firstCol ? col - 1 : col) % 2 === 0;
  const parts = [
    style.wholeTbl,
    flags.bandRow && !isFirstRow && !isLastRow && (isOddRow ? style.band1H : style.band2H),
    flags.bandCol && !isFirstCol && !isLastCol && (isOddCol ? style.band1V : style.band2V),
    isLastCol && style.lastCol,
    isFirstCol && style.firstCol,
    isLastRow && style.lastRow,
    isFirstRow && style.firstRow,
  ];
  const merged: TableStylePart = {};
  for (const part of parts) {
    const stated = Object.entries(part || {}).filter(([, value]) => value !== undefined);
    Object.assign(merged, Object.fromEntries(stated));
  }
  return merged;
}

export function styleBordersForCell(
  style: TableStyle,
  { flags, row, col, rowCount, colCount }: CellPlace,
): CellBorders {
  const { outer } = style;
  const isTop = row === 0;
  const isBottom = row === rowCount - 1;
  const underHeader = flags.firstRow && isTop && rowCount > 1 ? style.firstRowBottom : undefined;
  const overTotal = flags.lastRow && isBottom && rowCount > 1 ? style.lastRowTop : undefined;
  const borders: CellBorders = {
    l: col === 0 ? outer?.l : undefined,
    r: col === colCount - 1 ? outer?.r : style.insideV,
    t: overTotal ?? (isTop ? outer?.t : undefined),
    b: underHeader ?? (isBottom ? outer?.b : style.insideH),
  };
  return Object.fromEntries(Object.entries(borders).filter(([, line]) => line));
}
