import { useTranslation } from 'react-i18next';
import type { Size } from '../../../../shared/board/model.ts';
import { SegmentedControl, Select } from '../../../ui/index.ts';
import { editEnginesFor, IMAGE_ENGINES, IMAGE_SIZES, type Quality, usableQuality } from '../../tools/quality.ts';
import styles from './ToolPage.module.css';

interface QualityChoiceProps {
  value: Quality;
  /** For tools that change a picture: its size, or null if it is unknown. Only models that can change it are offered. */
  source?: Size | null;
  onChange: (quality: Quality) => void;
}

/** Lets the user choose the image model and the size of the result. */
export function QualityChoice({ value, source, onChange }: QualityChoiceProps) {
  const { t } = useTranslation('aiTools');
  const engines = source === undefined ? IMAGE_ENGINES : editEnginesFor(source);
  return (
    <div className={styles.quality}>
      <Select
        label={t('quality.engine')}
        allowDeselect={false}
        data={engines.map(({ tier, label }) => ({ value: tier, label }))}
        value={source ? usableQuality(value, source).tier : value.tier}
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
