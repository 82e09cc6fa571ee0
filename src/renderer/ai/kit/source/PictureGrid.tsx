import { type ReactNode, useEffect, useState } from 'react';
import type { NodePicture } from '../../../board/nodes/picture/pictureOf.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { readTurnedPicture } from '../viewer/readTurnedPicture.ts';
import styles from './Source.module.css';

export interface GridPicture {
  key: string;
  name: string;
  picture: ReactNode;
  pick: () => void;
}

interface PictureGridProps {
  pictures: readonly GridPicture[];
  /** Shows the names below the pictures, for items that look alike. */
  hasNames?: boolean;
}

export function PictureGrid({ pictures, hasNames }: PictureGridProps) {
  return (
    <ul className={styles.grid}>
      {pictures.map(({ key, name, picture, pick }) => (
        <li key={key}>
          {/* A click on the name also selects the picture. */}
          <label>
            <button type="button" aria-label={name} title={name} onClick={pick}>
              {picture}
            </button>
            {hasNames && <small aria-hidden>{name}</small>}
          </label>
        </li>
      ))}
    </ul>
  );
}

interface ThumbnailProps {
  assets: Pick<ReadableAssets, 'loadAsset'>;
  assetId: string;
  /** The number of clockwise quarter turns, for pictures that are rotated on their board. */
  turns?: NodePicture['turns'];
}

/** Shows a thumbnail, or nothing while it is loading or if it no longer exists. */
export function Thumbnail({ assets, assetId, turns = 0 }: ThumbnailProps) {
  const [loaded, setLoaded] = useState<{ assetId: string; address: string | null } | null>(null);
  useEffect(() => {
    let isCurrent = true;
    readTurnedPicture(assets, assetId, 512, turns).then(
      (address) => isCurrent && setLoaded({ assetId, address }),
      (error) => console.warn('[ai] a small picture is missing:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, turns]);
  // Otherwise, a tool would show the picture that was selected before, and the user would pay for the wrong one.
  const address = loaded?.assetId === assetId ? loaded.address : null;
  return address ? <img src={address} alt="" draggable={false} /> : null;
}
