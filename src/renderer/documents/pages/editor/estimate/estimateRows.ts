/*
 * Inserts and moves rows of an estimate in copies, leaving the given data unchanged.
 */
import { createEmptyEstimateItem, type EstimateDocument } from '../../../../../shared/pages/pageEstimateContract.ts';

export function insertEstimateRow(data: EstimateDocument, row: number): EstimateDocument {
  return { ...data, items: data.items.toSpliced(row, 0, createEmptyEstimateItem()) };
}

export function moveEstimateRow(data: EstimateDocument, row: number, step: -1 | 1): EstimateDocument {
  const moved = data.items.slice(row, row + 1);
  // The target index counts after the removal: moving "b" down in a, b, c inserts it at 2 in a, c.
  return { ...data, items: data.items.toSpliced(row, 1).toSpliced(row + step, 0, ...moved) };
}
