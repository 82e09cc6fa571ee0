/** Makes room for the photos of a copied table, such as a list of materials, because its cells can only contain text. */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import { cellIndex, newTableSize, type TableModel } from '../../../../shared/board/table/tableModel.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';
import { PHOTO_MARK } from '../../../board/clipboard/copiedParts.ts';
import { createTableObject, tableCellBoxes } from '../objects/table.ts';

/** In board units, like everything that is copied from boards. */
const PHOTO_HEIGHT = { min: 40, max: 88 };
/** For all rows together. With higher rows, the texts of a long list would be too small to read on the page. */
const PHOTOS_HEIGHT = 480;
const MARGIN = 6;

/** Returns the table without the marks of its photos, and their places on it in reading order. */
export function tableWithRoom(marked: TableModel): { table: TableModel; size: Size; photos: Rect[] } {
  const { columns } = marked;
  const counts = marked.cells.map((cell) => (cell?.text.split(PHOTO_MARK).length ?? 1) - 1);
  const cells = marked.cells.map((cell, index) => {
    if (!cell || !counts[index]) return cell;
    // The photos are above the text of their cell.
    return { ...cell, text: cell.text.replaceAll(PHOTO_MARK, '').trim(), verticalAlign: 'bottom' };
  });
  const columnWidths = marked.columnWidths.map((width, column) =>
    Math.max(width, ...counts.filter((_, index) => index % columns === column)),
  );
  const rowsOf = (isInRow: (count: number, index: number) => boolean) =>
    new Set(counts.flatMap((count, index) => (isInRow(count, index) ? Math.floor(index / columns) : [])));
  const withPhotos = rowsOf((count) => count > 0);
  const withBoth = rowsOf((count, index) => count > 0 && Boolean(cells[index]?.text));
  const photoHeight = clampNumber(PHOTOS_HEIGHT / withPhotos.size, PHOTO_HEIGHT.min, PHOTO_HEIGHT.max);

  const natural = createTableObject({ ...marked, cells, columnWidths }, newTableSize({ ...marked, columnWidths }));
  const rowHeights = (natural.sornTable?.rowHeights ?? []).map((height, row) => {
    if (withBoth.has(row)) return height + photoHeight;
    return withPhotos.has(row) ? Math.max(height, photoHeight + 2 * MARGIN) : height;
  });
  const table = { ...marked, cells, columnWidths, rowHeights };
  const size = { width: natural.width, height: rowHeights.reduce((sum, height) => sum + height, 0) };
  const object = createTableObject(table, size);
  const photos = tableCellBoxes(object).flatMap(({ row, column, left, top, width, height }): Rect[] => {
    const index = cellIndex(table, row, column);
    const count = counts[index] ?? 0;
    const share = (width - MARGIN) / count;
    return Array.from({ length: count }, (_, position) => ({
      x: left + object.width / 2 + MARGIN + position * share,
      y: top + object.height / 2 + MARGIN,
      width: share - MARGIN,
      height: cells[index]?.text ? photoHeight : height - 2 * MARGIN,
    }));
  });
  return { table, size, photos };
}
