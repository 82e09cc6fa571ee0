/** Merged cells must stay whole when others are pasted over them, or when a row or column is dragged. */
import type { Rect, TableMap } from 'prosemirror-tables';
import { i18n } from '../../../../locales/index.ts';
import { addToast } from '../../../../ui/index.ts';

/** Returns whether a merged cell is only partly in this area. */
export function cutsMergedCell({ map, width }: TableMap, { top, bottom, left, right }: Rect): boolean {
  const inside = new Set<number>();
  const outside = new Set<number>();
  for (const [index, cell] of map.entries()) {
    const [row, column] = [Math.floor(index / width), index % width];
    const isInside = row >= top && row < bottom && column >= left && column < right;
    (isInside ? inside : outside).add(cell);
  }
  return [...inside].some((cell) => outside.has(cell));
}

export function showMergedCellsInWay(): void {
  addToast({ type: 'warning', message: i18n.t('pages:layout.mergedInWay'), replaceKey: 'page-merged-cells' });
}
