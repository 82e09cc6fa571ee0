import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import {
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_ITEM_MAX,
  type EstimateDocument,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Button, Dialog, Form } from '../../../../../ui/index.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { followRow } from '../estimateRows.ts';
import { isDiscountName } from '../itemNames.ts';
import { mentionsVat } from '../vatRemarks.ts';
import { AmountQuestions } from './AmountQuestions.tsx';
import { CopiedTable } from './CopiedTable.tsx';
import { checkAmounts } from './missingAmounts.ts';
import styles from './PasteDialog.module.css';
import { readFieldsBefore } from './pastedFields.ts';
import { listNames, pasteBeside, pasteRows, sumOf, withoutVat } from './pasteRows.ts';
import {
  type ColumnRole,
  hasAmounts,
  type Lines,
  mentionsMoneyUnit,
  prefillRoles,
  readCopiedLines,
  readRows,
} from './tableItems.ts';

export interface PasteDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  copied: Lines;
  /** The row and the field where the user has pasted. */
  row: number;
  field: EstimateItemField;
  onPaste: (data: EstimateDocument) => void;
  onClose: () => void;
}

/** Shows a copied table as it is. The user chooses what its columns are, and which rows become items of the estimate. */
export function PasteDialog({ data, copied, row: firstRow, field, onPaste, onClose }: PasteDialogProps) {
  const { t } = useTranslation(['estimate', 'common']);
  const form = useId();
  const [{ lines, skippedLines, before }] = useState(() => {
    const numbers = readCopiedLines(copied, true);
    const fields = readFieldsBefore(numbers.lines, field, data.items.slice(firstRow));
    if (!fields) return { ...readCopiedLines(copied), before: null };
    return {
      ...numbers,
      lines: numbers.lines.map((line, row) => [...(fields.cells[row] ?? []), ...line]),
      before: fields,
    };
  });
  const [roles, setRoles] = useState<ColumnRole[]>(() => {
    if (!before) return prefillRoles(lines);
    const [first = 'none', ...others] = prefillRoles(lines.map((line) => line.slice(before.fields.length)));
    return [...before.fields, first === 'none' ? field : first, ...others];
  });
  /** The checkboxes that the user has changed. */
  const [ticks, setTicks] = useState<Readonly<Record<number, boolean>>>({});
  /** The discounts that were copied without a minus sign. */
  const [subtracted, setSubtracted] = useState<Readonly<Record<number, boolean>>>({});
  /** Null until the user has answered. */
  const [isVatIncluded, setVatIncluded] = useState<boolean | null>(null);
  const [moneyUnit, setMoneyUnit] = useState<number | null>(null);
  const [hasError, setHasError] = useState(false);
  const [{ start, items: earlier }, setStart] = useState({ start: firstRow, items: data.items });
  if (earlier !== data.items) setStart({ start: followRow(start, earlier, data.items), items: data.items });

  const rows = readRows(lines, roles, moneyUnit ?? 1).map(({ item, isItem, added, ...row }, index) => {
    const canBeSubtracted = isDiscountName(item.d) && Number(item.p) > 0;
    const isSubtracted = canBeSubtracted && subtracted[index] === true;
    return {
      ...row,
      item: isSubtracted ? { ...item, p: `-${item.p}` } : item,
      added: isSubtracted ? [] : added,
      isTicked: !isEstimateEmptyRow(item) && (ticks[index] ?? isItem),
      isSubtracted: canBeSubtracted ? isSubtracted : null,
    };
  });
  const ticked = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  const items = isVatIncluded ? withoutVat(ticked, t('rounding')) : ticked;
  let result = pasteRows(data, start, items);
  if (before) {
    const left = [...items];
    const beside = rows.slice(before.first).map(({ isTicked }) => (isTicked && left.shift()) || null);
    const fields = ESTIMATE_ITEM_FIELDS.filter((name) => name !== 'd' && (name === 'p' || roles.includes(name)));
    result = pasteBeside(data, start, beside, fields, left);
  }
  const pasted = items.slice(0, items.length - result.skippedRows);
  const skipped = result.skippedRows + skippedLines;

  const vatRemarks = [...new Set(lines.flat().filter(mentionsVat))];
  const check = checkAmounts(rows, vatRemarks.length > 0 ? isVatIncluded : false);
  const asksMoneyUnit = lines.flat().some(mentionsMoneyUnit);
  const isUnanswered =
    ticked.length === 0 || (asksMoneyUnit && moneyUnit === null) || (vatRemarks.length > 0 && isVatIncluded === null);
  let step: 'names' | 'amounts' | 'added' | 'rows' = 'rows';
  if (!roles.includes('d')) step = 'names';
  else if (!hasAmounts(roles)) step = 'amounts';
  else if (roles.filter((role) => role === 'a').length > 1) step = 'added';

  const chooseRole = (column: number, role: ColumnRole) => {
    const isOnly = role !== 'd' && role !== 'a';
    setRoles(roles.map((other, index) => (index === column ? role : isOnly && other === role ? 'none' : other)));
    // One column can be with VAT, and another one without it.
    if (hasAmounts([role])) setVatIncluded(null);
  };
  const submit = () => {
    if (!isUnanswered) return onPaste(result.data);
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
            {t('paste.items', { count: pasted.length })} <strong>{formatEstimateWon(sumOf(pasted))}</strong>
            {check.missing.length > 0 && <small>{t('paste.missing', { names: listNames(check.missing) })}</small>}
            {check.missing.length === 0 && check.isDoubtful && <small>{t('paste.differentTotal')}</small>}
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
          vatRemarks={vatRemarks}
          isVatIncluded={isVatIncluded}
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
