import { type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { computeEstimateTotals, isEstimateTitleRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateKrw, formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import { ESTIMATE_ITEM_MAX, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Button, Dialog, Form } from '../../../../../ui/index.ts';
import styles from './PasteDialog.module.css';
import { listNames, type PasteResult, sumOf } from './pasteRows.ts';
import type { UnusedColumn } from './unusedMoney.ts';

interface PasteFormProps {
  width: number;
  /** The items as they are pasted. */
  items: readonly EstimateItem[];
  /** Whether the estimate adds VAT to their prices. */
  addsVat: boolean;
  /** Texts below the sum. If there are any, Enter doesn't paste the items at once. Empty ones are left out. */
  warnings: readonly (string | false)[];
  /** The copied columns that the sum doesn't contain. This is no warning, but Enter doesn't paste the items at once either. */
  unusedColumns?: readonly UnusedColumn[];
  /** Texts that are no reason to stop. */
  hints?: readonly (string | false)[];
  result: PasteResult;
  /** The number of copied lines that aren't even shown. */
  skippedLines?: number;
  /** Whether a question isn't answered. Its fields have the attribute `data-unanswered`. */
  isUnanswered: boolean;
  onSubmit: () => void;
  onClose: () => void;
  /** `hasError` tells that the user has tried to paste without all answers. */
  children: (hasError: boolean) => ReactNode;
}

/** The frame of the dialogs that ask about copied items. The sum and its warnings are beside the buttons. */
export function PasteForm({
  items,
  result,
  isUnanswered,
  skippedLines = 0,
  unusedColumns = [],
  ...props
}: PasteFormProps) {
  const { t } = useTranslation(['estimate', 'common']);
  const form = useId();
  const [hasError, setHasError] = useState(false);
  const { total } = computeEstimateTotals(items);
  const skipped = result.skippedRows + skippedLines;
  const isDoubtful = props.warnings.some(Boolean) || unusedColumns.length > 0 || skipped > 0;
  const columns = unusedColumns.map(({ column, title, isPerPiece, sum, rates }) => {
    const name = title || t('paste.column', { number: column + 1 });
    return `${name}${isPerPiece ? ` × ${t('columns.q')}` : ''} ${rates || formatEstimateKrw(sum)}`;
  });
  const hints = [
    columns.length > 0 && t('paste.unusedColumns', { columns: columns.join(', ') }),
    ...(props.hints ?? []),
  ];
  const submit = () => {
    if (!isUnanswered) return props.onSubmit();
    setHasError(true);
    document.getElementById(form)?.querySelector<HTMLElement>('[data-unanswered]')?.focus();
  };
  return (
    <Dialog
      open
      insistent
      width={props.width}
      title={t('paste.title')}
      onClose={props.onClose}
      actions={
        <>
          <p className={styles.sum} aria-live="polite">
            {t('paste.items', { count: items.filter((item) => !isEstimateTitleRow(item)).length })}{' '}
            <strong>{formatEstimateWon(sumOf(items))}</strong>
            {props.addsVat && total !== null && ` (${t('paste.withVat', { total: formatEstimateWon(total) })})`}
            {props.warnings.map((text) => text && <small key={text}>{text}</small>)}
            {hints.map(
              (text) =>
                text && (
                  <small key={text} data-hint>
                    {text}
                  </small>
                ),
            )}
          </p>
          <Button onClick={props.onClose}>{t('common:actions.cancel')}</Button>
          <Button type="submit" form={form} variant="primary" data-autofocus={!isDoubtful || undefined}>
            {t('paste.confirm')}
          </Button>
        </>
      }
    >
      <Form id={form} className={styles.form} onSubmit={submit}>
        {props.children(hasError)}
        {skipped > 0 && <p>{t('paste.full', { count: skipped, max: ESTIMATE_ITEM_MAX })}</p>}
        {result.shortened.length > 0 && <p>{t('paste.shortened', { names: listNames(result.shortened) })}</p>}
      </Form>
    </Dialog>
  );
}
