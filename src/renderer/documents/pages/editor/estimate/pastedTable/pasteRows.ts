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
 * name, for example to add a section, the filled ones below it are kept.
 */
export function pasteRows(
  data: EstimateDocument,
  start: number,
  items: readonly EstimateItem[],
  fields: readonly EstimateItemField[] = ESTIMATE_ITEM_FIELDS,
): PasteResult {
  const isFree = (item: EstimateItem | undefined) => !item || fields.every((name) => !item[name].trim());
  const keepsRows = fields.includes('d') && isFree(data.items[start]);
  const rows = [...data.items];
  const replaced: string[] = [];
  const shortened: string[] = [];
  for (const [index, item] of items.entries()) {
    const row = start + index;
    const existing = rows[row];
    const earlier = keepsRows && !isFree(existing) ? undefined : existing;
    if (!earlier && rows.length >= ESTIMATE_ITEM_MAX)
      return { data: { ...data, items: rows }, replaced, shortened, skippedRows: items.length - index };
    const next = { ...(earlier ?? createEmptyEstimateItem()) };
    for (const name of fields) next[name] = item[name];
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

/**
 * Writes numbers into the existing items beside them, and changes no other fields. `rows` has null for the items that get no numbers.
 * `rounding` is added at the end of the estimate.
 */
export function pasteBeside(
  data: EstimateDocument,
  start: number,
  rows: readonly (EstimateItem | null)[],
  fields: readonly EstimateItemField[],
  rounding: readonly EstimateItem[],
): PasteResult {
  const beside = rows.slice(0, rows.findLastIndex(Boolean) + 1).map((item, index) => {
    const existing = data.items[start + index] ?? createEmptyEstimateItem();
    const copied = Object.fromEntries(fields.map((field) => [field, item?.[field]]));
    return item ? { ...existing, ...copied, d: existing.d || item.d } : existing;
  });
  const result = pasteRows(data, start, beside);
  const last = pasteRows(result.data, result.data.items.length, rounding);
  return { ...result, data: last.data, skippedRows: result.skippedRows + last.skippedRows };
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
