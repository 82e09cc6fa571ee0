import { useTranslation } from 'react-i18next';
import { SegmentedControl, Select } from '../../../ui/index.ts';
import { IMAGE_ENGINES, IMAGE_SIZES, type Quality } from '../../tools/quality.ts';
import styles from './ToolPage.module.css';

interface QualityChoiceProps {
  value: Quality;
  engines?: readonly { tier: string; label: string }[];
  onChange: (quality: Quality) => void;
}

/** Lets the user choose the image model and the size of the result. */
export function QualityChoice({ value, engines = IMAGE_ENGINES, onChange }: QualityChoiceProps) {
  const { t } = useTranslation('aiTools');
  return (
    <div className={styles.quality}>
      <Select
        label={t('quality.engine')}
        allowDeselect={false}
        data={engines.map(({ tier, label }) => ({ value: tier, label }))}
        value={value.tier}
        onChange={(tier) => tier && onChange({ tier, size: value.size })}
      />
      <SegmentedControl
        aria-label={t('quality.size')}
        value={value.size}
        onChange={(size) => onChange({ tier: value.tier, size })}
        data={[...IMAGE_SIZES]}
      />
    </div>
  );
}
