/** Changes the rows of an estimate. */
import { isSameValue } from '../../../../../shared/board/content/plainValues.ts';
import {
  createEmptyEstimateItem,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../shared/pages/pageEstimateContract.ts';

type Items = readonly EstimateItem[];

export function insertEstimateRow(data: EstimateDocument, row: number): EstimateDocument {
  return { ...data, items: data.items.toSpliced(row, 0, createEmptyEstimateItem()) };
}

/** Returns the number of equal rows at the start and at the end of two versions of the rows. */
export function countSameRows(before: Items, after: Items): { start: number; end: number } {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && isSameValue(before[start], after[start])) start += 1;
  let end = 0;
  while (end < shorter - start && isSameValue(before.at(-1 - end), after.at(-1 - end))) end += 1;
  return { start, end };
}

/**
 * Returns the place of each item in another version of the rows, or undefined. An item is recognized by its values, or by its name
 * if no other item could be meant.
 */
export function findItems(items: Items, others: Items): (number | undefined)[] {
  const { start, end } = countSameRows(items, others);
  const places: (number | undefined)[] = items.map((_, row) => {
    if (row < start) return row;
    return row < items.length - end ? undefined : row + others.length - items.length;
  });
  const hasSameName = (one: EstimateItem, other: EstimateItem) => one.d === other.d;
  for (const isSame of [isSameValue, hasSameName]) {
    items.forEach((item, row) => {
      if (places[row] !== undefined) return;
      const isRival = (other: EstimateItem, place: number) => places[place] === undefined && isSame(item, other);
      const candidates = others.flatMap((other, place) =>
        !places.includes(place) && isSame(item, other) ? [place] : [],
      );
      if (isSame === isSameValue || candidates.length === items.filter(isRival).length) places[row] = candidates[0];
    });
  }
  return places;
}

/** Like `findItems`, but also finds items whose name was changed, if no rows were added or removed. */
export function findRows(items: Items, others: Items): (number | undefined)[] {
  const places = findItems(items, others);
  if (items.length !== others.length) return places;
  return places.map((place, row) => place ?? (places.includes(row) ? undefined : row));
}

export function moveEstimateRow(data: EstimateDocument, row: number, step: -1 | 1): EstimateDocument {
  const moved = data.items.slice(row, row + 1);
  return { ...data, items: data.items.toSpliced(row, 1).toSpliced(row + step, 0, ...moved) };
}
