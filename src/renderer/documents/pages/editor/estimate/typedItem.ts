/** Completes an item when the user leaves a field, and finds amounts that are added to the total by mistake. */
import { canBeSumName, canBeTaxName, isDiscountName, isTaxName } from '../../../../../shared/office/itemNames.ts';
import { estimateLineAmount } from '../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateDocument } from '../../../../../shared/pages/pageEstimateContract.ts';
import { i18n } from '../../../../locales/index.ts';
import { addToast } from '../../../../ui/index.ts';
import { changeEstimateItem, type EstimateItemField } from './estimateFields.ts';
import { readQuantityAndUnit } from './fieldText.ts';

export interface TypedValue {
  text: string;
  /** The value of the field when the user began to edit it. */
  before: string;
}

/**
 * Returns the same data if the quantity and its unit are complete. If they can't be understood, the field gets the value
 * back that it had `before`.
 */
export function completeQuantity(
  data: EstimateDocument,
  { row, field }: { row: number; field: EstimateItemField },
  { text, before }: TypedValue,
): EstimateDocument {
  const item = data.items[row];
  if (!item || (field !== 'q' && field !== 'u')) return data;
  const typed = field === 'q' ? text : item.q;
  const read = readQuantityAndUnit(typed, item.u);
  if (read?.q === item.q && read.u === item.u) return data;
  if (!read) {
    const message = i18n.t('estimate:refusedPercentage', { text: `${typed}%` });
    addToast({ type: 'warning', message, replaceKey: 'estimate-field' });
  } else if (item.u && !read.u) {
    const message = i18n.t('estimate:percentage', { quantity: read.q });
    addToast({ type: 'info', message, replaceKey: 'estimate-field' });
  }
  return changeEstimateItem(data, row, read ?? { [field]: before });
}

export function wronglyAdded(
  { items, vat }: Pick<EstimateDocument, 'items' | 'vat'>,
  row: number,
): 'discount' | 'subtotal' | 'vat' | null {
  const name = items[row]?.d.trim() ?? '';
  const amount = estimateLineAmount(items[row]) ?? 0;
  if (amount <= 0) return null;
  // An adjustment such as "단수 조정" can also increase the total.
  if (isDiscountName(name) && !name.includes('조정')) return 'discount';
  if (vat && isTaxName(name)) return 'vat';
  // A copied column of prices can end with its total, which then has no name. Several prices can also be pasted before their names.
  const canBeSum = !name || canBeSumName(name);
  const canBeVat = vat && (!name || canBeTaxName(name));
  if (!canBeSum && !canBeVat) return null;
  let sum = 0;
  for (const item of items.slice(0, row).reverse()) {
    sum += estimateLineAmount(item) ?? 0;
    const isSum = sum === amount || (vat && !name && Math.round(sum * 1.1) === amount);
    if (canBeSum && isSum && (name || item.d)) return 'subtotal';
  }
  const isVat = canBeVat && items.slice(0, row).some(({ d }) => d) && amount === Math.round(sum / 10);
  return isVat ? 'vat' : null;
}
