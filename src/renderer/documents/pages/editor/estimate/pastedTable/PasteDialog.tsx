import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isDiscountName } from '../../../../../../shared/office/itemNames.ts';
import { mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount, isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_ITEM_FIELDS,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { AmountQuestions } from './AmountQuestions.tsx';
import { CopiedTable } from './CopiedTable.tsx';
import { keyOfCell } from './copiedCells.ts';
import { ExistingNumbers } from './ExistingNumbers.tsx';
import {
  checkAmounts,
  contradictsVat,
  findPossibleVat,
  findSumOfRowsAbove,
  isSumConfirmed,
  readVatFromTotals,
} from './missingAmounts.ts';
import styles from './PasteDialog.module.css';
import { PasteForm } from './PasteForm.tsx';
import { findFirstNumbers, findKeptFields, skipHeadings } from './pastedFields.ts';
import {
  changeVat,
  describeItem,
  insertItems,
  listNames,
  listSameItems,
  pasteBeside,
  sumOf,
  type VatChange,
} from './pasteRows.ts';
import { findSectionNames } from './sectionNames.ts';
import {
  areAmountsSmall,
  type ColumnRole,
  hasAmounts,
  isHeadingLine,
  type Lines,
  mentionsForeignCurrency,
  mentionsMoneyUnit,
  prefillRoles,
  readCopiedLines,
  readRows,
  roleOfHeading,
  unitsOfColumns,
} from './tableItems.ts';
import { useExistingRows } from './useExistingRows.ts';

export interface PasteDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  copied: Lines;
  /** The struck-out cells, as `keyOfCell` returns them. */
  struckOut: ReadonlySet<string>;
  /** The row and the field where the user has pasted. */
  row: number;
  field: EstimateItemField;
  /** `nextField` is where the user continues. */
  onPaste: (data: EstimateDocument, nextField: string) => void;
  onClose: () => void;
}

/** Shows a copied table as it is. The user chooses what its columns are, and which rows become items of the estimate. */
export function PasteDialog({ data, copied, struckOut, row: firstRow, field, onPaste, onClose }: PasteDialogProps) {
  const { t } = useTranslation('estimate');
  const existing = useExistingRows(data, firstRow);
  const [itemBefore] = existing.itemsBefore;
  /** `firstNumbers` is the first line that belongs to an existing item, or null if the names were copied, too. */
  const [{ lines: copiedLines, skippedLines, firstNumbers }] = useState(() => {
    const numbers = readCopiedLines(copied, true);
    const first = findFirstNumbers(numbers.lines, field, itemBefore);
    if (first === null) return { ...readCopiedLines(copied), firstNumbers: first };
    const beside = skipHeadings(numbers.lines.slice(first), existing.itemsBefore);
    return { ...numbers, lines: [...numbers.lines.slice(0, first), ...beside], firstNumbers: first };
  });
  const [copiedRoles, setCopiedRoles] = useState<ColumnRole[]>(() => {
    const prefilled = prefillRoles(copiedLines);
    const isUnknown = firstNumbers !== null && prefilled.every((role) => role === 'none');
    return isUnknown ? [field, ...prefilled.slice(1)] : prefilled;
  });
  /** The checkboxes that the user has changed. */
  const [ticks, setTicks] = useState<Readonly<Record<number, boolean>>>({});
  /** The discounts that were copied without a minus sign. */
  const [subtracted, setSubtracted] = useState<Readonly<Record<number, boolean>>>({});
  /** Null until the user has answered. */
  const [chosenVat, setChosenVat] = useState<VatChange | null>(null);
  const [moneyUnit, setMoneyUnit] = useState<number | null>(null);
  /** Whether copied numbers replace existing ones. Null until the user has answered. */
  const [isReplaced, setReplaced] = useState<boolean | null>(null);

  const isBeside = firstNumbers !== null;
  const placeBeside = (line: number) => (isBeside ? existing.places[line - firstNumbers] : undefined);
  const itemsBeside = copiedLines.map((_, line) => data.items[placeBeside(line) ?? -1]);
  const keptFields = isBeside ? findKeptFields(itemsBeside, copiedRoles) : [];
  const keptText = (item: EstimateItem | undefined, name: EstimateItemField) =>
    // Existing prices are in won, whatever the copied table says.
    name === 'p' && item?.p ? formatEstimateWon(Number(item.p)) : (item?.[name] ?? '');
  const lines = copiedLines.map((line, row) => [
    ...keptFields.map((name) => keptText(itemsBeside[row], name)),
    ...line,
  ]);
  const roles = [...keptFields, ...copiedRoles];

  /** Lists of items are often pasted before their prices are known. Numbers in unknown columns can be amounts. */
  const isWithoutAmounts =
    !hasAmounts(copiedRoles) &&
    roles.includes('d') &&
    copiedRoles.every(
      (role, column) =>
        role !== 'none' ||
        copiedLines.some((line) => roleOfHeading(line[column]) === 'none') ||
        !copiedLines.some((line) => /\d/.test(line[column] ?? '')),
    );
  const headings = copiedLines.findIndex(isHeadingLine);

  const unit = moneyUnit ?? 1;
  const copiedRows = readRows(lines, roles, unit);
  const sections = isBeside ? new Set<number>() : findSectionNames(lines, roles, copiedRows);
  /** Prices can be pasted before the names. */
  const isUnnamed = isBeside && !itemBefore?.d.trim();
  const rows = copiedRows.map(({ item: read, isItem, added, ...row }, index) => {
    let item = read;
    if (index < (firstNumbers ?? 0)) item = createEmptyEstimateItem();
    // An amount in a remark has a name of its own, but the existing item keeps its name.
    else if (row.isRemark) item = { ...read, d: itemsBeside[index]?.d || read.d };
    const canBeSubtracted = isDiscountName(item.d) && Number(item.p) > 0;
    const isSubtracted = canBeSubtracted && subtracted[index] === true;
    const line = copiedLines[index] ?? [];
    const isStruckOut = line.some(
      (text, column) => copiedRoles[column] !== 'none' && struckOut.has(keyOfCell(line, text)),
    );
    const isName = isWithoutAmounts && index > headings && item.d.trim() !== '' && line.some(Boolean);
    // Until the user has chosen the copied prices, existing ones would give a wrong sum.
    const isAmount =
      hasAmounts(copiedRoles) &&
      (isItem ||
        sections.has(index) ||
        // What the user has typed is an item, whatever it costs.
        (isBeside && row.isTotal) ||
        (isUnnamed && estimateLineAmount(item) !== null));
    const isWanted = (isName || isAmount) && !isStruckOut;
    const tick = ticks[index];
    // The estimate shows the name of the section, unless the user wants the amount, too.
    const isHeading = row.isHeading && !isBeside && !isStruckOut && tick === undefined;
    if (isHeading) item = { ...createEmptyEstimateItem(), d: item.d };
    const isChosen = !isEstimateEmptyRow(item) && (tick ?? (isWanted || isHeading));
    const earlier = itemsBeside[index];
    const isOverwriting =
      isChosen &&
      ESTIMATE_ITEM_FIELDS.some(
        (name) => earlier?.[name].trim() && (!keptFields.includes(name) || earlier[name] !== item[name]),
      );
    return {
      ...row,
      item: isSubtracted ? { ...item, p: `-${item.p}` } : item,
      added: isSubtracted ? [] : added,
      isTicked: isChosen && (tick === true || !isOverwriting || isReplaced !== false),
      isSubtracted: canBeSubtracted ? isSubtracted : null,
      isStruckOut,
      isHeading,
      isOverwriting,
    };
  });
  const ticked = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  // The questions are about copied amounts.
  const remarks = isWithoutAmounts || keptFields.includes('p') ? [] : copiedLines.flat();
  const vatRemarks = [...new Set(remarks.filter(mentionsVat))];
  const units = unitsOfColumns(copiedLines);
  const amountUnit = Math.max(unit, ...copiedRoles.map((role, column) => (hasAmounts([role]) && units[column]) || 1));
  const asksMoneyUnit =
    remarks.length > 0 &&
    // The user must be able to correct the answer after ticking more rows.
    (moneyUnit !== null || copiedLines.some(mentionsMoneyUnit) || areAmountsSmall(copiedLines, sumOf(ticked) / unit)) &&
    copiedRoles.some((role, column) => hasAmounts([role]) && !units[column]);

  const overwritten = rows.flatMap(({ isOverwriting }, line) => (isOverwriting && itemsBeside[line]) || []);
  const tickedPlaces = rows.flatMap(({ isTicked }, line) => (isTicked ? [placeBeside(line)] : []));

  // Without VAT, the estimate shows the prices as they were copied, but prices with and without VAT must not be added up.
  const asksVat = remarks.length > 0 && (data.vat || existing.hasOthers(tickedPlaces));
  const possibleVat = asksVat && data.vat ? findPossibleVat(rows, amountUnit) : null;
  const isIncluded = data.vat && possibleVat === null ? readVatFromTotals(rows, amountUnit) : null;
  let vatChange: VatChange | null = 'none';
  if (asksVat) vatChange = chosenVat ?? (isIncluded === null ? null : isIncluded ? 'remove' : 'none');
  const hasVat = vatChange === null || (!data.vat && vatChange === 'none') ? null : vatChange === 'remove';
  const items = changeVat(ticked, vatChange ?? 'none', t('rounding'));
  // The last item can correct the rounding. It has no place, so that it doesn't replace another item.
  const result = isBeside
    ? { ...pasteBeside(data, items, tickedPlaces), nextField: `items.${existing.start}.${field}` }
    : insertItems(data, existing.start, items);
  const pasted = items.slice(0, items.length - result.skippedRows);

  let count = 0;
  const checkedRows = rows.map((row) => {
    if (row.isTicked) count += 1;
    // Rows that don't fit into the estimate are missing there. Struck-out ones aren't.
    const isLeftOut = row.isStruckOut && !row.isTicked;
    const item = isLeftOut ? createEmptyEstimateItem() : row.item;
    return { ...row, item, others: isLeftOut ? [] : row.others, isTicked: row.isTicked && count <= pasted.length };
  });
  const check = checkAmounts(checkedRows, hasVat, amountUnit);
  const isVatWrong = asksVat && ticked.length > 0 && hasVat !== null && contradictsVat(copiedLines, rows, unit, hasVat);
  // The quantities of the estimate would hide that a copied price is the total of the others.
  const prices = isBeside && copiedRoles.includes('p') ? ticked.map(({ p }) => ({ d: '', q: '', u: '', p })) : [];
  const total = findSumOfRowsAbove(prices);
  const quantities = roles.indexOf('q');
  const withoutQuantity = rows.flatMap(({ item, isTicked }, row) =>
    isTicked && !item.q && item.p && /\d/.test(lines[row]?.[quantities] ?? '') ? item.d : [],
  );
  const currencies = [...new Set(remarks.filter(mentionsForeignCurrency))];
  const sameItems = isBeside ? [] : listSameItems(data.items, ticked);
  // No copied amount is left out without a word: a duty can look like the VAT, and the price of a delivery like a total.
  const leftOut = copiedRows.flatMap(({ item }, row) => {
    const isByProgram =
      ticks[row] === undefined && !rows[row]?.isStruckOut && (!rows[row]?.isTicked || rows[row].isHeading);
    return ticked.length > 0 && !isBeside && isByProgram && estimateLineAmount(item) !== null ? describeItem(item) : [];
  });
  const totals = leftOut.filter((text) => !check.missing.includes(text));
  let hint = '';
  if (ticked.length === 0 && rows.some(({ isForeign }) => isForeign)) hint = t('paste.foreign');
  // Before the column with the names is chosen, no row can be an item.
  else if (check.missing.length > 0 && (ticked.length > 0 || roles.includes('d')))
    hint = t('paste.missing', { names: listNames(check.missing) });
  else if (ticked.length === 0) hint = '';
  else if (!isVatWrong && check.doubtful.length > 0)
    hint = t('paste.differentTotal', { names: listNames(check.doubtful) });
  else if (!isVatWrong && !isWithoutAmounts && !isSumConfirmed(copiedLines, checkedRows, unit, hasVat))
    hint = t('paste.compare');
  const isUnanswered =
    ticked.length === 0 ||
    (overwritten.length > 0 && isReplaced === null) ||
    (asksMoneyUnit && moneyUnit === null) ||
    vatChange === null;
  let step: 'names' | 'amounts' | 'added' | 'rows' = 'rows';
  if (!roles.includes('d')) step = 'names';
  else if (!hasAmounts(copiedRoles) && !isWithoutAmounts) step = 'amounts';
  else if (roles.filter((role) => role === 'a').length > 1) step = 'added';

  const chooseRole = (column: number, role: ColumnRole) => {
    const isOnly = role !== 'd' && role !== 'a';
    setCopiedRoles(
      copiedRoles.map((other, index) => (index === column ? role : isOnly && other === role ? 'none' : other)),
    );
    if (!hasAmounts([role])) return;
    // One column can be with VAT or in thousands, and another one not.
    setChosenVat(null);
    setMoneyUnit(null);
  };

  return (
    <PasteForm
      width={Math.min(1160, 420 + 120 * roles.length)}
      items={pasted}
      addsVat={data.vat}
      warnings={[
        sameItems.length > 0 && t('paste.sameItems', { names: listNames(sameItems) }),
        totals.length > 0 && t('paste.totals', { names: listNames(totals) }),
        isVatWrong && t('paste.vat.contradicts'),
        total !== undefined && t('paste.total', { price: formatEstimateWon(Number(total.p)) }),
        withoutQuantity.length > 0 && t('paste.withoutQuantity', { names: listNames(withoutQuantity) }),
        possibleVat !== null && t('paste.vat.item', { name: possibleVat }),
        ticked.length > 0 && currencies.length > 0 && t('paste.currency', { texts: listNames(currencies) }),
        hint,
      ]}
      result={result}
      skippedLines={skippedLines}
      isUnanswered={isUnanswered}
      onSubmit={() => onPaste(result.data, result.nextField)}
      onClose={onClose}
    >
      {(hasError) => (
        <>
          <p
            className={styles.step}
            data-important={ticked.length === 0 || step === 'added' || undefined}
            data-error={(hasError && ticked.length === 0) || undefined}
          >
            {t(`paste.step.${step}`)}
          </p>
          <CopiedTable
            lines={lines}
            roles={roles}
            keptColumns={keptFields.length}
            onRole={chooseRole}
            rows={rows}
            items={pasted}
            onTick={(row, isTicked) => setTicks({ ...ticks, [row]: isTicked })}
            onSubtract={(row, isSubtracted) => setSubtracted({ ...subtracted, [row]: isSubtracted })}
          />
          <ExistingNumbers items={overwritten} isReplaced={isReplaced} onReplace={setReplaced} hasError={hasError} />
          <AmountQuestions
            asksMoneyUnit={asksMoneyUnit}
            moneyUnit={moneyUnit}
            onMoneyUnit={setMoneyUnit}
            asksVat={asksVat}
            vatRemarks={vatRemarks}
            addsVat={data.vat}
            vatChange={vatChange}
            onVat={setChosenVat}
            hasError={hasError}
          />
        </>
      )}
    </PasteForm>
  );
}
