import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEstimateEmptyRow, isEstimateTitleRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import { createEmptyEstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Button } from '../../../../../ui/index.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { AmountQuestions } from './AmountQuestions.tsx';
import { BesideTable } from './BesideTable.tsx';
import { contradictsVat } from './copiedVat.ts';
import styles from './PasteDialog.module.css';
import type { PasteDialogProps } from './PasteDialog.tsx';
import { PasteForm } from './PasteForm.tsx';
import { changeItem, countHeadings, hasPrice, isMoneyUnit, prefillFields } from './pastedFields.ts';
import { changeVat, describeItem, listNames, pasteBeside } from './pasteRows.ts';
import {
  mentionsForeignCurrency,
  namesDiscount,
  readCopiedLines,
  readMergedCells,
  titlesOf,
  unitsOfColumns,
  withoutDash,
  withoutStruckOut,
} from './tableItems.ts';
import { findSumOfRowsAbove } from './totals.ts';
import { listPricesInTexts, listUnusedColumns } from './unusedMoney.ts';
import { useExistingRows } from './useExistingRows.ts';
import { usePasteChoices } from './usePasteChoices.ts';

export interface PasteBesideDialogProps extends PasteDialogProps {
  /** The field where the user has pasted. */
  field: EstimateItemField;
}

/** Stands for an empty line between the copied ones. */
const EMPTY = -1;

/**
 * Shows copied columns beside the rows of the estimate, line by line. Either side can have headings, subtotals or items that the other one
 * lacks. Only the user can know that, so the program doesn't guess: it shows each change, and the user moves the lines.
 */
export function PasteBesideDialog({
  data,
  copied,
  marks,
  row: firstRow,
  field,
  onPaste,
  onClose,
}: PasteBesideDialogProps) {
  const { t } = useTranslation('estimate');
  const existing = useExistingRows(data, firstRow);
  const [{ lines: allLines, hasMark, skippedLines, otherTable }] = useState(() => readCopiedLines(copied, true));
  const choices = usePasteChoices(() => prefillFields(allLines, field));
  const { roles, ticks, subtracted, unit } = choices;
  const lines = readMergedCells(allLines, roles, (row, column) => hasMark(marks.repeated, row, column));
  const readableLines = withoutStruckOut(lines, (row, column) => hasMark(marks.struckOut, row, column));
  const headings = countHeadings(allLines, field);
  const values = lines.slice(headings);
  /** The copied line beside each row. */
  const [order, setOrder] = useState<readonly number[]>([...values.keys()]);

  const columnTitles = titlesOf(lines);
  const units = unitsOfColumns(lines);
  const lastItem = existing.itemsBefore.findLastIndex((item) => !isEstimateEmptyRow(item));
  const lastValue = order.findLastIndex((value) => values[value]?.some(Boolean));
  /** Numbers can be pasted before the names. Otherwise, a number below the items is rather their total. */
  const isUnnamed = !existing.itemsBefore[0]?.d.trim();
  const rows = Array.from({ length: Math.max(lastItem, lastValue) + 1 }, (_, row) => {
    const value = order[row] ?? EMPTY;
    const line = values[value] ?? [];
    const place = existing.placeOf(row);
    const before = data.items[place ?? -1] ?? createEmptyEstimateItem();
    const change = changeItem(
      before,
      line,
      roles,
      columnTitles,
      units.map((own) => own ?? unit),
    );
    const isStruckOut = line.some(
      (_, column) => roles[column] !== 'none' && hasMark(marks.struckOut, value + headings, column),
    );
    const canBeSubtracted =
      change.hasNewPrice && Number(change.item.p) > 0 && namesDiscount(change.item.d, line, roles);
    const isSubtracted = canBeSubtracted && (subtracted[value] ?? Number(before.p) < 0);
    const isChanged = change.isChanged && place !== undefined;
    const isWanted = !isStruckOut && (isUnnamed || !isEstimateEmptyRow(before));
    return {
      ...change,
      item: isSubtracted ? { ...change.item, p: `-${change.item.p}` } : change.item,
      isSubtracted: canBeSubtracted ? isSubtracted : null,
      value,
      line,
      place,
      before,
      isStruckOut,
      isChanged,
      isTicked: isChanged && (ticks[value] ?? isWanted),
    };
  });

  const ticked = rows.filter(({ isTicked }) => isTicked);
  const priced = ticked.filter(({ hasNewPrice }) => hasNewPrice);
  const pricedItems = priced.map(({ item }) => item);
  const asksMoneyUnit = priced.length > 0 && choices.asksMoneyUnit(lines, pricedItems, lines.flat().some(isMoneyUnit));
  // Without VAT, the estimate shows the prices as they were copied, but prices with and without VAT must not be added up.
  const asksVat = priced.length > 0 && (data.vat || existing.hasOthers(priced.map(({ place }) => place)));
  const vatChange = asksVat ? choices.vatChange : 'none';
  const changed = changeVat(pricedItems, vatChange ?? 'none', t('rounding'));
  const items = [...ticked.map((row) => changed[priced.indexOf(row)] ?? row.item), ...changed.slice(priced.length)];
  const result = pasteBeside(
    data,
    items,
    ticked.map(({ place }) => place),
  );

  const copiedTexts = priced.length > 0 ? lines.flat() : [];
  const textOf = (line: readonly string[]) =>
    line.filter((text, column) => withoutDash(text) && roles[column] !== 'none').join(' ');
  /** The row beside each copied line. Headings and lines that the user has moved out have none. */
  const rowsOfLines = lines.map((_, line) =>
    line < headings ? undefined : rows.find(({ value }) => value === line - headings),
  );
  // Nothing is left out without a word, unless the user has unticked it.
  const leftOut = values.flatMap((line, value) => {
    const row = rowsOfLines[value + headings];
    const texts = row?.isTicked ? row.unread : [textOf(line)];
    const isKnown = ticks[value] === false || row?.isStruckOut;
    return isKnown ? [] : texts.filter(Boolean).map((text) => `${row?.before.d ?? ''} ${text}`.trim());
  });
  const itemsOfLines = rowsOfLines.map((row) => {
    const isKnown = !row || row.isStruckOut || ticks[row.value] === false;
    return isKnown ? undefined : row.isTicked ? row.item : row.before;
  });
  const pricesInTexts = listPricesInTexts(readableLines, roles, itemsOfLines);
  const discounts = ticked.filter(({ isSubtracted }) => isSubtracted === false);
  const isNumbered = ({ before }: (typeof rows)[number]) => Boolean(before.q || before.p);
  const titles = ticked.filter(({ before }) => isEstimateTitleRow(before) && rows.some(isNumbered));
  const withoutValue = rows.filter(({ before, line }) => !isEstimateEmptyRow(before) && !textOf(line));
  const namesOf = (some: typeof rows) => listNames(some.map(({ before }) => before.d || describeItem(before)));
  // Either the copied amounts or the copied unit prices can end with their total.
  const total =
    findSumOfRowsAbove(pricedItems) ?? findSumOfRowsAbove(pricedItems.map(({ p }) => ({ d: '', q: '', u: '', p })));
  const withoutQuantity = ticked.filter(({ hasLostQuantity }) => hasLostQuantity);
  const currencies = [...new Set(copiedTexts.filter(mentionsForeignCurrency))];
  const copiedRows = rowsOfLines.map((row) => row ?? { item: createEmptyEstimateItem(), isTicked: false });
  const isVatWrong =
    asksVat &&
    vatChange !== null &&
    (data.vat || vatChange !== 'none') &&
    contradictsVat(lines, copiedRows, unit, vatChange === 'remove');
  return (
    <PasteForm
      width={Math.min(1160, 640 + 120 * roles.length)}
      items={items.slice(0, items.length - result.skippedRows)}
      addsVat={data.vat}
      warnings={[
        withoutValue.length > 0 && t('paste.beside.withoutValue', { names: namesOf(withoutValue) }),
        titles.length > 0 && t('paste.beside.titles', { names: namesOf(titles) }),
        leftOut.length > 0 && t('paste.beside.leftOut', { names: listNames(leftOut) }),
        pricesInTexts.length > 0 && t('paste.unread', { names: listNames(pricesInTexts) }),
        otherTable.length > 0 && t('paste.otherTable', { names: listNames(otherTable) }),
        discounts.length > 0 &&
          t('paste.discounts', { names: listNames(discounts.map(({ item }) => describeItem(item))) }),
        isVatWrong && t('paste.vat.contradicts'),
        total !== undefined && t('paste.total', { price: formatEstimateWon(Number(total.p)) }),
        withoutQuantity.length > 0 && t('paste.withoutQuantity', { names: namesOf(withoutQuantity) }),
        currencies.length > 0 && t('paste.currency', { texts: listNames(currencies) }),
        roles.includes('d') && values.some((line) => hasPrice(textOf(line))) && t('paste.pricesInNames'),
      ]}
      unusedColumns={listUnusedColumns(readableLines, roles, itemsOfLines, unit)}
      result={result}
      skippedLines={skippedLines}
      isUnanswered={ticked.length === 0 || vatChange === null || (asksMoneyUnit && choices.moneyUnit === null)}
      onSubmit={() => onPaste(result.data, `items.${existing.start}.${field}`)}
      onClose={onClose}
    >
      {(hasError) => (
        <>
          <div className={styles.order}>
            <p className={styles.step} data-error={(hasError && ticked.length === 0) || undefined}>
              {t('paste.beside.step')}
            </p>
            <Button
              size="sm"
              disabled={order.every((value, row) => value === row) && order.length === values.length}
              onClick={() => setOrder([...values.keys()])}
            >
              {t('paste.beside.reset')}
            </Button>
          </div>
          <BesideTable
            rows={rows}
            roles={roles}
            onRole={choices.onRole}
            items={items}
            onTick={(row, isTicked) => choices.onTick(rows[row]?.value ?? EMPTY, isTicked)}
            onSubtract={(row, isSubtracted) => choices.onSubtract(rows[row]?.value ?? EMPTY, isSubtracted)}
            onPushDown={(row) => setOrder(order.toSpliced(row, 0, EMPTY))}
            onPullUp={(row) => setOrder(order.toSpliced(row, 1))}
          />
          <AmountQuestions
            {...choices}
            texts={copiedTexts}
            asksMoneyUnit={asksMoneyUnit}
            asksVat={asksVat}
            addsVat={data.vat}
            vatChange={vatChange}
            hasError={hasError}
          />
        </>
      )}
    </PasteForm>
  );
}
