/** Writes copied items into an estimate. */
import {
  estimateLineAmount,
  isEstimateEmptyRow,
  isEstimateTitleRow,
} from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_MAX,
  ESTIMATE_UNIT_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';

export interface PasteResult {
  data: EstimateDocument;
  /** The names of the pasted rows whose texts are too long for an estimate, so that it leaves out their ends. */
  shortened: string[];
  /** The number of rows that didn't fit into the estimate. */
  skippedRows: number;
}

/**
 * Adds copied rows below the row `start`, or instead of it if it is empty, with an empty row below them for the next ones. The other
 * items never change: only the user knows whether a quote replaces some of them.
 */
export function insertItems(
  data: EstimateDocument,
  start: number,
  items: readonly EstimateItem[],
): PasteResult & { nextField: string } {
  const isFree = isEstimateEmptyRow(data.items[start]);
  const place = start + (isFree ? 0 : 1);
  const above = data.items.slice(0, place);
  const below = data.items.slice(place);
  const filled = below.findIndex((item) => !isEstimateEmptyRow(item));
  const rest = isFree ? below.slice(Math.min(items.length, filled < 0 ? below.length : filled)) : below;
  const room = ESTIMATE_ITEM_MAX - above.length - rest.length;
  const added = items.slice(0, Math.max(0, room));
  const hasEmptyRow = rest.length > 0 && isEstimateEmptyRow(rest[0]);
  const next = !hasEmptyRow && added.length < room ? [createEmptyEstimateItem()] : [];
  return {
    data: { ...data, items: [...above, ...added, ...next, ...rest] },
    shortened: listShortened(added),
    skippedRows: items.length - added.length,
    // The field where the user continues.
    nextField: `items.${Math.min(place + added.length, ESTIMATE_ITEM_MAX - 1)}.d`,
  };
}

/** Returns the existing items with the name of a copied one, each with its section and amount. The total contains both. */
export function listSameItems(existing: readonly EstimateItem[], copied: readonly EstimateItem[]): string[] {
  const nameOf = ({ d }: EstimateItem) => d.replace(/\s/g, '').toLowerCase();
  const names = new Set(copied.map(nameOf));
  let section = '';
  return existing.flatMap((item) => {
    if (isEstimateTitleRow(item)) section = item.d;
    const isSame = item.d.trim() !== '' && names.has(nameOf(item)) && estimateLineAmount(item) !== null;
    return isSame ? `${section} ${describeItem(item)}`.trim() : [];
  });
}

export function describeItem(item: EstimateItem): string {
  const amount = estimateLineAmount(item);
  return amount === null ? item.d : `${item.d} ${formatEstimateWon(amount)}`.trim();
}

/**
 * Replaces the items at these places. Below the last row, empty ones keep copied numbers beside the names that follow later. Items without
 * a place are added at the end.
 */
export function pasteBeside(
  data: EstimateDocument,
  items: readonly EstimateItem[],
  places: readonly (number | undefined)[],
): PasteResult {
  const rows = [...data.items];
  let skippedRows = 0;
  items.forEach((item, index) => {
    const place = places[index] ?? rows.length;
    if (place >= ESTIMATE_ITEM_MAX) {
      skippedRows += 1;
      return;
    }
    while (rows.length < place) rows.push(createEmptyEstimateItem());
    rows[place] = item;
  });
  return { data: { ...data, items: rows }, shortened: listShortened(items), skippedRows };
}

const listShortened = (items: readonly EstimateItem[]): string[] =>
  items.flatMap(({ d, u }) => (d.length > ESTIMATE_DESCRIPTION_MAX || u.length > ESTIMATE_UNIT_MAX ? d || u : []));

/** What happens to the VAT of pasted prices, so that they fit to the estimate. */
export type VatChange = 'none' | 'remove' | 'add';

/**
 * Removes the VAT from the prices, or adds it. The few won that the prices lose or gain by rounding are an item of their own, with the
 * name `rounding`.
 */
export function changeVat(items: readonly EstimateItem[], change: VatChange, rounding: string): EstimateItem[] {
  if (change === 'none') return [...items];
  const convert = (amount: number) => Math.round(change === 'add' ? (amount * 11) / 10 : (amount * 10) / 11);
  const changed = items.map((item) => (item.p ? { ...item, p: String(convert(Number(item.p))) } : item));
  const difference = convert(sumOf(items)) - sumOf(changed);
  return difference === 0 ? changed : [...changed, { d: rounding, q: '', u: '', p: String(difference) }];
}

export function sumOf(items: readonly EstimateItem[]): number {
  return items.reduce((sum, item) => sum + (estimateLineAmount(item) ?? 0), 0);
}

/** For messages, which can't show all rows of a long table. */
export function listNames(names: readonly string[]): string {
  const shown = names
    .slice(0, NAMES_MAX)
    .map((name) => (name.length > NAME_LENGTH ? `${name.slice(0, NAME_LENGTH)}…` : name));
  return [...shown, ...(names.length > NAMES_MAX ? ['…'] : [])].join(', ');
}

const NAMES_MAX = 5;
const NAME_LENGTH = 40;
