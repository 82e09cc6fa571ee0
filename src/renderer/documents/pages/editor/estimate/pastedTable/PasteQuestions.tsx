import { useTranslation } from 'react-i18next';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import { Radio, Select } from '../../../../../ui/index.ts';
import type { RowAnswer } from './copiedRows.ts';
import styles from './PasteDialog.module.css';
import { sumOf } from './pasteRows.ts';
import type { PastedTable } from './readPastedTable.ts';

/** A row that can be an item or a total. */
interface UnclearRow {
  row: number;
  name: string;
  canBeDiscount: boolean;
  answer: RowAnswer | null;
}

export interface PasteQuestionsProps {
  choices: PastedTable['choices'];
  /** The place of the selected column in the choices. */
  choice: number | null;
  onChoice: (choice: number) => void;
  /** The copied texts about VAT. */
  vatRemarks: string | null;
  isVatIncluded: boolean | null;
  onVat: (isIncluded: boolean) => void;
  unclearRows: readonly UnclearRow[];
  onRow: (row: number, answer: RowAnswer) => void;
  /** Whether the user has tried to paste without an answer. */
  hasError: boolean;
}

/** What changes the sum, but only the user can know. Null is no answer. */
export function PasteQuestions(props: PasteQuestionsProps) {
  const { t } = useTranslation('estimate');
  const { choices, choice, vatRemarks, isVatIncluded } = props;
  const error = props.hasError && t('paste.choose');
  return (
    <>
      {choices.length > 1 && (
        <Select
          label={t('paste.amounts')}
          placeholder={t('paste.choose')}
          error={choice === null && error}
          data-unanswered={choice === null || undefined}
          allowDeselect={false}
          data={choices.map(({ name, rows }, index) => {
            const items = rows.flatMap(({ kind, item }) => (kind === 'item' ? item : []));
            return { value: String(index), label: `${name}: ${formatEstimateWon(sumOf(items))}` };
          })}
          value={choice === null ? null : String(choice)}
          onChange={(value) => props.onChoice(Number(value))}
        />
      )}
      {vatRemarks !== null && (
        <Radio.Group
          label={t('paste.vat.question')}
          description={t('paste.vat.remarks', { texts: vatRemarks })}
          error={isVatIncluded === null && error}
          value={isVatIncluded === null ? null : String(isVatIncluded)}
          onChange={(value) => props.onVat(value === 'true')}
        >
          <div className={styles.choices}>
            <Radio
              value="false"
              label={t('paste.vat.excluded')}
              data-unanswered={isVatIncluded === null || undefined}
            />
            <Radio value="true" label={t('paste.vat.included')} />
          </div>
        </Radio.Group>
      )}
      {props.unclearRows.map(({ row, name, canBeDiscount, answer }) => (
        <Radio.Group
          key={row}
          label={t('paste.row.question', { name })}
          error={answer === null && error}
          value={answer}
          onChange={(value) => props.onRow(row, value as RowAnswer)}
        >
          <div className={styles.choices}>
            <Radio value="item" label={t('paste.row.item')} data-unanswered={answer === null || undefined} />
            {canBeDiscount && <Radio value="discount" label={t('paste.row.discount')} />}
            <Radio value="total" label={t('paste.row.total')} />
          </div>
        </Radio.Group>
      ))}
    </>
  );
}
