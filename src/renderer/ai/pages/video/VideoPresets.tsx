import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PresetSummary } from '../../../../shared/presets/presetCatalog.ts';
import { PresetCard } from '../../kit/presets/PresetCard.tsx';
import { PresetDialog } from '../../kit/presets/PresetDialog.tsx';
import { usePresetGroups } from '../../kit/presets/presetGroups.ts';
import styles from './VideoPage.module.css';

/** Shows the motions of the catalog. They are hidden offline, because the buttons are sufficient. */
export function VideoPresets({ onChoose }: { onChoose: (prompt: string) => void }) {
  const { t } = useTranslation('video');
  const [loaded] = usePresetGroups('video');
  const [open, setOpen] = useState<PresetSummary | null>(null);
  const presets = loaded.status === 'ready' ? loaded.value.flatMap((group) => group.presets) : [];
  if (!presets.length) return null;
  return (
    <section className={styles.presets} aria-label={t('presets')}>
      <h2>{t('presets')}</h2>
      {presets.map((preset) => (
        <PresetCard key={preset.id} preset={preset} onChoose={() => setOpen(preset)} />
      ))}
      {open && (
        <PresetDialog preset={open} onApply={({ promptText }) => onChoose(promptText)} onClose={() => setOpen(null)} />
      )}
    </section>
  );
}
