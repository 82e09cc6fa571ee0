import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { calculateUpscaleOptions } from '../../../shared/ai/upscalePolicy.ts';
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { UpscaleSettings } from '../tools/upscale.ts';
import styles from './panels.module.css';
import { measurePicture, storedSizeOf } from './pictureFacts.ts';

interface UpscalePanelProps {
  node: BoardNode;
  assetId: string;
  onRun: (settings: UpscaleSettings) => void;
}

/** The sizes that make sense for this picture. */
export function UpscalePanel({ node, assetId, onRun }: UpscalePanelProps) {
  const { t } = useTranslation('tools');
  const { assets } = useCanvas();
  const [size, setSize] = useState<Size | 'missing' | null>(() => storedSizeOf(node));
  useEffect(() => {
    let isCurrent = true;
    if (size) return;
    void assets
      .loadAsset(assetId, 4096)
      .then((address) => measurePicture(address ?? ''))
      .catch(() => 'missing' as const)
      .then((measured) => isCurrent && setSize(measured));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, size]);

  if (size === 'missing') return <p className={styles.note}>{t('ai.sourceMissing')}</p>;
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
            onClick={() => onRun({ optionId: id, width: size.width, height: size.height })}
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
