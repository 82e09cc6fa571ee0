import { useState } from 'react';
import { estimateLineAmount, isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateDocument, EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { useRowIds } from '../useRowIds.ts';

interface ExistingRow {
  /** Stays the same while a colleague adds rows. */
  id: number;
  row: number;
  item: EstimateItem;
  isTicked: boolean;
}

/**
 * Follows the rows that the user saw when pasting at the row `firstRow`, and keeps the answer which of them are replaced. A colleague can
 * edit the estimate meanwhile.
 */
export function useExistingRows(data: EstimateDocument, firstRow: number) {
  const rowIds = useRowIds(data.items);
  const [before] = useState({ items: data.items.slice(firstRow), rowIds: rowIds.slice(firstRow) });
  /** Null until the user has answered. */
  const [isReplaced, setReplaced] = useState<boolean | null>(null);
  /** The checkboxes that the user has changed, by the ids of their rows. */
  const [ticks, setTicks] = useState<Readonly<Record<number, boolean>>>({});
  const places = before.rowIds.map((id) => (rowIds.includes(id) ? rowIds.indexOf(id) : undefined));
  return {
    /** The items as they were when the user pasted. */
    itemsBefore: before.items,
    /** Where these items are now. */
    places,
    start: places[0] ?? data.items.length,
    /** Whether the row was filled where the user pasted. */
    isOnItem: !isEstimateEmptyRow(before.items[0]),
    isReplaced,
    setReplaced,
    tick: (id: number, isTicked: boolean) => setTicks({ ...ticks, [id]: isTicked }),
    /** Returns these rows with the choices of the user. */
    withTicks: (rows: readonly { row: number | undefined; isTicked: boolean }[]): ExistingRow[] =>
      rows.flatMap(({ row, isTicked }) => {
        if (row === undefined) return [];
        const [item, id] = [data.items[row], rowIds[row]];
        return item && id !== undefined ? { id, row, item, isTicked: ticks[id] ?? isTicked } : [];
      }),
    isUnanswered: (rows: readonly ExistingRow[]): boolean =>
      rows.length > 0 && (isReplaced === null || (isReplaced && !rows.some(({ isTicked }) => isTicked))),
    /** Whether the estimate has amounts in rows other than these. */
    hasOthers: (rows: readonly (number | undefined)[]): boolean =>
      data.items.some((item, row) => estimateLineAmount(item) !== null && !rows.includes(row)),
  };
}

export type ExistingRows = ReturnType<typeof useExistingRows>;
