import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PresetSummary } from '../../../../shared/presets/presetCatalog.ts';
import { Message } from '../../../ui/index.ts';
import { PresetCard } from '../../kit/presets/PresetCard.tsx';
import { PresetDialog } from '../../kit/presets/PresetDialog.tsx';
import { usePresetGroups } from '../../kit/presets/presetGroups.ts';
import styles from './TextToImagePage.module.css';

/** Example prompts, shown until there is a first result. */
export function CreatePresets({ onChoose }: { onChoose: (prompt: string) => void }) {
  const { t } = useTranslation('textToImage');
  const [loaded] = usePresetGroups('imgCreate');
  const [open, setOpen] = useState<PresetSummary | null>(null);
  const presets = loaded.status === 'ready' ? loaded.value.flatMap((group) => group.presets) : [];
  return (
    <div className={styles.empty}>
      <Message icon={Sparkles} title={t('canvasEmpty')} detail={t('canvasEmptyDetail')} />
      {presets.length > 0 && (
        <section aria-label={t('presets')}>
          <h2>{t('presets')}</h2>
          <div className={styles.presets}>
            {presets.map((preset) => (
              <PresetCard key={preset.id} preset={preset} onChoose={() => setOpen(preset)} />
            ))}
          </div>
        </section>
      )}
      {open && (
        <PresetDialog preset={open} onApply={({ promptText }) => onChoose(promptText)} onClose={() => setOpen(null)} />
      )}
    </div>
  );
}
