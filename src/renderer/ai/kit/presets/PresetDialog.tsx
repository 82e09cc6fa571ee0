import { useTranslation } from 'react-i18next';
import type { PresetDetail, PresetSummary } from '../../../../shared/presets/presetCatalog.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { Button, Dialog, Message, Skeleton } from '../../../ui/index.ts';
import { loadImage } from '../../board/pictureFacts.ts';
import { CompareView, comparedPicture } from '../viewer/CompareView.tsx';
import { titleOf, translated } from './PresetCard.tsx';
import styles from './Presets.module.css';
import { readPreset } from './presetGroups.ts';

interface PresetDialogProps {
  preset: PresetSummary;
  /** True if the tool already uses this preset. */
  isApplied?: boolean;
  onApply: (preset: PresetDetail) => void;
  onClose: () => void;
}

/** Shows one preset with the picture before and after, its description, and a button to apply it. */
export function PresetDialog({ preset, isApplied = false, onApply, onClose }: PresetDialogProps) {
  const { t } = useTranslation('aiTools');
  const [detail, retry] = useLoaded(() => readPreset(preset.id));
  const category = translated(preset.category.nameI18n, preset.category.name);
  const apply = (whole: PresetDetail) => {
    onApply(whole);
    onClose();
  };
  return (
    <Dialog
      open
      onClose={onClose}
      title={titleOf(preset)}
      width={760}
      actions={
        detail.status === 'ready' && (
          <Button variant="primary" disabled={isApplied} onClick={() => apply(detail.value)}>
            {t(isApplied ? 'presets.applied' : 'presets.apply')}
          </Button>
        )
      }
    >
      <div className={styles.large}>
        <PresetPictures preset={preset} />
      </div>
      <div className={styles.words}>
        <small>{category}</small>
        {detail.status === 'loading' && <Skeleton height={32} />}
        {detail.status === 'failed' && (
          <Message title={t('presets.failed')}>
            <Button onClick={() => void retry()}>{t('result.again')}</Button>
          </Message>
        )}
        {detail.status === 'ready' && (
          <p>
            {translated(detail.value.descriptionI18n, detail.value.description ?? '') ||
              translated(detail.value.promptNoteI18n, detail.value.promptNote ?? '') ||
              detail.value.promptText}
          </p>
        )}
      </div>
    </Dialog>
  );
}

function PresetPictures({ preset: { previewUrl, sourceAssetId } }: { preset: PresetSummary }) {
  const { t } = useTranslation('aiTools');
  const [pictures] = useLoaded(async () => ({
    after: previewUrl ? await loadImage(previewUrl) : null,
    before: sourceAssetId ? await loadImage(sourceAssetId).catch(() => null) : null,
  }));
  if (pictures.status === 'loading') return <Skeleton width="100%" height="100%" />;
  const { after = null, before = null } = pictures.status === 'ready' ? pictures.value : {};
  if (!after) return <Message title={t('presets.noPicture')} />;
  return <CompareView before={before && comparedPicture(before)} after={comparedPicture(after)} />;
}
