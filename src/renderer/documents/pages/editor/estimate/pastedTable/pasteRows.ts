/** Writes copied items into an estimate. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_ITEM_MAX,
  ESTIMATE_UNIT_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';

export interface PasteResult {
  data: EstimateDocument;
  /** The names of the earlier rows that were overwritten. */
  replaced: string[];
  /** The names of the pasted rows whose texts are too long for an estimate, so that it leaves out their ends. */
  shortened: string[];
  /** The number of rows that didn't fit into the estimate. */
  skippedRows: number;
}

/**
 * Writes the fields of the items, beginning at the row `start`, and adds rows if necessary. If the user pastes into an empty row or
 * name, for example to add a section, the filled ones below it are kept. `wasFree` tells that the row was empty when the user pasted.
 */
export function pasteRows(
  data: EstimateDocument,
  start: number,
  items: readonly EstimateItem[],
  fields: readonly EstimateItemField[] = ESTIMATE_ITEM_FIELDS,
  wasFree = false,
): PasteResult {
  const isFree = (item: EstimateItem | undefined) => !item || fields.every((name) => !item[name].trim());
  const keepsRows = wasFree || (fields.includes('d') && isFree(data.items[start]));
  const rows = [...data.items];
  const replaced: string[] = [];
  const shortened: string[] = [];
  for (const [index, item] of items.entries()) {
    const row = start + index;
    const existing = rows[row];
    const earlier = keepsRows && !isFree(existing) ? undefined : existing;
    if (!earlier && rows.length >= ESTIMATE_ITEM_MAX)
      return { data: { ...data, items: rows }, replaced, shortened, skippedRows: items.length - index };
    // Another item doesn't get the formats of the old one, for example the red price of a discount.
    const isOther = fields.length === ESTIMATE_ITEM_FIELDS.length && earlier?.d !== item.d;
    const next = { ...((!isOther && earlier) || createEmptyEstimateItem()) };
    for (const name of fields) next[name] = item[name];
    if (item.s) next.s = item.s;
    // A copied quantity such as "5 m" contains the unit.
    if (item.u) next.u = item.u;
    rows.splice(row, earlier ? 1 : 0, next);
    if (item.d.length > ESTIMATE_DESCRIPTION_MAX || item.u.length > ESTIMATE_UNIT_MAX) shortened.push(item.d || item.u);
    const filled = ESTIMATE_ITEM_FIELDS.filter((name) => earlier?.[name].trim());
    const [first] = filled;
    if (earlier && first && filled.some((name) => earlier[name] !== next[name])) replaced.push(earlier[first]);
  }
  return { data: { ...data, items: rows }, replaced, shortened, skippedRows: 0 };
}

/** Replaces the items at these places. Those without a place are added at the end of the estimate. */
export function pasteBeside(
  data: EstimateDocument,
  items: readonly EstimateItem[],
  places: readonly (number | undefined)[],
): PasteResult {
  const none: PasteResult = { data, replaced: [], shortened: [], skippedRows: 0 };
  return items.reduce((result, item, index) => {
    const next = pasteRows(result.data, places[index] ?? result.data.items.length, [item]);
    return {
      data: next.data,
      replaced: [...result.replaced, ...next.replaced],
      shortened: [...result.shortened, ...next.shortened],
      skippedRows: result.skippedRows + next.skippedRows,
    };
  }, none);
}

/**
 * Removes the VAT from the prices, because the estimate adds it itself. The few won that the prices lose or gain by rounding
 * are an item of their own, with the name `rounding`.
 */
export function withoutVat(items: readonly EstimateItem[], rounding: string): EstimateItem[] {
  const reduced = items.map((item) => (item.p ? { ...item, p: String(Math.round(Number(item.p) / WITH_VAT)) } : item));
  const difference = Math.round(sumOf(items) / WITH_VAT) - sumOf(reduced);
  return difference === 0 ? reduced : [...reduced, { d: rounding, q: '', u: '', p: String(difference) }];
}

export function sumOf(items: readonly EstimateItem[]): number {
  return items.reduce((sum, item) => sum + (estimateLineAmount(item) ?? 0), 0);
}

const WITH_VAT = 1.1;

/** For messages, which can't show all rows of a long table. */
export function listNames(names: readonly string[]): string {
  const shown = names
    .slice(0, NAMES_MAX)
    .map((name) => (name.length > NAME_LENGTH ? `${name.slice(0, NAME_LENGTH)}…` : name));
  return [...shown, ...(names.length > NAMES_MAX ? ['…'] : [])].join(', ');
}

const NAMES_MAX = 5;
const NAME_LENGTH = 40;
