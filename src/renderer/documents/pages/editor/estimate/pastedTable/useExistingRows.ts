import { useState } from 'react';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateDocument } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { useRowIds } from '../useRowIds.ts';

/** Follows the rows that the user saw when pasting at the row `firstRow`. A colleague can edit the estimate meanwhile. */
export function useExistingRows(data: EstimateDocument, firstRow: number) {
  const rowIds = useRowIds(data.items);
  const [before] = useState({ items: data.items.slice(firstRow), rowIds: rowIds.slice(firstRow) });
  const places = before.rowIds.map((id) => (rowIds.includes(id) ? rowIds.indexOf(id) : undefined));
  return {
    /** The items as they were when the user pasted. */
    itemsBefore: before.items,
    /** Returns where the row is now, or where a new one below the items will be. Undefined if a colleague has removed it. */
    placeOf: (row: number): number | undefined =>
      row < places.length ? places[row] : data.items.length + row - places.length,
    start: places[0] ?? data.items.length,
    /** Whether the estimate has amounts in rows other than these. */
    hasOthers: (rows: readonly (number | undefined)[] = []): boolean =>
      data.items.some((item, row) => estimateLineAmount(item) !== null && !rows.includes(row)),
  };
}
