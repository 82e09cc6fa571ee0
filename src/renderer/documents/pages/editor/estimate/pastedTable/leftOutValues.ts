/** Lists what the estimate won't have, so that it can't be overlooked in a long table. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateKrw } from '../../../../../../shared/pages/estimateTexts.ts';
import type { PastedTable } from './readPastedTable.ts';

/**
 * Returns the excluded rows first, because they change the sum. Unclear ones are named in their question. `names` are those of all
 * rows.
 */
export function listLeftOutValues(
  rows: PastedTable['rows'],
  selected: readonly boolean[],
  names: readonly string[],
): string[] {
  const withName = (row: number, text: string) => `${names[row] ?? ''} ${text}`.trim();
  const sums = rows.flatMap(({ kind, item, titleSum, isUnclear }, row) => {
    const amount = selected[row] ? titleSum : estimateLineAmount(item);
    const isLeftOut = selected[row] ? titleSum !== undefined : kind !== 'heading';
    return isLeftOut && !isUnclear ? withName(row, formatEstimateKrw(amount)) : [];
  });
  const cells = rows.flatMap(({ titleSum, leftOut }, row) =>
    selected[row] && titleSum === undefined && leftOut.length > 0 ? withName(row, leftOut.join(' ')) : [],
  );
  return [...sums, ...cells];
}

/** Returns the selected discounts that were copied without a minus sign. */
export function listAddedSigns(rows: PastedTable['rows'], selected: readonly boolean[]): string[] {
  return rows.flatMap(({ item, isSignAdded }, row) =>
    selected[row] && isSignAdded ? `${item.d} ${formatEstimateKrw(estimateLineAmount(item))}` : [],
  );
}
