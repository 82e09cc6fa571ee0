import { useTranslation } from 'react-i18next';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Radio } from '../../../../../ui/index.ts';
import styles from './PasteDialog.module.css';
import { describeItem } from './pasteRows.ts';

interface ExistingNumbersProps {
  /** The items that already have numbers where others are pasted. */
  items: readonly EstimateItem[];
  /** Null until the user has answered. */
  isReplaced: boolean | null;
  onReplace: (isReplaced: boolean) => void;
  /** Whether the user has tried to paste without an answer. */
  hasError: boolean;
}

/** Asks whether the copied numbers replace those that are already in the estimate. */
export function ExistingNumbers({ items, isReplaced, onReplace, hasError }: ExistingNumbersProps) {
  const { t } = useTranslation('estimate');
  if (items.length === 0) return null;
  return (
    <Radio.Group
      label={t('paste.existing.question')}
      description={<span className={styles.existing}>{items.map(describeItem).join(', ')}</span>}
      error={isReplaced === null && hasError && t('paste.choose')}
      value={isReplaced === null ? null : isReplaced ? 'replace' : 'keep'}
      onChange={(value) => onReplace(value === 'replace')}
    >
      <div className={styles.answers}>
        <Radio value="keep" label={t('paste.existing.keep')} data-unanswered={isReplaced === null || undefined} />
        <Radio value="replace" label={t('paste.existing.replace')} />
      </div>
    </Radio.Group>
  );
}
