import { useTranslation } from 'react-i18next';
import { mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import { Radio, Select } from '../../../../../ui/index.ts';
import styles from './PasteDialog.module.css';
import { listNames, type VatChange } from './pasteRows.ts';

interface VatQuestionProps {
  /** The copied texts about VAT. */
  vatRemarks: readonly string[];
  /** Whether the estimate adds VAT to its prices. */
  addsVat: boolean;
  /** Null until the user has answered. */
  vatChange: VatChange | null;
  onVat: (change: VatChange) => void;
  /** Whether the user has tried to paste without an answer. */
  hasError: boolean;
}

interface AmountQuestionsProps extends Omit<VatQuestionProps, 'vatRemarks'> {
  /** The copied texts that can be about the amounts. */
  texts: readonly string[];
  asksMoneyUnit: boolean;
  /** The number of won that a copied number stands for. Null until the user has answered. */
  moneyUnit: number | null;
  onMoneyUnit: (unit: number) => void;
  asksVat: boolean;
}

const MONEY_UNITS = { won: 1, thousand: 1_000, tenThousand: 10_000, million: 1_000_000 } as const;

/** What changes all amounts. The copied text mentions it, but only the user can know which amounts it is about. */
export function AmountQuestions(props: AmountQuestionsProps) {
  const { t } = useTranslation('estimate');
  const { moneyUnit } = props;
  if (!props.asksMoneyUnit && !props.asksVat) return null;
  return (
    <div className={styles.questions}>
      {props.asksMoneyUnit && (
        <Select
          label={t('paste.moneyUnit')}
          placeholder={t('paste.choose')}
          error={moneyUnit === null && props.hasError && t('paste.choose')}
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
      {props.asksVat && <VatQuestion {...props} vatRemarks={[...new Set(props.texts.filter(mentionsVat))]} />}
    </div>
  );
}

export function VatQuestion({ vatRemarks, addsVat, vatChange, onVat, hasError }: VatQuestionProps) {
  const { t } = useTranslation('estimate');
  const texts = addsVat ? 'vat' : 'vatInPrices';
  return (
    <Radio.Group
      label={t(`paste.${texts}.question`)}
      description={vatRemarks.length > 0 && t('paste.vat.remarks', { texts: listNames(vatRemarks) })}
      error={vatChange === null && hasError && t('paste.choose')}
      value={vatChange}
      onChange={(value) => onVat(value as VatChange)}
    >
      <div className={styles.answers}>
        <Radio value="none" label={t(`paste.${texts}.none`)} data-unanswered={vatChange === null || undefined} />
        <Radio value="remove" label={t(`paste.${texts}.remove`)} />
        {!addsVat && <Radio value="add" label={t('paste.vatInPrices.add')} />}
      </div>
    </Radio.Group>
  );
}
