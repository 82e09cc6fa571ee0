/*
 * Shows the settings for saving and reports each change as a partial `OutputChoice`, without state
 * of its own. The mode decides what follows: quality and final size appear only for a rendered
 * result. The choice between a picture and a layer appears only if a layer is possible. Hiding
 * that control does not reset `isLayer`, so whoever saves must combine it with `canBeLayer`, as
 * `VisualizerPage` does.
 */
import { useTranslation } from 'react-i18next';
import { resolveMaterialVisualizerOutputPlan } from '../../../shared/ai/materialVisualizerOutputSizePolicy.ts';
import type { Size } from '../../../shared/board/model.ts';
import { SegmentedControl } from '../../ui/index.ts';
import { OptionCards } from '../kit/page/OptionCards.tsx';
import { QualityChoice } from '../kit/page/QualityChoice.tsx';
import { SettingSection } from '../kit/page/SettingFields.tsx';
import styles from './Visualizer.module.css';
import type { OutputChoice } from './visualizerSettings.ts';

interface OutputFieldsProps {
  value: OutputChoice;
  /**
   * Size of the source picture in pixels, or null as long as there is no loaded picture.
   */
  size: Size | null;
  /** True if the source picture is on the board that gets the result. */
  canBeLayer: boolean;
  /** True if a new layer replaces the one that was saved before. */
  replacesLayer: boolean;
  onChange: (changes: Partial<OutputChoice>) => void;
}

/** Lets the user choose how the preview becomes a result. */
export function OutputFields({ value, size, canBeLayer, replacesLayer, onChange }: OutputFieldsProps) {
  const { t } = useTranslation('materialVisualizer');
  // Computed from the requested size and the source size just to tell the user the final size. The
  // note is left out if the plan has no size. `tier` and `size` are reported in one change, so
  // they cannot drift apart.
  const { outputSize } = resolveMaterialVisualizerOutputPlan({ requestedSize: value.size, sourceSize: size });
  return (
    <SettingSection title={t('output.title')}>
      <OptionCards
        label={t('output.title')}
        value={value.mode}
        options={[
          { value: 'shown', label: t('output.asShown'), detail: t('output.asShownDetail') },
          { value: 'rendered', label: t('output.rendered'), detail: t('output.renderedDetail') },
        ]}
        onChange={(mode) => onChange({ mode })}
      />
      {value.mode === 'rendered' && (
        <>
          <QualityChoice
            source={size}
            value={value}
            onChange={({ tier, size: next }) => onChange({ tier, size: next })}
          />
          {outputSize && <p className={styles.note}>{t('output.size', { ...outputSize })}</p>}
        </>
      )}
      {canBeLayer && (
        <SegmentedControl
          fullWidth
          aria-label={t('output.place')}
          value={value.isLayer ? 'layer' : 'picture'}
          data={[
            { value: 'picture', label: t('output.newPicture') },
            { value: 'layer', label: t('output.layer') },
          ]}
          onChange={(place) => onChange({ isLayer: place === 'layer' })}
        />
      )}
      {replacesLayer && value.isLayer && <p className={styles.note}>{t('output.replacesLayer')}</p>}
    </SettingSection>
  );
}
