import { type ReactNode, useEffect, useState } from 'react';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import styles from './Source.module.css';

export interface GridPicture {
  key: string;
  name: string;
  picture: ReactNode;
  pick: () => void;
}

export function PictureGrid({ pictures }: { pictures: readonly GridPicture[] }) {
  return (
    <ul className={styles.grid}>
      {pictures.map(({ key, name, picture, pick }) => (
        <li key={key}>
          <button type="button" aria-label={name} title={name} onClick={pick}>
            {picture}
          </button>
        </li>
      ))}
    </ul>
  );
}

/** A small copy; an empty frame while it is loading and if it is gone. `turns` are quarter turns to the right. */
export function Thumbnail({ assets, assetId, turns = 0 }: ThumbnailProps) {
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    assets.loadAsset(assetId, 512).then(
      (loaded) => isCurrent && setAddress(loaded),
      (error) => console.warn('[ai] a small picture is missing:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId]);
  return address ? (
    <img src={address} alt="" draggable={false} style={turns ? { rotate: `${turns * 90}deg` } : undefined} />
  ) : null;
}

interface ThumbnailProps {
  assets: Pick<ReadableAssets, 'loadAsset'>;
  assetId: string;
  turns?: number;
}
