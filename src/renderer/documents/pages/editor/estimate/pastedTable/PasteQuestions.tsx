import { useTranslation } from 'react-i18next';
import { Radio, Select } from '../../../../../ui/index.ts';
import type { AmountSource } from './amountSources.ts';
import styles from './PasteDialog.module.css';

/** A row that can be an item or a total. */
interface UnclearRow {
  row: number;
  name: string;
  isItem: boolean | null;
}

export interface PasteQuestionsProps {
  sources: readonly AmountSource[];
  /** The place of the selected source in the list. */
  source: number | null;
  onSource: (source: number) => void;
  /** The copied texts about VAT. */
  vatRemarks: string | null;
  isVatIncluded: boolean | null;
  onVat: (isIncluded: boolean) => void;
  unclearRows: readonly UnclearRow[];
  onRow: (row: number, isItem: boolean) => void;
  /** Whether the user has tried to paste without an answer. */
  hasError: boolean;
}

/** What changes the sum, but only the user can know. Null is no answer. */
export function PasteQuestions(props: PasteQuestionsProps) {
  const { t } = useTranslation('estimate');
  const { sources, source, vatRemarks, isVatIncluded } = props;
  const error = props.hasError && t('paste.choose');
  return (
    <>
      {sources.length > 1 && (
        <Select
          label={t('paste.amounts')}
          placeholder={t('paste.choose')}
          error={source === null && error}
          data-unanswered={source === null || undefined}
          allowDeselect={false}
          data={sources.map(({ name, isUnitPrice }, index) => ({
            value: String(index),
            label: isUnitPrice ? t('paste.timesQuantity', { name }) : name,
          }))}
          value={source === null ? null : String(source)}
          onChange={(value) => props.onSource(Number(value))}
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
      {props.unclearRows.map(({ row, name, isItem }) => (
        <Radio.Group
          key={row}
          label={t('paste.row.question', { name })}
          error={isItem === null && error}
          value={isItem === null ? null : String(isItem)}
          onChange={(value) => props.onRow(row, value === 'true')}
        >
          <div className={styles.choices}>
            <Radio value="true" label={t('paste.row.item')} data-unanswered={isItem === null || undefined} />
            <Radio value="false" label={t('paste.row.total')} />
          </div>
        </Radio.Group>
      ))}
    </>
  );
}
