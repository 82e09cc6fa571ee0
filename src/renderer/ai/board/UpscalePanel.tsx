import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { calculateUpscaleOptions } from '../../../shared/ai/upscalePolicy.ts';
import type { Size } from '../../../shared/board/model.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import type { ActionSettingsProps } from '../../board/toolbar/actionSettings.ts';
import styles from './panels.module.css';
import { measurePicture, storedSizeOf } from './pictureFacts.ts';
import { runTool } from './runTool.ts';
import { shownSize } from './shownPicture.ts';

/** The sizes that make sense for this picture. */
export function UpscalePanel({ item, close }: ActionSettingsProps) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const { assets } = canvas;
  const { node } = item;
  const assetId = String(pictureOf(node).assetId);
  const [stored, setStored] = useState<Size | 'missing' | null>(() => storedSizeOf(node));
  useEffect(() => {
    let isCurrent = true;
    if (stored) return;
    void assets
      .loadAsset(assetId, 4096)
      .then((address) => measurePicture(address ?? ''))
      .catch(() => 'missing' as const)
      .then((measured) => isCurrent && setStored(measured));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, stored]);

  if (stored === 'missing') return <p className={styles.note}>{t('ai.sourceMissing')}</p>;
  const size = stored && shownSize(node, stored);
  const { visibleOptions, hiddenOptions } = calculateUpscaleOptions(size);
  return (
    <div className={styles.panel} data-own-pointer>
      <header className={styles.heading}>
        <h3>{t('ai.upscale')}</h3>
        {size && <span>{sizeText(size)}</span>}
      </header>
      {!size && <div className={styles.loading} role="status" aria-label={t('ai.measuring')} />}
      {size &&
        visibleOptions.map(({ id, output }) => (
          <button
            key={id}
            type="button"
            className={styles.option}
            onClick={() => {
              close();
              runTool(canvas, item, 'upscale', { optionId: id, width: size.width, height: size.height });
            }}
          >
            <span>{t(`ai.upscaleOptions.${id}`)}</span>
            <span>{sizeText(output)}</span>
          </button>
        ))}
      {size && hiddenOptions.length > 0 && <p className={styles.note}>{t('ai.largeEnough')}</p>}
    </div>
  );
}

function sizeText({ width, height }: Size): string {
  return `${width.toLocaleString()} × ${height.toLocaleString()}`;
}
