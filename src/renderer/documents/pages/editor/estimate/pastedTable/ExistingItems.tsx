import { useTranslation } from 'react-i18next';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Checkbox, Radio } from '../../../../../ui/index.ts';
import styles from './PasteDialog.module.css';
import type { ExistingRows } from './useExistingRows.ts';

interface ExistingItemsProps {
  /** What the copied items may replace. */
  rows: ReturnType<ExistingRows['withTicks']>;
  answer: Pick<ExistingRows, 'isReplaced' | 'setReplaced' | 'tick' | 'isUnanswered'>;
  /** Whether only the numbers of these items are replaced. Their checkboxes are in the table then. */
  isBeside?: boolean;
  /** Whether the user has tried to paste without an answer. */
  hasError: boolean;
}

/** Asks which items of the estimate are replaced. Only the user can know whether a quote is a new one or a revised one. */
export function ExistingItems({ rows, answer, isBeside = false, hasError }: ExistingItemsProps) {
  const { t } = useTranslation('estimate');
  const { isReplaced } = answer;
  if (rows.length === 0) return null;
  const ticked = rows.filter(({ isTicked }) => isTicked);
  const isUnanswered = answer.isUnanswered(rows);
  const texts = isBeside ? 'numbers' : 'items';
  const hasCheckboxes = isReplaced && !isBeside;
  const names = <span className={styles.existing}>{ticked.map(({ item }) => textOf(item)).join(', ')}</span>;
  return (
    <Radio.Group
      label={t(`paste.existing.${texts}.question`)}
      description={!hasCheckboxes && ticked.length > 0 && names}
      error={isUnanswered && hasError && t('paste.choose')}
      value={isReplaced === null ? null : isReplaced ? 'replace' : 'keep'}
      onChange={(value) => answer.setReplaced(value === 'replace')}
    >
      <div className={styles.answers}>
        <Radio
          value="keep"
          label={t(`paste.existing.${texts}.keep`)}
          data-unanswered={isReplaced === null || undefined}
        />
        <Radio value="replace" label={t(`paste.existing.${texts}.replace`)} />
      </div>
      {hasCheckboxes && (
        <div className={styles.existing}>
          {rows.map(({ id, item, isTicked }) => (
            <Checkbox
              key={id}
              label={textOf(item)}
              checked={isTicked}
              data-unanswered={isUnanswered || undefined}
              onChange={({ currentTarget }) => answer.tick(id, currentTarget.checked)}
            />
          ))}
        </div>
      )}
    </Radio.Group>
  );
}

function textOf(item: EstimateItem): string {
  const amount = estimateLineAmount(item);
  return amount === null ? item.d : `${item.d} ${formatEstimateWon(amount)}`;
}
