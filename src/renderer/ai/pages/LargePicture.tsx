/*
 * Loads a stored picture and shows it with optional actions below. Nothing appears while there is
 * no answer yet, and a message appears if the picture can't be found.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { Message } from '../../ui/index.ts';
import { useLoadedAsset } from '../kit/viewer/useLoadedAsset.ts';
import styles from './LargePicture.module.css';

interface LargePictureProps {
  assets: Pick<BoardAssets, 'loadAsset'>;
  assetId: string;
  /** The actions for the picture. */
  children?: ReactNode;
}

export function LargePicture({ assets, assetId, children }: LargePictureProps) {
  const { t } = useTranslation('tools');
  // Null already means that there is nothing to show yet, so an asset without an address needs a
  // value of its own. Otherwise the page would stay blank instead of showing the message.
  const address = useLoadedAsset(assets, assetId, async (id) => (await assets.loadAsset(id, 2048)) ?? 'missing');
  if (address === null) return null;
  if (address === 'missing') return <Message title={t('ai.sourceMissing')} />;
  return (
    <>
      <img className={styles.picture} src={address} alt="" />
      {children && <div className={styles.actions}>{children}</div>}
    </>
  );
}
