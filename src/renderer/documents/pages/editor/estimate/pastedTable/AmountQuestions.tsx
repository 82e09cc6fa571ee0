import { useTranslation } from 'react-i18next';
import { Radio, Select } from '../../../../../ui/index.ts';
import styles from './PasteDialog.module.css';
import { listNames } from './pasteRows.ts';

export interface AmountQuestionsProps {
  asksMoneyUnit: boolean;
  /** The number of won that a copied number stands for. Null until the user has answered. */
  moneyUnit: number | null;
  onMoneyUnit: (unit: number) => void;
  asksVat: boolean;
  /** The copied texts about VAT. */
  vatRemarks: readonly string[];
  isVatIncluded: boolean | null;
  onVat: (isIncluded: boolean) => void;
  /** Whether the user has tried to paste without an answer. */
  hasError: boolean;
}

const MONEY_UNITS = { won: 1, thousand: 1_000, tenThousand: 10_000, million: 1_000_000 } as const;

/** What changes all amounts. The copied text mentions it, but only the user can know which amounts it is about. */
export function AmountQuestions(props: AmountQuestionsProps) {
  const { t } = useTranslation('estimate');
  const { moneyUnit, vatRemarks, isVatIncluded } = props;
  const error = props.hasError && t('paste.choose');
  if (!props.asksMoneyUnit && !props.asksVat) return null;
  return (
    <div className={styles.questions}>
      {props.asksMoneyUnit && (
        <Select
          label={t('paste.moneyUnit')}
          placeholder={t('paste.choose')}
          error={moneyUnit === null && error}
          data-unanswered={moneyUnit === null || undefined}
          allowDeselect={false}
          data={(Object.keys(MONEY_UNITS) as (keyof typeof MONEY_UNITS)[]).map((name) => ({
            value: String(MONEY_UNITS[name]),
            label: t(`paste.moneyUnits.${name}`),
          }))}
          value={moneyUnit === null ? null : String(moneyUnit)}
          onChange={(value) => props.onMoneyUnit(Number(value))}
        />
      )}
      {props.asksVat && (
        <Radio.Group
          label={t('paste.vat.question')}
          description={vatRemarks.length > 0 && t('paste.vat.remarks', { texts: listNames(vatRemarks) })}
          error={isVatIncluded === null && error}
          value={isVatIncluded === null ? null : String(isVatIncluded)}
          onChange={(value) => props.onVat(value === 'true')}
        >
          <div className={styles.answers}>
            <Radio
              value="false"
              label={t('paste.vat.excluded')}
              data-unanswered={isVatIncluded === null || undefined}
            />
            <Radio value="true" label={t('paste.vat.included')} />
          </div>
        </Radio.Group>
      )}
    </div>
  );
}
