import { useTranslation } from 'react-i18next';
import { FRAME_PRESETS, type FramePreset } from '../../../shared/board/nodes/framePresets.ts';
import styles from './ToolOptionPanels.module.css';

interface FramePresetsProps {
  chosen: unknown;
  onChoose: (preset: FramePreset) => void;
}

export function FramePresets({ chosen, onChoose }: FramePresetsProps) {
  const { t } = useTranslation('canvas');
  return (
    <div className={styles.presets}>
      {FRAME_PRESETS.map((preset) => (
        <button
          key={preset.id}
          type="button"
          className={styles.preset}
          aria-pressed={preset.id === chosen}
          onClick={() => onChoose(preset)}
        >
          <span style={{ aspectRatio: preset.size.width / preset.size.height }} />
          {t(`frame.presets.${preset.id as 'free'}`)}
        </button>
      ))}
    </div>
  );
}
