import { Expand, ImageOff } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { PresetSummary, Translations } from '../../../../shared/presets/presetCatalog.ts';
import { i18n } from '../../../locales/index.ts';
import styles from './Presets.module.css';

interface PresetCardProps {
  preset: PresetSummary;
  isChosen?: boolean;
  onChoose: () => void;
  /** Called to show the preset in full size, with its source picture. */
  onExpand?: () => void;
}

export function PresetCard({ preset, isChosen, onChoose, onExpand }: PresetCardProps) {
  const { t } = useTranslation('aiTools');
  const title = titleOf(preset);
  return (
    <div className={styles.card}>
      <button type="button" className={styles.choice} aria-pressed={isChosen} onClick={onChoose}>
        <PresetPicture address={preset.previewUrl} />
        <span>{title}</span>
      </button>
      {onExpand && (
        <button
          type="button"
          className={styles.expand}
          aria-label={t('presets.expand', { title })}
          title={t('presets.expand', { title })}
          onClick={onExpand}
        >
          <Expand size={14} strokeWidth={1.8} aria-hidden />
        </button>
      )}
    </div>
  );
}

export function PresetPicture({ address }: { address: string | null | undefined }) {
  return (
    <span className={styles.picture}>
      {address ? (
        <img src={address} alt="" draggable={false} loading="lazy" />
      ) : (
        <ImageOff size={18} strokeWidth={1.4} aria-hidden />
      )}
    </span>
  );
}

/** Returns the title in the language of the window if the preset has one. */
export function titleOf({ title, titleI18n }: Pick<PresetSummary, 'title' | 'titleI18n'>): string {
  return translated(titleI18n, title) || i18n.t('video:presetPicker.untitledPreset');
}

export function translated(texts: Translations | null, otherwise: string): string {
  return texts?.[i18n.language === 'ko' ? 'ko' : 'en'] ?? otherwise;
}
