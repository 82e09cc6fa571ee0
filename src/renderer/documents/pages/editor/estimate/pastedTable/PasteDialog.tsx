import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  computeEstimateTotals,
  isEstimateEmptyRow,
  isEstimateTitleRow,
} from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_ITEM_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Button, Dialog, Form } from '../../../../../ui/index.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { isDiscountName } from '../itemNames.ts';
import { useRowIds } from '../useRowIds.ts';
import { mentionsVat } from '../vatRemarks.ts';
import { AmountQuestions } from './AmountQuestions.tsx';
import { CopiedTable } from './CopiedTable.tsx';
import { findChangedAmounts } from './changedAmounts.ts';
import { checkAmounts, contradictsVat, findPossibleVat, isSumConfirmed, readVatFromTotals } from './missingAmounts.ts';
import styles from './PasteDialog.module.css';
import { findFirstNumbers, findKeptFields } from './pastedFields.ts';
import { listNames, pasteBeside, pasteRows, sumOf, withoutVat } from './pasteRows.ts';
import { findSectionNames } from './sectionNames.ts';
import {
  areAmountsSmall,
  type ColumnRole,
  hasAmounts,
  type Lines,
  mentionsForeignCurrency,
  mentionsMoneyUnit,
  prefillRoles,
  readCopiedLines,
  readRows,
  unitsOfColumns,
} from './tableItems.ts';

export interface PasteDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  copied: Lines;
  /** The row and the field where the user has pasted. */
  row: number;
  field: EstimateItemField;
  /** `replacedRow` is the first row that was overwritten or completed. Without it, all rows were added. */
  onPaste: (data: EstimateDocument, replacedRow?: number) => void;
  onClose: () => void;
}

/** Shows a copied table as it is. The user chooses what its columns are, and which rows become items of the estimate. */
export function PasteDialog({ data, copied, row: firstRow, field, onPaste, onClose }: PasteDialogProps) {
  const { t } = useTranslation(['estimate', 'common']);
  const form = useId();
  const [itemsBefore] = useState(data.items);
  const rowIds = useRowIds(data.items);
  const [rowIdsBefore] = useState(rowIds);
  /** `firstNumbers` is the first line that belongs to an existing item, or null if the names were copied, too. */
  const [{ lines: copiedLines, skippedLines, firstNumbers }] = useState(() => {
    const numbers = readCopiedLines(copied, true);
    const first = findFirstNumbers(numbers.lines, field, itemsBefore[firstRow]);
    return { ...(first === null ? readCopiedLines(copied) : numbers), firstNumbers: first };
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
  const [isVatIncluded, setVatIncluded] = useState<boolean | null>(null);
  const [moneyUnit, setMoneyUnit] = useState<number | null>(null);
  const [hasError, setHasError] = useState(false);

  /** Where the rows are now that the user saw when pasting. */
  const places = rowIdsBefore.slice(firstRow).map((id) => (rowIds.includes(id) ? rowIds.indexOf(id) : undefined));
  const placeBeside = (line: number) => (firstNumbers === null ? undefined : places[line - firstNumbers]);
  const itemsBeside = copiedLines.map((_, line) => data.items[placeBeside(line) ?? -1]);
  const keptFields = firstNumbers === null ? [] : findKeptFields(itemsBeside, copiedRoles);
  const keptText = (item: EstimateItem | undefined, name: EstimateItemField) =>
    // Existing prices are in won, whatever the copied table says.
    name === 'p' && item?.p ? formatEstimateWon(Number(item.p)) : (item?.[name] ?? '');
  const lines = copiedLines.map((line, row) => [
    ...keptFields.map((name) => keptText(itemsBeside[row], name)),
    ...line,
  ]);
  const roles = [...keptFields, ...copiedRoles];

  const unit = moneyUnit ?? 1;
  const copiedRows = readRows(lines, roles, unit);
  const sections = firstNumbers === null ? findSectionNames(lines, roles, copiedRows) : new Set<number>();
  const rows = copiedRows.map(({ item: read, isItem, added, ...row }, index) => {
    let item = read;
    if (index < (firstNumbers ?? 0)) item = createEmptyEstimateItem();
    // An amount in a remark has a name of its own, but the existing item keeps its name.
    else if (row.isRemark) item = { ...read, d: itemsBeside[index]?.d || read.d };
    const canBeSubtracted = isDiscountName(item.d) && Number(item.p) > 0;
    const isSubtracted = canBeSubtracted && subtracted[index] === true;
    return {
      ...row,
      item: isSubtracted ? { ...item, p: `-${item.p}` } : item,
      added: isSubtracted ? [] : added,
      // Until the user has chosen the copied prices, existing ones would give a wrong sum.
      isTicked:
        !isEstimateEmptyRow(item) && (ticks[index] ?? ((isItem || sections.has(index)) && hasAmounts(copiedRoles))),
      isSubtracted: canBeSubtracted ? isSubtracted : null,
    };
  });
  const ticked = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  // The questions are about copied amounts.
  const remarks = keptFields.includes('p') ? [] : copiedLines.flat();
  const vatRemarks = [...new Set(remarks.filter(mentionsVat))];
  const units = unitsOfColumns(copiedLines);
  const amountUnit = Math.max(unit, ...copiedRoles.map((role, column) => (hasAmounts([role]) && units[column]) || 1));
  const asksMoneyUnit =
    remarks.length > 0 &&
    // The user must be able to correct the answer after ticking more rows.
    (moneyUnit !== null || copiedLines.some(mentionsMoneyUnit) || areAmountsSmall(copiedLines, sumOf(ticked) / unit)) &&
    copiedRoles.some((role, column) => hasAmounts([role]) && !units[column]);
  // Without VAT, the estimate shows the prices as they were copied.
  const asksVat = data.vat && remarks.length > 0;
  const possibleVat = asksVat ? findPossibleVat(rows, amountUnit) : null;
  let hasVat: boolean | null = data.vat ? false : null;
  if (asksVat) hasVat = isVatIncluded ?? (possibleVat === null ? readVatFromTotals(rows, amountUnit) : null);
  const items = hasVat ? withoutVat(ticked, t('rounding')) : ticked;
  // The last item can correct the rounding. It has no place, so that it doesn't replace another item.
  const tickedPlaces =
    firstNumbers === null
      ? places.slice(0, ticked.length)
      : rows.flatMap(({ isTicked }, line) => (isTicked ? [placeBeside(line)] : []));
  const isAdded = isEstimateEmptyRow(itemsBefore[firstRow]);
  const result = isAdded
    ? pasteRows(data, places[0] ?? data.items.length, items, undefined, true)
    : pasteBeside(data, items, tickedPlaces);
  const pasted = items.slice(0, items.length - result.skippedRows);
  const skipped = result.skippedRows + skippedLines;
  const { total } = computeEstimateTotals(pasted);

  const check = checkAmounts(rows, hasVat, amountUnit);
  const isVatWrong = asksVat && ticked.length > 0 && hasVat !== null && contradictsVat(copiedLines, rows, unit, hasVat);
  const changed = findChangedAmounts(lines, roles, rows, unit);
  const currencies = [...new Set(remarks.filter(mentionsForeignCurrency))];
  let hint = '';
  if (ticked.length === 0) hint = rows.some(({ isForeign }) => isForeign) ? t('paste.foreign') : '';
  else if (check.missing.length > 0) hint = t('paste.missing', { names: listNames(check.missing) });
  else if (!isVatWrong && check.isDoubtful) hint = t('paste.differentTotal');
  else if (!isVatWrong && !isSumConfirmed(copiedLines, rows, unit, hasVat)) hint = t('paste.compare');
  const isUnanswered = ticked.length === 0 || (asksMoneyUnit && moneyUnit === null) || (asksVat && hasVat === null);
  let step: 'names' | 'amounts' | 'added' | 'rows' = 'rows';
  if (!roles.includes('d')) step = 'names';
  else if (!hasAmounts(copiedRoles)) step = 'amounts';
  else if (roles.filter((role) => role === 'a').length > 1) step = 'added';

  const chooseRole = (column: number, role: ColumnRole) => {
    const isOnly = role !== 'd' && role !== 'a';
    setCopiedRoles(
      copiedRoles.map((other, index) => (index === column ? role : isOnly && other === role ? 'none' : other)),
    );
    if (!hasAmounts([role])) return;
    // One column can be with VAT or in thousands, and another one not.
    setVatIncluded(null);
    setMoneyUnit(null);
  };
  const submit = () => {
    if (!isUnanswered) return onPaste(result.data, isAdded ? undefined : places[0]);
    setHasError(true);
    document.getElementById(form)?.querySelector<HTMLElement>('[data-unanswered]')?.focus();
  };

  return (
    <Dialog
      open
      insistent
      width={Math.min(1160, 420 + 120 * roles.length)}
      title={t('paste.title')}
      onClose={onClose}
      actions={
        <>
          <p className={styles.sum} aria-live="polite">
            {t('paste.items', { count: pasted.filter((item) => !isEstimateTitleRow(item)).length })}{' '}
            <strong>{formatEstimateWon(sumOf(pasted))}</strong>
            {data.vat && total !== null && ` (${t('paste.withVat', { total: formatEstimateWon(total) })})`}
            {isVatWrong && <small>{t('paste.vat.contradicts')}</small>}
            {changed.length > 0 && <small>{t('paste.changed', { names: listNames(changed) })}</small>}
            {possibleVat !== null && <small>{t('paste.vat.item', { name: possibleVat })}</small>}
            {ticked.length > 0 && currencies.length > 0 && (
              <small>{t('paste.currency', { texts: listNames(currencies) })}</small>
            )}
            {hint && <small>{hint}</small>}
          </p>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button type="submit" form={form} variant="primary" data-autofocus>
            {t('paste.confirm')}
          </Button>
        </>
      }
    >
      <Form id={form} className={styles.form} onSubmit={submit}>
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
          items={items}
          onTick={(row, isTicked) => setTicks({ ...ticks, [row]: isTicked })}
          onSubtract={(row, isSubtracted) => setSubtracted({ ...subtracted, [row]: isSubtracted })}
        />
        <AmountQuestions
          asksMoneyUnit={asksMoneyUnit}
          moneyUnit={moneyUnit}
          onMoneyUnit={setMoneyUnit}
          asksVat={asksVat}
          vatRemarks={vatRemarks}
          isVatIncluded={hasVat}
          onVat={setVatIncluded}
          hasError={hasError}
        />
        {skipped > 0 && <p>{t('paste.full', { count: skipped, max: ESTIMATE_ITEM_MAX })}</p>}
        {result.replaced.length > 0 && <p>{t('paste.replaced', { names: listNames(result.replaced) })}</p>}
        {result.shortened.length > 0 && <p>{t('paste.shortened', { names: listNames(result.shortened) })}</p>}
      </Form>
    </Dialog>
  );
}
