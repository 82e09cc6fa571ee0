/*
 * Shows one panorama with its name, and lets the user choose another or remove it, while the
 * parent stores the result through onChange.
 */
import { ImagePlus, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VrImageRef } from '../../../../shared/vr/model.ts';
import { IconButton } from '../../../ui/index.ts';
import { choosePanorama } from '../tour/importFiles.ts';
import { VrWorkflowThumbnail } from '../VrWorkflowThumbnail.tsx';
import styles from './SettingsPanel.module.css';

export interface ImageRowProps {
  name: string;
  image: VrImageRef | null | undefined;
  onChange: (image: VrImageRef | null) => void;
  /**
   * If false, the remove button is missing, so onChange never receives null.
   */
  canRemove?: boolean;
}

/** The panorama that a scene shows in one option set. */
export function ImageRow({ name, image, onChange, canRemove = true }: ImageRowProps) {
  const { t } = useTranslation('vrBuilder');
  // Blocks the button during a choice, so that a second one can't start before the first has
  // ended.
  const [isBusy, setBusy] = useState(false);
  const choose = async () => {
    setBusy(true);
    const chosen = await choosePanorama();
    setBusy(false);
    // Without a choice the present image stays. Passing the empty result on would look like a
    // removal.
    if (chosen) onChange(chosen);
  };
  return (
    <div className={styles.image}>
      <VrWorkflowThumbnail assetId={image?.thumbnail?.assetId} />
      <span>{name}</span>
      <span>
        <IconButton
          icon={ImagePlus}
          size="sm"
          label={t('image.choose', { name })}
          aria-busy={isBusy}
          disabled={isBusy}
          onClick={() => void choose()}
        />
        {canRemove && image?.assetId && (
          <IconButton icon={X} size="sm" label={t('image.remove', { name })} onClick={() => onChange(null)} />
        )}
      </span>
    </div>
  );
}
