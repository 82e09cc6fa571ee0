/** Writes one message about everything that the user should check after pasting a table into an estimate. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateKrw, formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_MAX,
  ESTIMATE_UNIT_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { i18n } from '../../../../../locales/index.ts';
import type { Toast } from '../../../../../ui/index.ts';
import { addItemsTakenForSums, type Correction, changeSigns, removeItems, removeVat } from './corrections.ts';
import type { PasteResult } from './pasteEstimateCells.ts';

/**
 * Turns the result of a paste into one toast, or into null. The counts and lists of the result
 * become lines of text: warnings, which also decide the type of the toast, and notes, which only
 * inform. Lists of rows that the user may want to treat differently also become buttons. A button
 * hands a function to `correct`, which has to apply it to the estimate, so nothing here changes
 * the data itself.
 */
const NAMES_MAX = 12;
const NAME_LENGTH = 24;

/** Returns null if the cells were pasted as they are. `correct` changes the estimate if the user clicks a button. */
export function toastAfterPaste(result: PasteResult, correct: (change: Correction) => void): Toast | null {
  const { data, report, skippedCells, shortenedNumbers, changedAmounts, skippedRows, differentTotal, replaced } =
    result;
  const { items, leftOut, takenForSums, possibleSums, subtracted, possibleDiscounts, unusedColumns } = report;
  // Looks at the rows of `data`, not only at the pasted `items`. A text of exactly the maximum
  // length is fine. If descriptions and units are both too long, only the limit of descriptions is
  // named, because `d` comes first.
  const max = Object.entries({ d: ESTIMATE_DESCRIPTION_MAX, u: ESTIMATE_UNIT_MAX }).find(([field, length]) =>
    data.items.some((item) => item[field as 'd' | 'u'].length > length),
  )?.[1];
  // An entry without a problem is false, null or 0 instead of a text, and the filter drops it, so
  // a count of 0 adds no line.
  const warnings = [
    result.hasVatTwice && i18n.t('estimate:pasteVatTwice'),
    differentTotal &&
      i18n.t('estimate:pasteTotal', {
        sum: formatEstimateWon(differentTotal.sum),
        total: formatEstimateWon(differentTotal.total),
      }),
    changedAmounts && i18n.t('estimate:pasteChanged', { count: changedAmounts }),
    skippedCells && i18n.t('estimate:pasteSkipped', { count: skippedCells }),
    shortenedNumbers && i18n.t('estimate:pasteCut', { count: shortenedNumbers }),
    max !== undefined && i18n.t('estimate:textCut', { max }),
    skippedRows && i18n.t('estimate:pasteFull', { count: skippedRows, max: ESTIMATE_ITEM_MAX }),
  ].filter((warning) => typeof warning === 'string');
  const notes = [
    replaced.length > 0 && i18n.t('estimate:pasteReplaced', { names: listOf(replaced) }),
    leftOut.length > 0 && i18n.t('estimate:pasteLeftOut', { names: listOf(leftOut) }),
    takenForSums.length > 0 &&
      i18n.t('estimate:pasteTakenForSums', { names: listOf(takenForSums.map(({ item }) => item.d)) }),
    possibleSums.length > 0 && i18n.t('estimate:pasteTwice', { names: listOf(possibleSums.map(nameOf)) }),
    subtracted.length > 0 && i18n.t('estimate:pasteSubtracted', { names: listOf(subtracted.map(nameOf)) }),
    possibleDiscounts.length > 0 &&
      i18n.t('estimate:pastePossibleDiscounts', { names: listOf(possibleDiscounts.map(nameOf)) }),
    unusedColumns.length > 0 && i18n.t('estimate:pasteUnused', { names: listOf(unusedColumns) }),
  ].filter((note) => typeof note === 'string');
  // The rows in the middle only decide whether the button appears. The change gets the estimate as
  // its argument instead of using `data` from above.
  const corrections: [label: string, rows: readonly unknown[], change: Correction][] = [
    [i18n.t('estimate:pasteAddItems'), takenForSums, (estimate) => addItemsTakenForSums(estimate, takenForSums)],
    [i18n.t('estimate:pasteRemove'), possibleSums, (estimate) => removeItems(estimate, possibleSums)],
    [i18n.t('estimate:pasteAdd'), subtracted, (estimate) => changeSigns(estimate, subtracted)],
    [i18n.t('estimate:pasteSubtract'), possibleDiscounts, (estimate) => changeSigns(estimate, possibleDiscounts)],
    [
      i18n.t('estimate:pasteWithoutVat'),
      result.hasVatTwice ? items : [],
      (estimate) => removeVat(estimate, items, i18n.t('estimate:rounding')),
    ],
  ];
  const actions = corrections.flatMap(([label, rows, change]) =>
    rows.length > 0 ? { label, onClick: () => correct(change) } : [],
  );
  // No button is lost here, since each list that leads to one also adds a note or a warning. A
  // table that isn't plain gets its toast even with nothing to check.
  if (report.isPlain && warnings.length + notes.length === 0) return null;
  return {
    type: warnings.length > 0 ? 'warning' : 'info',
    title: i18n.t('estimate:pasted', { count: items.length, sum: formatEstimateWon(report.sum) }),
    message: [...notes, ...warnings].join('\n'),
    // Without anything to check, the toast would only cover the total.
    ...(notes.length + warnings.length > 0 && { duration: 0 }),
    ...(actions.length > 0 && { actions }),
  };
}

const nameOf = (item: EstimateItem) => item.d || formatEstimateKrw(estimateLineAmount(item));

/** Names such as "Subtotal" can be there many times. */
function listOf(names: readonly string[]): string {
  // Repeated names are shown once, at their first place, with their number: "A, B, A" becomes "A
  // (2), B".
  const different = [...new Set(names)];
  const shown = different.slice(0, NAMES_MAX).map((name) => {
    // Counts whole names, before they are cut, so two long names with the same beginning stay
    // separate.
    const times = names.filter((other) => other === name).length;
    const short = name.length > NAME_LENGTH ? `${name.slice(0, NAME_LENGTH).trimEnd()}…` : name;
    return times > 1 ? `${short} (${times})` : short;
  });
  // Counts different names, not rows: of 14 different names, 12 are shown and 2 are counted as
  // more.
  const count = different.length - shown.length;
  return [...shown, ...(count > 0 ? [i18n.t('estimate:pasteMore', { count })] : [])].join(', ');
}
