import { useTranslation } from 'react-i18next';
import { ENGINE_TIERS } from '../../../../shared/ai/videoPolicyData.ts';
import { Checkbox, Select } from '../../../ui/index.ts';
import type { VideoSettings } from '../../tools/video.ts';
import {
  hasSoundChoice,
  tierLabel,
  videoAspects,
  videoDurations,
  videoResolutionOptions,
  videoTier,
} from '../../tools/videoOptions.ts';
import styles from './VideoPage.module.css';

interface EngineFieldsProps {
  settings: VideoSettings;
  isTeam: boolean;
  onChange: (changes: Partial<VideoSettings>) => void;
}

/** The video model and its options. */
export function EngineFields({ settings, isTeam, onChange }: EngineFieldsProps) {
  const { t } = useTranslation('video');
  const { duration, resolution, aspect, hasSound } = settings;
  const tier = videoTier(settings.tier);
  return (
    <div className={styles.engine}>
      <Select
        label={t('engine')}
        allowDeselect={false}
        data={ENGINE_TIERS.map((each) => ({ value: each.id, label: tierLabel(each) }))}
        value={tier.id}
        onChange={(next) => next && onChange({ tier: next })}
      />
      <OptionSelect
        label={t('duration')}
        options={videoDurations(tier)}
        value={duration}
        format={(value) => t('seconds', { count: Number.parseInt(value, 10) })}
        onChange={(next) => onChange({ duration: next })}
      />
      <OptionSelect
        label={t('resolution')}
        options={videoResolutionOptions(tier, { duration, isTeam, ...(aspect && { aspect }) })}
        value={resolution}
        onChange={(next) => onChange({ resolution: next })}
      />
      <OptionSelect
        label={t('aspect')}
        options={videoAspects(tier)}
        value={aspect}
        format={(value) => (value === 'auto' ? t('automatic') : value)}
        onChange={(next) => onChange({ aspect: next })}
      />
      {hasSoundChoice(tier) && !isTeam && (
        <Checkbox
          label={t('sound')}
          checked={hasSound}
          onChange={({ currentTarget: { checked } }) => onChange({ hasSound: checked })}
        />
      )}
    </div>
  );
}

interface OptionSelectProps {
  label: string;
  options: readonly string[];
  value: string;
  format?: (value: string) => string;
  onChange: (value: string) => void;
}

/** A single option is shown as text instead of a control. */
function OptionSelect({ label, options, value, format = (each) => each, onChange }: OptionSelectProps) {
  if (!options.length) return null;
  if (options.length === 1) {
    return (
      <p className={styles.fixed}>
        <span>{label}</span>
        {format(value)}
      </p>
    );
  }
  return (
    <Select
      label={label}
      allowDeselect={false}
      data={options.map((each) => ({ value: each, label: format(each) }))}
      value={value}
      onChange={(next) => next && onChange(next)}
    />
  );
}
