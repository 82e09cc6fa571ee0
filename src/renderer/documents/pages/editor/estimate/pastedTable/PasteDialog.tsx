import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  formatEstimateKrw,
  formatEstimateQuantity,
  formatEstimateWon,
  groupEstimateKrwDigits,
} from '../../../../../../shared/pages/estimateTexts.ts';
import { ESTIMATE_ITEM_MAX, type EstimateDocument } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Button, Checkbox, Dialog, Form } from '../../../../../ui/index.ts';
import { followRow } from '../estimateRows.ts';
import { answerRow, type RowAnswer } from './copiedRows.ts';
import { listAddedSigns, listLeftOutValues } from './leftOutValues.ts';
import styles from './PasteDialog.module.css';
import { PasteQuestions } from './PasteQuestions.tsx';
import { differentTotal, previewPaste } from './pastePreview.ts';
import { sumOf } from './pasteRows.ts';
import { findTotal, type PastedTable } from './readPastedTable.ts';
import { isDiscountName } from './sumNames.ts';

export interface PasteDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  table: PastedTable;
  /** The row where the user has pasted. */
  row: number;
  onPaste: (data: EstimateDocument) => void;
  onClose: () => void;
}

/** Shows the rows of a copied table before they are in the estimate. */
export function PasteDialog({ data, table, row: firstRow, onPaste, onClose }: PasteDialogProps) {
  const { t } = useTranslation(['estimate', 'common']);
  const form = useId();
  const { fields, choices } = table;
  /** The place of the column with the amounts in the choices, or null if the user must choose it. */
  const [choice, setChoice] = useState(choices.length > 1 ? null : 0);
  const [vatAnswer, setVatAnswer] = useState<boolean | null>(null);
  /** What each unclear row is. The answers remain valid for another column, because the rows are the same. */
  const [answers, setAnswers] = useState<Readonly<Record<number, RowAnswer>>>({});
  /** The checkboxes that the user has changed. */
  const [ticks, setTicks] = useState<Readonly<Record<number, boolean | undefined>>>({});
  const [hasError, setHasError] = useState(false);
  const [{ start, items: earlier }, setStart] = useState({ start: firstRow, items: data.items });
  if (earlier !== data.items) setStart({ start: followRow(start, earlier, data.items), items: data.items });

  const { rows: copiedRows, vat } = choice === null ? { rows: [], vat: null } : (choices[choice] ?? table);
  const isVatIncluded = vatAnswer ?? vat?.isIncluded ?? null;
  const unclearRows = copiedRows.flatMap(({ isUnclear, pricedTitle, item }, row) => {
    const name = `${shorten(item.d)} ${formatEstimateKrw(estimateLineAmount(pricedTitle ?? item))}`.trim();
    return isUnclear ? { row, name, canBeDiscount: isDiscountName(item.d), answer: answers[row] ?? null } : [];
  });
  const isUnanswered =
    choice === null || (vat !== null && isVatIncluded === null) || unclearRows.some(({ answer }) => answer === null);

  const rows = copiedRows.map((row, index) => answerRow(row, answers[index]));
  const selected = rows.map(({ kind }, row) => ticks[row] ?? kind === 'item');
  const { shown, pasted, rounding, copiedSum, ...result } = previewPaste(data, start, {
    fields,
    copied: rows.map(({ item }) => item),
    selected,
    isVatRemoved: vat !== null && isVatIncluded === true,
    roundingName: t('rounding'),
  });
  const sum = sumOf(pasted);
  const wholeSum = sumOf(result.data.items);
  const skipped = result.skippedRows + table.skippedLines;
  // Above other items, an unclear row is only the total of a section.
  const isTotal = (row: number) => answers[row] === 'total' && row > selected.lastIndexOf(true);
  const copiedTotal = findTotal(rows, ({ isUnclear }, row) => !selected[row] && (!isUnclear || isTotal(row)));
  const otherTotal = differentTotal(copiedTotal, {
    sum: copiedSum,
    count: pasted.length,
    canHaveVat: vat !== null && isVatIncluded !== true,
  });
  const leftOut = listLeftOutValues(
    rows,
    selected,
    shown.map(({ d }) => d),
  );
  const addedSigns = listAddedSigns(rows, selected);

  const chooseAmounts = (next: number) => {
    setChoice(next);
    // One column can be with VAT, and another one without it.
    setVatAnswer(null);
  };
  const answerQuestion = (row: number, answer: RowAnswer) => {
    setAnswers({ ...answers, [row]: answer });
    // Otherwise, an item that was selected again would still be pasted if it is a total after all.
    setTicks({ ...ticks, [row]: undefined });
  };
  const submit = () => {
    if (!isUnanswered) return onPaste(result.data);
    setHasError(true);
    // In a long table, the questions can be out of view.
    document.getElementById(form)?.querySelector<HTMLElement>('[data-unanswered]')?.focus();
  };
  const someOf = (values: readonly string[]) => {
    const names = values.slice(0, VALUES_MAX).map(shorten).join(', ');
    return values.length > VALUES_MAX ? t('paste.andMore', { names, count: values.length - VALUES_MAX }) : names;
  };

  return (
    <Dialog
      open
      insistent
      width={640}
      title={t('paste.title')}
      onClose={onClose}
      actions={
        <>
          <p className={styles.sum} aria-live="polite">
            {choice !== null && (
              <>
                {t('paste.items', { count: pasted.filter((item) => estimateLineAmount(item) !== null).length })}{' '}
                <strong>{formatEstimateWon(sum)}</strong>
              </>
            )}
            {otherTotal !== null && (
              <small data-different>{t('paste.differentTotal', { total: formatEstimateWon(otherTotal) })}</small>
            )}
            {!isUnanswered && wholeSum !== sum && (
              <small data-different>{t('paste.withOthers', { sum: formatEstimateWon(wholeSum) })}</small>
            )}
            {data.vat && otherTotal === null && !isUnanswered && wholeSum === sum && (
              <small>{t('paste.withVat', { sum: formatEstimateWon(sum + Math.round(sum / 10)) })}</small>
            )}
          </p>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button type="submit" form={form} variant="primary" data-autofocus>
            {t('paste.confirm')}
          </Button>
        </>
      }
    >
      <Form id={form} onSubmit={submit}>
        <PasteQuestions
          choices={choices}
          choice={choice}
          onChoice={chooseAmounts}
          vatRemarks={vat && listOf(vat.remarks)}
          isVatIncluded={isVatIncluded}
          onVat={setVatAnswer}
          unclearRows={unclearRows}
          onRow={answerQuestion}
          hasError={hasError}
        />
        <div className={styles.notes}>
          {leftOut.length > 0 && <p>{t('paste.notPasted', { values: someOf(leftOut) })}</p>}
          {addedSigns.length > 0 && <p>{t('paste.subtracted', { values: someOf(addedSigns) })}</p>}
          {result.replaced.length > 0 && <p>{t('paste.replaced', { names: listOf(result.replaced) })}</p>}
          {skipped > 0 && <p>{t('paste.full', { count: skipped, max: ESTIMATE_ITEM_MAX })}</p>}
        </div>
        <table className={styles.rows} hidden={choice === null}>
          <thead>
            <tr>
              {(['d', 'q', 'u', 'p', 'a'] as const).map((column) => (
                <th key={column}>{t(`columns.${column}`)}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map((item, row) => {
              const { kind, titleSum, isUnclear, reason, leftOut: cells = [] } = rows[row] ?? {};
              const missing = titleSum === undefined ? cells : [formatEstimateKrw(titleSum), ...cells];
              const note = missing.length > 0 && t('paste.notPasted', { values: listOf(missing) });
              if (kind === 'heading' && cells.length === 0) return null;
              return (
                // biome-ignore lint/suspicious/noArrayIndexKey: the rows keep their order
                <tr key={row} data-selected={selected[row]}>
                  <td>
                    <Checkbox
                      checked={selected[row] ?? false}
                      disabled={isUnclear && answers[row] === undefined}
                      onChange={({ currentTarget }) => setTicks({ ...ticks, [row]: currentTarget.checked })}
                      label={item.d || '–'}
                      description={
                        selected[row] ? note : kind === 'sum' && !isUnclear && t(`paste.${reason ?? 'leftOut'}`)
                      }
                    />
                  </td>
                  <td>{formatEstimateQuantity(item.q)}</td>
                  <td>{item.u}</td>
                  <td>{kind === 'item' && groupEstimateKrwDigits(item.p)}</td>
                  <td>{formatEstimateKrw(estimateLineAmount(item))}</td>
                </tr>
              );
            })}
            {rounding && (
              <tr>
                <td colSpan={4}>{rounding.d}</td>
                <td>{formatEstimateKrw(estimateLineAmount(rounding))}</td>
              </tr>
            )}
          </tbody>
        </table>
      </Form>
    </Dialog>
  );
}

const VALUES_MAX = 5;
const TEXTS_MAX = 12;
const TEXT_LENGTH = 40;

function listOf(texts: readonly string[]): string {
  return [...texts.slice(0, TEXTS_MAX).map(shorten), ...(texts.length > TEXTS_MAX ? ['…'] : [])].join(', ');
}

const shorten = (text: string) => (text.length > TEXT_LENGTH ? `${text.slice(0, TEXT_LENGTH).trimEnd()}…` : text);
