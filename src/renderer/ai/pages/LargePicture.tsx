import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { useOnlineRetry } from '../../platform/useOnlineRetry.ts';
import { Message } from '../../ui/index.ts';
import styles from './LargePicture.module.css';

interface LargePictureProps {
  assets: Pick<BoardAssets, 'loadAsset'>;
  assetId: string;
  /** The actions for the picture. */
  children?: ReactNode;
}

export function LargePicture({ assets, assetId, children }: LargePictureProps) {
  const { t } = useTranslation('tools');
  const [shown, setShown] = useState<{ assetId: string; address: string | null } | null>(null);
  const attempt = useOnlineRetry(shown?.address === null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => {
    let isCurrent = true;
    void assets
      .loadAsset(assetId, 2048)
      .catch(() => null)
      .then((address) => isCurrent && setShown({ assetId, address }));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, attempt]);
  if (shown?.assetId !== assetId) return null;
  if (!shown.address) return <Message title={t('ai.sourceMissing')} />;
  return (
    <>
      <img className={styles.picture} src={shown.address} alt="" />
      {children && <div className={styles.actions}>{children}</div>}
    </>
  );
}
