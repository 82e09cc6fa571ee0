import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import { createEmptyEstimateItem, type EstimateDocument } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { AmountQuestions } from './AmountQuestions.tsx';
import { CopiedTable } from './CopiedTable.tsx';
import type { CellMarks } from './copiedCells.ts';
import { contradictsVat, findPossibleVat, readVatFromTotals } from './copiedVat.ts';
import styles from './PasteDialog.module.css';
import { PasteForm } from './PasteForm.tsx';
import { changeVat, describeItem, insertItems, listNames, listSameItems, type VatChange } from './pasteRows.ts';
import { checkQuote, type TotalCheck } from './quoteCheck.ts';
import { findSectionNames } from './sectionNames.ts';
import {
  hasAmounts,
  isHeadingLine,
  type Lines,
  mentionsForeignCurrency,
  mentionsMoneyUnit,
  prefillRoles,
  readCopiedLines,
  readMergedCells,
  readRows,
  roleOfHeading,
  unitsOfColumns,
  withoutStruckOut,
} from './tableItems.ts';
import { useExistingRows } from './useExistingRows.ts';
import { usePasteChoices } from './usePasteChoices.ts';

export interface PasteDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  copied: Lines;
  marks: CellMarks;
  /** The row where the user has pasted. */
  row: number;
  /** `nextField` is where the user continues. */
  onPaste: (data: EstimateDocument, nextField: string) => void;
  onClose: () => void;
}

/** Shows a copied table as it is. The user chooses what its columns are, and which rows become items of the estimate. */
export function PasteDialog({ data, copied, marks, row: firstRow, onPaste, onClose }: PasteDialogProps) {
  const { t } = useTranslation('estimate');
  const existing = useExistingRows(data, firstRow);
  const [{ lines: allLines, hasMark, skippedLines, otherTable }] = useState(() => readCopiedLines(copied));
  const choices = usePasteChoices(() => prefillRoles(allLines));
  const { roles, ticks, subtracted, unit } = choices;
  const lines = readMergedCells(allLines, roles, (row, column) => hasMark(marks.repeated, row, column));
  const readableLines = withoutStruckOut(lines, (row, column) => hasMark(marks.struckOut, row, column));

  /** Lists of items are often pasted before their prices are known. Numbers in unknown columns can be amounts. */
  const isWithoutAmounts =
    !hasAmounts(roles) &&
    roles.includes('d') &&
    roles.every(
      (role, column) =>
        role !== 'none' ||
        lines.some((line) => roleOfHeading(line[column]) === 'none') ||
        !lines.some((line) => /\d/.test(line[column] ?? '')),
    );
  const headings = lines.findIndex(isHeadingLine);

  const copiedRows = readRows(lines, roles, unit);
  const sections = findSectionNames(lines, roles, copiedRows);
  const rows = copiedRows.map(({ item: read, isItem, added, ...row }, index) => {
    const isStruckOut = (lines[index] ?? []).some(
      (_, column) => roles[column] !== 'none' && hasMark(marks.struckOut, index, column),
    );
    const isName = isWithoutAmounts && index > headings && read.d.trim() !== '';
    const isAmount = hasAmounts(roles) && (isItem || sections.has(index));
    const isWanted = (isName || isAmount) && !isStruckOut;
    const tick = ticks[index];
    // The estimate shows the name of the section, unless the user wants the amount, too.
    const isHeading = row.isHeading && !isStruckOut && tick === undefined;
    const item = isHeading ? { ...createEmptyEstimateItem(), d: read.d } : read;
    const canBeSubtracted = row.isDiscount && Number(item.p) > 0;
    const isSubtracted = canBeSubtracted && subtracted[index] === true;
    return {
      ...row,
      item: isSubtracted ? { ...item, p: `-${item.p}` } : item,
      added: isSubtracted ? [] : added,
      isTicked: !isEstimateEmptyRow(item) && (tick ?? (isWanted || isHeading)),
      isSubtracted: canBeSubtracted ? isSubtracted : null,
      isStruckOut,
      isHeading,
    };
  });
  const ticked = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  // The questions are about copied amounts.
  const remarks = isWithoutAmounts ? [] : lines.flat();
  const units = unitsOfColumns(lines);
  const amountUnit = Math.max(unit, ...roles.map((role, column) => (hasAmounts([role]) && units[column]) || 1));
  const asksMoneyUnit = remarks.length > 0 && choices.asksMoneyUnit(lines, ticked, lines.some(mentionsMoneyUnit));

  // Without VAT, the estimate shows the prices as they were copied, but prices with and without VAT must not be added up.
  const asksVat = remarks.length > 0 && (data.vat || existing.hasOthers());
  const possibleVat = asksVat && data.vat ? findPossibleVat(rows, amountUnit) : null;
  const isIncluded = data.vat && possibleVat === null ? readVatFromTotals(rows, amountUnit) : null;
  let vatChange: VatChange | null = 'none';
  if (asksVat) vatChange = choices.vatChange ?? (isIncluded === null ? null : isIncluded ? 'remove' : 'none');
  const hasVat = vatChange === null || (!data.vat && vatChange === 'none') ? null : vatChange === 'remove';
  const items = changeVat(ticked, vatChange ?? 'none', t('rounding'));
  const result = insertItems(data, existing.start, items);
  const pasted = items.slice(0, items.length - result.skippedRows);

  const pastedRows = rows.flatMap(({ isTicked }, row) => (isTicked ? row : [])).slice(0, pasted.length);
  const check = checkQuote(
    {
      lines: readableLines,
      roles,
      rows: rows.map(({ item, isHeading, isStruckOut, unread, hasNumbers }, row) => ({
        item: (isHeading && copiedRows[row]?.item) || item,
        unread,
        hasNumbers,
        isPasted: pastedRows.includes(row) && !isHeading,
        isCanceled: ticks[row] === false || (isStruckOut && !ticks[row]),
      })),
      unit,
    },
    hasVat,
  );
  const contradicts = (isIncluded: boolean) => contradictsVat(lines, rows, unit, isIncluded);
  const isVatWrong = asksVat && ticked.length > 0 && hasVat !== null && contradicts(hasVat);
  const quantities = roles.indexOf('q');
  const withoutQuantity = rows.flatMap(({ item, isTicked }, row) =>
    isTicked && !item.q && item.p && /\d/.test(lines[row]?.[quantities] ?? '') ? item.d : [],
  );
  const currencies = [...new Set(remarks.filter(mentionsForeignCurrency))];
  const sameItems = listSameItems(data.items, ticked);
  const discounts = rows.filter(({ isTicked, isSubtracted }) => isTicked && isSubtracted === false);
  const isForeign = ticked.length === 0 && rows.some((row) => row.isForeign);

  const isUnanswered = ticked.length === 0 || (asksMoneyUnit && choices.moneyUnit === null) || vatChange === null;
  let step: 'names' | 'amounts' | 'unused' | 'added' | 'rows' = 'rows';
  if (!roles.includes('d')) step = 'names';
  else if (!hasAmounts(roles) && !isWithoutAmounts) step = 'amounts';
  else if (roles.filter((role) => role === 'a').length > 1) step = 'added';
  else if (check.unusedColumns.some(({ rates }) => !rates)) step = 'unused';

  // Before the column with the names is chosen, no row can be an item.
  const canMissPrices = !isForeign && !isWithoutAmounts && (ticked.length > 0 || roles.includes('d'));
  const hasPrices = ticked.length > 0 && !isWithoutAmounts;
  const total = hasPrices ? check.total : null;
  const sums = rows.flatMap(({ item }, row) =>
    hasPrices && check.sums.includes(row) && !ticks[row] ? describeItem(item) : [],
  );
  const leftOut = hasPrices && check.leftOut.length > 0 && t('paste.leftOutRows', { names: listNames(check.leftOut) });
  const describeTotal = ({ copied: copiedTotal, expected, difference }: TotalCheck) => {
    const relation = difference === 0 ? 'same' : difference < 0 ? 'less' : 'more';
    const vat = t(expected > copiedTotal ? 'paste.withVat' : 'paste.withoutVat', {
      total: formatEstimateWon(expected),
    });
    return t(`paste.quoteTotal.${relation}`, {
      total: formatEstimateWon(copiedTotal) + (expected === copiedTotal ? '' : ` (${vat})`),
      difference: formatEstimateWon(Math.abs(difference)),
    });
  };

  return (
    <PasteForm
      width={Math.min(1160, 420 + 120 * roles.length)}
      items={pasted}
      addsVat={data.vat}
      warnings={[
        sameItems.length > 0 && t('paste.sameItems', { names: listNames(sameItems) }),
        isVatWrong && t(contradicts(!hasVat) ? 'paste.vat.mixed' : 'paste.vat.contradicts'),
        hasPrices && check.hasMixedUnits && t('paste.mixedUnits'),
        sums.length > 0 && t('paste.sums', { names: listNames(sums) }),
        withoutQuantity.length > 0 && t('paste.withoutQuantity', { names: listNames(withoutQuantity) }),
        possibleVat !== null && t('paste.vat.item', { name: possibleVat }),
        ticked.length > 0 && currencies.length > 0 && t('paste.currency', { texts: listNames(currencies) }),
        canMissPrices && check.unread.length > 0 && t('paste.unread', { names: listNames(check.unread) }),
        otherTable.length > 0 && t('paste.otherTable', { names: listNames(otherTable) }),
        discounts.length > 0 &&
          t('paste.discounts', { names: listNames(discounts.map(({ item }) => describeItem(item))) }),
        total !== null && total.difference !== 0 && describeTotal(total),
        // Without a total that confirms the sum, one of them can be an item.
        total?.difference !== 0 && leftOut,
      ]}
      unusedColumns={hasPrices ? check.unusedColumns : []}
      hints={[
        total?.difference === 0 && leftOut,
        isForeign && t('paste.foreign'),
        hasPrices && total === null && !check.hasMixedUnits && t('paste.quoteTotal.none'),
        total?.difference === 0 && !isVatWrong && describeTotal(total),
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
            onRole={choices.onRole}
            rows={rows}
            items={pasted}
            onTick={choices.onTick}
            onSubtract={choices.onSubtract}
          />
          <AmountQuestions
            {...choices}
            texts={remarks}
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
