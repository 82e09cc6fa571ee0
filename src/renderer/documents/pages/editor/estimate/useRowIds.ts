import { useRef } from 'react';
import type { EstimateItem } from '../../../../../shared/pages/pageEstimateContract.ts';
import { findRows } from './estimateRows.ts';

/**
 * Returns a number for each row, because rows have no stored id. An item keeps its number while rows are added, removed or moved, so
 * that the cursor, menus and formats stay with it. Each version is compared with the one before: after several changes, another item
 * can be in the place of a removed one.
 */
export function useRowIds(items: readonly EstimateItem[]): readonly number[] {
  const known = useRef({ items, ids: items.map((_, row) => row), unused: items.length });
  const { items: before, ids, unused } = known.current;
  if (items !== before) {
    const places = findRows(before, items);
    known.current = {
      items,
      ids: items.map((_, row) => ids[places.indexOf(row)] ?? unused + row),
      unused: unused + items.length,
    };
  }
  return known.current.ids;
}
