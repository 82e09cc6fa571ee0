/** What the user decides about a copied table before it is pasted, because its numbers can be understood in two ways. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  ESTIMATE_ITEM_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { VatInPrices } from './copiedTotals.ts';
import type { PasteResult } from './pasteEstimateCells.ts';
import type { ItemTakenForSum } from './pasteReport.ts';
import { WITH_VAT } from './unnamedSums.ts';

export type PasteChoice = { isChosen: boolean } & (
  | { kind: 'item' | 'discount'; item: EstimateItem; missing?: ItemTakenForSum }
  | ({ kind: 'withoutVat' } & VatInPrices)
);

export interface ChosenPaste {
  data: EstimateDocument;
  /** The number and the sum of the pasted items. */
  count: number;
  sum: number;
  /** The number of chosen rows that don't fit into the estimate. */
  skippedRows: number;
}

/** The choices are always in the same order for the same table. At first, they are what the copied numbers and names suggest. */
export function choicesOf({ report, vatInPrices }: PasteResult): PasteChoice[] {
  const { takenForSums, possibleSums, subtracted, possibleDiscounts, isConfirmed } = report;
  // If the tax was taken for an item, the sum is also the total with VAT.
  const isVatProven = vatInPrices?.reason === 'totals' && possibleSums.length === 0;
  return [
    ...takenForSums.map((missing): PasteChoice => ({ kind: 'item', item: missing.item, missing, isChosen: false })),
    ...possibleSums.map((item): PasteChoice => ({ kind: 'item', item, isChosen: true })),
    // The copied total shows that these are discounts.
    ...(isConfirmed ? [] : subtracted).map((item): PasteChoice => ({ kind: 'discount', item, isChosen: true })),
    ...possibleDiscounts.map((item): PasteChoice => ({ kind: 'discount', item, isChosen: false })),
    ...(vatInPrices ? [{ kind: 'withoutVat' as const, ...vatInPrices, isChosen: isVatProven }] : []),
  ];
}

/** `rounding` is the name of the row for the few won that rounded prices lose when VAT is removed. */
export function applyChoices(
  { data, report }: PasteResult,
  choices: readonly PasteChoice[],
  rounding: string,
): ChosenPaste {
  const removed = new Set<EstimateItem>();
  const changed = new Map<EstimateItem, EstimateItem>();
  const added: ItemTakenForSum[] = [];
  for (const choice of choices) {
    if (choice.kind === 'withoutVat') continue;
    const { item, missing, isChosen } = choice;
    if (choice.kind === 'discount') changed.set(item, withSign(item, isChosen ? -1 : 1));
    else if (missing?.title) changed.set(missing.title, isChosen ? { ...missing.title, p: item.p } : missing.title);
    else if (missing && isChosen) added.push(missing);
    else if (!missing && !isChosen) removed.add(item);
  }
  const fitting = added.slice(0, ESTIMATE_ITEM_MAX - data.items.length + removed.size);
  const pasted = new Set([...report.items, ...changed.keys(), ...fitting.map(({ item }) => item)]);
  const rows = [...data.items, null].flatMap((item, row) => [
    ...fitting.flatMap((missing) => (Math.min(missing.row, data.items.length) === row ? missing.item : [])),
    ...(item && !removed.has(item) ? [item] : []),
  ]);
  const items = rows.map(
    (item): Row => ({ item: changed.get(item) ?? item, isPasted: pasted.has(item), copied: item }),
  );
  const vat = choices.find((choice) => choice.kind === 'withoutVat');
  const reduced = vat?.isChosen ? withoutVat(items, vat, rounding) : items;
  const isFull = reduced.length > ESTIMATE_ITEM_MAX;
  const final = isFull ? reduced.filter(({ copied }) => copied !== null) : reduced;
  const amounts = final.flatMap(({ item, isPasted }) => (isPasted ? (estimateLineAmount(item) ?? []) : []));
  return {
    data: { ...data, items: final.map(({ item }) => item) },
    count: amounts.length,
    sum: amounts.reduce((sum, amount) => sum + amount, 0),
    skippedRows: added.length - fitting.length + Number(isFull),
  };
}

interface Row {
  item: EstimateItem;
  isPasted: boolean;
  /** The item before the choices, or null for the rounding. */
  copied: EstimateItem | null;
}

function withSign(item: EstimateItem, sign: 1 | -1): EstimateItem {
  return { ...item, p: String(sign * Math.abs(Number(item.p))) };
}

function withoutVat(rows: readonly Row[], { reason, items }: VatInPrices, rounding: string): Row[] {
  let [sum, sumWithVat] = [0, 0];
  const reduced = rows.map((row) => {
    const { item, isPasted, copied } = row;
    const hasVat = reason !== 'items' || (copied && items.includes(copied));
    if (!isPasted || !item.p || !hasVat) return row;
    const next = { ...item, p: String(Math.round(Number(item.p) / WITH_VAT)) };
    sum += estimateLineAmount(next) ?? 0;
    sumWithVat += estimateLineAmount(item) ?? 0;
    return { ...row, item: next };
  });
  const difference = Math.round(sumWithVat / WITH_VAT) - sum;
  if (difference === 0) return reduced;
  const item = { d: rounding, q: '', u: '', p: String(difference) };
  const last = reduced.findLastIndex((row, index) => row !== rows[index]);
  return reduced.toSpliced(last + 1, 0, { item, isPasted: true, copied: null });
}
