/** Writes what the user should check before pasting a table into an estimate. */
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_MAX,
  ESTIMATE_UNIT_MAX,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { i18n } from '../../../../../locales/index.ts';
import { isRoundedSum } from './copiedTotals.ts';
import { applyChoices, type ChosenPaste, choicesOf } from './pasteChoices.ts';
import type { PasteResult } from './pasteEstimateCells.ts';
import { WITH_VAT } from './unnamedSums.ts';

const NAMES_MAX = 12;
const NAME_LENGTH = 24;

/** Returns whether a table can be pasted at once, because the user has nothing to check. */
export function isClearPaste(result: PasteResult): boolean {
  const choices = choicesOf(result);
  return choices.length === 0 && remarksOnPaste(result, applyChoices(result, choices, '')).length === 0;
}

export function remarksOnPaste(result: PasteResult, { data, sum, skippedRows }: ChosenPaste): string[] {
  const { report, skippedCells, shortenedNumbers, changedAmounts, differentTotal, replaced } = result;
  const { leftOut, unusedColumns } = report;
  const tooMany = result.skippedRows + skippedRows;
  const max = Object.entries({ d: ESTIMATE_DESCRIPTION_MAX, u: ESTIMATE_UNIT_MAX }).find(([field, length]) =>
    data.items.some((item) => item[field as 'd' | 'u'].length > length),
  )?.[1];
  return [
    differentTotal && remarkOnTotal(differentTotal.total, sum, report.items.length),
    changedAmounts && i18n.t('estimate:paste.changed', { count: changedAmounts }),
    replaced.length > 0 && i18n.t('estimate:paste.replaced', { names: listOfNames(replaced) }),
    leftOut.length > 0 && i18n.t('estimate:paste.leftOut', { names: listOfNames(leftOut) }),
    unusedColumns.length > 0 && i18n.t('estimate:paste.unused', { names: listOfNames(unusedColumns) }),
    skippedCells && i18n.t('estimate:paste.skipped', { count: skippedCells }),
    shortenedNumbers && i18n.t('estimate:paste.shortened', { count: shortenedNumbers }),
    max !== undefined && i18n.t('estimate:paste.textCut', { max }),
    tooMany && i18n.t('estimate:paste.full', { count: tooMany, max: ESTIMATE_ITEM_MAX }),
  ].filter((remark) => typeof remark === 'string');
}

/** Returns null if the choices of the user have led to the copied total. */
function remarkOnTotal(total: number, sum: number, count: number): string | null {
  const expected = [sum, Math.round(sum * WITH_VAT)].find((possible) => isRoundedSum(total, possible));
  const copied = formatEstimateWon(total);
  if (expected === undefined)
    return i18n.t('estimate:paste.differentTotal', { sum: formatEstimateWon(sum), total: copied });
  const difference = Math.abs(expected - total);
  return difference <= count
    ? null
    : i18n.t('estimate:paste.rounded', { total: copied, difference: formatEstimateWon(difference) });
}

/** Names such as "Subtotal" can be there many times. */
export function listOfNames(names: readonly string[]): string {
  const different = [...new Set(names)];
  const shown = different.slice(0, NAMES_MAX).map((name) => {
    const times = names.filter((other) => other === name).length;
    const short = name.length > NAME_LENGTH ? `${name.slice(0, NAME_LENGTH).trimEnd()}…` : name;
    return times > 1 ? `${short} (${times})` : short;
  });
  const count = different.length - shown.length;
  return [...shown, ...(count > 0 ? [i18n.t('estimate:paste.more', { count })] : [])].join(', ');
}
