import { type CSSProperties, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { Message } from '../../ui/index.ts';
import styles from './Stage.module.css';
import { closeStage } from './stage.ts';
import { useStagePicture } from './useStagePicture.ts';

/** The source under the result, parted by a line that the hand moves. */
export function CompareStage({ beforeAssetId, afterAssetId }: { beforeAssetId: string; afterAssetId: string }) {
  const { t } = useTranslation('tools');
  const [share, setShare] = useState(50);
  const [before, after] = [useStagePicture(beforeAssetId), useStagePicture(afterAssetId)];
  if (before === 'missing' || after === 'missing') {
    return (
      <StageFrame onClose={closeStage} title={t('ai.compare')}>
        <Message title={t('ai.sourceMissing')} />
      </StageFrame>
    );
  }
  return (
    <StageFrame onClose={closeStage} title={t('ai.compare')}>
      {before && after && (
        <div
          className={styles.fitted}
          style={{ '--ratio': after.naturalWidth / after.naturalHeight, '--share': `${share}%` } as CSSProperties}
        >
          <img src={before.src} alt={t('common.source')} draggable={false} />
          <img className={styles.after} src={after.src} alt={t('common.result')} draggable={false} />
          <input
            ref={(range) => range?.focus({ preventScroll: true })}
            className={styles.range}
            type="range"
            min={0}
            max={100}
            step={0.5}
            value={share}
            aria-label={t('ai.compare')}
            onChange={({ currentTarget }) => setShare(Number(currentTarget.value))}
          />
          <span className={styles.divider} />
          <span className={styles.side}>{t('common.source')}</span>
          <span className={styles.side} data-right>
            {t('common.result')}
          </span>
        </div>
      )}
    </StageFrame>
  );
}
