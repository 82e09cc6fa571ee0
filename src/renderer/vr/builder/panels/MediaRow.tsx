/*
 * Lets the user choose or remove one image, video or audio file, with the present file name on the
 * button, and hands the new reference or null to the parent.
 */
import { Upload, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VrAssetRef, VrMediaAssetRef } from '../../../../shared/vr/model.ts';
import { Button, IconButton } from '../../../ui/index.ts';
import { chooseMedia } from '../tour/importFiles.ts';
import styles from './SettingsPanel.module.css';

export interface MediaRowProps {
  kind: 'image' | 'video' | 'audio';
  media: VrAssetRef | null | undefined;
  onChange: (media: VrMediaAssetRef | null) => void;
}

export function MediaRow({ kind, media, onChange }: MediaRowProps) {
  const { t } = useTranslation('vrBuilder');
  const [isBusy, setBusy] = useState(false);
  const choose = async () => {
    setBusy(true);
    const chosen = await chooseMedia(kind);
    setBusy(false);
    // The present file stays if nothing was chosen. Null is sent only by the remove button.
    if (!chosen) return;
    // Copies just the fields of a media reference. A missing mimeType becomes null, while an empty
    // ext or extension is left out altogether.
    const { assetId, fileName, width, height, mimeType = null, ext, extension } = chosen.asset;
    onChange({ assetId, fileName, width, height, mimeType, ...(ext && { ext }), ...(extension && { extension }) });
  };
  return (
    <div className={styles.row}>
      <Button icon={Upload} size="sm" busy={isBusy} onClick={() => void choose()}>
        {media?.fileName ?? t(`media.${kind}`)}
      </Button>
      {media?.assetId && <IconButton icon={X} size="sm" label={t('media.remove')} onClick={() => onChange(null)} />}
    </div>
  );
}
