import { useEffect, useState } from 'react';
import { accountAssets } from '../project/pictures/accountAssets.ts';
import styles from './ProjectPicture.module.css';

/** A list that flies by asks for no pictures. */
const LOOK_AFTER_MS = 80;

/** The first picture of a project; without one, a few sheets on a wall, laid out anew for every project. */
export function ProjectPicture({ seed, assetId }: { seed: string; assetId: string | null }) {
  const address = useStoredPicture(assetId);
  return (
    <span className={styles.picture}>
      {address ? <img src={address} alt="" draggable={false} decoding="async" /> : <Sheets seed={seed} />}
    </span>
  );
}

function useStoredPicture(assetId: string | null): string | null {
  const [loaded, setLoaded] = useState<{ assetId: string; address: string | null } | null>(null);
  useEffect(() => {
    if (!assetId) return;
    let isShown = true;
    const timer = setTimeout(async () => {
      const address = await accountAssets.loadAsset(assetId, 512).catch(() => null);
      if (isShown) setLoaded({ assetId, address });
    }, LOOK_AFTER_MS);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [assetId]);
  return loaded?.assetId === assetId ? (loaded?.address ?? null) : null;
}

const SHEETS = [
  { x: 14, y: 16, width: 34, height: 26 },
  { x: 54, y: 16, width: 24, height: 40 },
  { x: 14, y: 48, width: 20, height: 16 },
  { x: 40, y: 48, width: 8, height: 16 },
  { x: 84, y: 16, width: 10, height: 18 },
];

function Sheets({ seed }: { seed: string }) {
  let number = 7;
  for (const character of seed) number = (number * 31 + character.charCodeAt(0)) % 9973;
  const mirrored = number % 2 === 1;
  return (
    <svg viewBox="0 0 108 81" preserveAspectRatio="xMidYMid slice" aria-hidden="true">
      {SHEETS.map(({ x, y, width, height }, position) => {
        const shift = ((number >> position) % 3) * 3;
        return (
          <rect
            key={x + y}
            x={mirrored ? 108 - x - width : x}
            y={y + shift}
            width={width}
            height={height}
            rx={1.5}
            className={(number >> position) % 4 === 0 ? styles.filled : styles.sheet}
          />
        );
      })}
    </svg>
  );
}
