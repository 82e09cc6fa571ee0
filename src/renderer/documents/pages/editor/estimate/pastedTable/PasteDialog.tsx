import { useId, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import type { EstimateDocument } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Button, Checkbox, Dialog, Form } from '../../../../../ui/index.ts';
import styles from './PasteDialog.module.css';
import { applyChoices, choicesOf, type PasteChoice } from './pasteChoices.ts';
import type { PasteResult } from './pasteEstimateCells.ts';
import { listOfNames, remarksOnPaste } from './pasteRemarks.ts';

export interface PasteDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  paste: (data: EstimateDocument) => PasteResult;
  onPaste: (data: EstimateDocument) => void;
  onClose: () => void;
}

/** Shows what a copied table adds to the estimate, and asks what its numbers don't tell. */
export function PasteDialog({ data, paste, onPaste, onClose }: PasteDialogProps) {
  const { t } = useTranslation(['estimate', 'common']);
  const form = useId();
  const result = useMemo(() => paste(data), [paste, data]);
  const [answers, setAnswers] = useState<Readonly<Record<number, boolean>>>({});
  const choices = choicesOf(result).map((choice, index) => ({
    ...choice,
    isChosen: answers[index] ?? choice.isChosen,
  }));
  const chosen = applyChoices(result, choices, t('rounding'));
  const remarks = remarksOnPaste(result, chosen);
  const checkboxes = (kind: PasteChoice['kind']) =>
    choices.flatMap((choice, index) => {
      if (choice.kind !== kind) return [];
      const change = (isChosen: boolean) => setAnswers({ ...answers, [index]: isChosen });
      // biome-ignore lint/suspicious/noArrayIndexKey: the choices keep their order
      return <ChoiceBox key={index} choice={choice} onChange={change} />;
    });
  const groups = (['item', 'discount'] as const).filter((kind) => choices.some((choice) => choice.kind === kind));
  return (
    <Dialog
      open
      insistent
      width={520}
      title={t('paste.title')}
      onClose={onClose}
      actions={
        <>
          <p className={styles.sum} aria-live="polite">
            {t('paste.items', { count: chosen.count })} <strong>{formatEstimateWon(chosen.sum)}</strong>
            {data.vat && (
              <small>{t('paste.withVat', { sum: formatEstimateWon(chosen.sum + Math.round(chosen.sum / 10)) })}</small>
            )}
          </p>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button type="submit" form={form} variant="primary" data-autofocus>
            {t('paste.confirm')}
          </Button>
        </>
      }
    >
      <Form id={form} onSubmit={() => onPaste(chosen.data)}>
        {checkboxes('withoutVat')}
        {remarks.length > 0 && (
          <ul className={styles.remarks}>
            {remarks.map((remark) => (
              <li key={remark}>{remark}</li>
            ))}
          </ul>
        )}
        {groups.map((kind) => (
          <fieldset key={kind} className={styles.group}>
            <legend>{t(`paste.${kind}`)}</legend>
            <p>{t(`paste.${kind}Hint`)}</p>
            {checkboxes(kind)}
          </fieldset>
        ))}
      </Form>
    </Dialog>
  );
}

function ChoiceBox({ choice, onChange }: { choice: PasteChoice; onChange: (isChosen: boolean) => void }) {
  const { t } = useTranslation('estimate');
  const shared = {
    checked: choice.isChosen,
    onChange: ({ currentTarget }: { currentTarget: HTMLInputElement }) => onChange(currentTarget.checked),
  };
  if (choice.kind === 'withoutVat') {
    const { reason, items } = choice;
    const names = listOfNames(items.map(({ d }) => d).filter(Boolean));
    return <Checkbox {...shared} label={t('paste.withoutVat')} description={t(`paste.vat.${reason}`, { names })} />;
  }
  const amount = formatEstimateWon(Math.abs(estimateLineAmount(choice.item) ?? 0));
  const label = (
    <>
      {choice.item.d} <span className={styles.amount}>{amount}</span>
    </>
  );
  return <Checkbox {...shared} className={styles.row} label={label} />;
}
