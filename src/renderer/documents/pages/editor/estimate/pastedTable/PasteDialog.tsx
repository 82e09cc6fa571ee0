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
import { answerRow } from './copiedRows.ts';
import { findTotal } from './explainedRows.ts';
import { listAddedSigns, listLeftOutValues } from './leftOutValues.ts';
import styles from './PasteDialog.module.css';
import { PasteQuestions } from './PasteQuestions.tsx';
import { differentTotal, previewPaste } from './pastePreview.ts';
import { sumOf } from './pasteRows.ts';
import type { PastedTable } from './readPastedTable.ts';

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
export function PasteDialog({ data, table: copiedTable, row: firstRow, onPaste, onClose }: PasteDialogProps) {
  const { t } = useTranslation(['estimate', 'common']);
  const form = useId();
  const { sources, isSourceClear } = copiedTable;
  const [table, setTable] = useState(copiedTable);
  /** The place of the source of the amounts in the list, or null if the user must choose it. */
  const [source, setSource] = useState(isSourceClear ? 0 : null);
  const [vatAnswer, setVatAnswer] = useState<boolean | null>(null);
  /** Whether each unclear row is an item. The answers remain valid for another column, because the rows are the same. */
  const [answers, setAnswers] = useState<Readonly<Record<number, boolean>>>({});
  /** The checkboxes that the user has changed. */
  const [ticks, setTicks] = useState<Readonly<Record<number, boolean | undefined>>>({});
  const [hasError, setHasError] = useState(false);
  const [{ start, items: earlier }, setStart] = useState({ start: firstRow, items: data.items });
  if (earlier !== data.items) setStart({ start: followRow(start, earlier, data.items), items: data.items });

  const { fields, unexplained, vat } = table;
  const isVatIncluded = vatAnswer ?? vat?.isIncluded ?? null;
  const unclearRows = table.rows.flatMap(({ isUnclear, pricedTitle, item }, row) => {
    const amount = formatEstimateKrw(estimateLineAmount(pricedTitle ?? item));
    // Another column has other amounts.
    const isAsked = isUnclear && source !== null;
    return isAsked ? { row, name: `${shorten(item.d)} ${amount}`.trim(), isItem: answers[row] ?? null } : [];
  });
  const isUnanswered =
    source === null || (vat !== null && isVatIncluded === null) || unclearRows.some(({ isItem }) => isItem === null);

  const rows = table.rows.map((row, index) => answerRow(row, answers[index]));
  const selected = rows.map(({ kind }, row) => ticks[row] ?? kind === 'item');
  const { shown, pasted, rounding, copiedSum, ...result } = previewPaste(data, start, {
    fields,
    copied: rows.map(({ item }) => item),
    selected,
    isVatRemoved: vat !== null && isVatIncluded === true,
    roundingName: t('rounding'),
  });
  const sum = sumOf(pasted);
  const skipped = result.skippedRows + table.skippedLines;
  // Above other items, an unclear row is only the total of a section.
  const isTotal = (row: number) => answers[row] === false && row > selected.lastIndexOf(true);
  const copiedTotal = findTotal(rows, ({ isUnclear }, row) => !selected[row] && (!isUnclear || isTotal(row)));
  const otherTotal = differentTotal(copiedTotal, copiedSum, vat !== null && isVatIncluded !== true);
  const leftOut = listLeftOutValues(
    { rows, unexplained },
    selected,
    shown.map(({ d }) => d),
  );
  const addedSigns = listAddedSigns(rows, selected);

  const chooseSource = (next: number) => {
    const wanted = sources[next];
    const chosen = (next > 0 && wanted && copiedTable.withSource?.(wanted)) || copiedTable;
    setSource(next);
    // One column can be with VAT, and another one without it.
    setVatAnswer(null);
    setTable(chosen);
  };
  const answerQuestion = (row: number, isItem: boolean) => {
    setAnswers({ ...answers, [row]: isItem });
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
            {t('paste.items', { count: pasted.filter((item) => estimateLineAmount(item) !== null).length })}{' '}
            <strong>{formatEstimateWon(sum)}</strong>
            {otherTotal !== null && (
              <small data-different>{t('paste.differentTotal', { total: formatEstimateWon(otherTotal) })}</small>
            )}
            {data.vat && otherTotal === null && !isUnanswered && (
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
          sources={sources}
          source={source}
          onSource={chooseSource}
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
        <table className={styles.rows}>
          <thead>
            <tr>
              {(['d', 'q', 'u', 'p', 'a'] as const).map((column) => (
                <th key={column}>{t(`columns.${column}`)}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map((item, row) => {
              const cells = unexplained[row] ?? [];
              // The heading of a section can contain its title.
              const hasTitle = cells.includes(item.d);
              const { kind, titleSum, isUnclear, reason } = rows[row] ?? {};
              const missing = titleSum === undefined ? cells : [formatEstimateKrw(titleSum), ...cells];
              const note = missing.length > 0 && t('paste.notPasted', { values: listOf(missing) });
              if (kind === 'heading' && !hasTitle) return null;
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
