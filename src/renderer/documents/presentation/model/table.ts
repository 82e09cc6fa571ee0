import type { Fill, LineStyle } from './appearance.ts';
import type { ElementBase } from './elements.ts';
import type { TextBody } from './text.ts';

export interface TableElement extends ElementBase {
  type: 'table';
  colWidths: number[];
  rowHeights: number[];
  rows: TableCell[][];
  /** Missing if the table sets no style. */
  styleId?: string;
  styleFlags: TableStyleFlags;
  rtl?: boolean;
  bgFill?: Fill;
}

export type TableStyleFlags = Record<'firstRow' | 'lastRow' | 'firstCol' | 'lastCol' | 'bandRow' | 'bandCol', boolean>;

export type CellBorders = Partial<Record<'l' | 'r' | 't' | 'b', LineStyle>>;

export interface TableCell {
  text?: TextBody;
  fill?: Fill;
  bevel?: { widthEmu: number; preset?: string; lightDir?: string };
  borders?: CellBorders;
  gridSpan?: number;
  rowSpan?: number;
  /** The text runs from top to bottom or from bottom to top. */
  isTurned?: boolean;
  /** Covered by a cell to its left or above. */
  merged?: boolean;
}
