import { useEffect, useState } from 'react';
import type { ProjectId } from '../../shared/ids.ts';
import { useOnlineRetry } from '../platform/useOnlineRetry.ts';
import { accountAssets, createAccountAssets } from '../project/pictures/accountAssets.ts';
import styles from './ProjectPicture.module.css';

/** Wait before loading, so that no images are requested while the user scrolls quickly. */
const LOOK_AFTER_MS = 80;

interface ProjectPictureProps {
  seed: string;
  assetId: string | null;
  /** The project with the image, which is needed if another user has added it. */
  boardId?: ProjectId;
}

/** The thumbnail of a project. Without an image, it shows a drawing that is different for each project. */
export function ProjectPicture({ seed, assetId, boardId }: ProjectPictureProps) {
  const address = useStoredPicture(assetId, boardId);
  return (
    <span className={styles.picture}>
      {address ? <img src={address} alt="" draggable={false} decoding="async" /> : <Sheets seed={seed} />}
    </span>
  );
}

function useStoredPicture(assetId: string | null, boardId: ProjectId | undefined): string | null {
  const [loaded, setLoaded] = useState<{ assetId: string; address: string | null } | null>(null);
  const attempt = useOnlineRetry(loaded?.address === null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => {
    if (!assetId) return;
    let isShown = true;
    const timer = setTimeout(async () => {
      const address = await loadPicture(assetId, boardId).catch(() => null);
      if (isShown) setLoaded({ assetId, address });
    }, LOOK_AFTER_MS);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [assetId, boardId, attempt]);
  return loaded?.assetId === assetId ? (loaded?.address ?? null) : null;
}

async function loadPicture(assetId: string, boardId: ProjectId | undefined): Promise<string | null> {
  const own = await accountAssets.loadAsset(assetId, 512);
  return own || !boardId ? own : createAccountAssets({ sharedBoardId: boardId }).loadAsset(assetId, 512);
}

/** The sheets of the drawings, as x, y, width and height on an area of 108 by 81. */
const WALLS = [
  [
    [14, 16, 34, 24],
    [54, 16, 22, 38],
    [14, 46, 14, 18],
    [34, 46, 14, 18],
    [82, 16, 12, 18],
  ],
  [
    [14, 14, 24, 36],
    [44, 14, 50, 22],
    [44, 42, 22, 24],
    [72, 42, 22, 14],
  ],
  [
    [20, 20, 20, 28],
    [46, 14, 20, 34],
    [72, 24, 16, 24],
    [46, 54, 42, 12],
  ],
  [
    [14, 22, 44, 36],
    [64, 14, 30, 18],
    [64, 38, 14, 28],
    [84, 38, 10, 14],
  ],
  [
    [14, 14, 14, 14],
    [34, 14, 26, 30],
    [14, 34, 14, 32],
    [34, 50, 26, 16],
    [66, 22, 28, 36],
  ],
] as const;

function Sheets({ seed }: { seed: string }) {
  let number = 7;
  for (const character of seed) number = (number * 31 + character.charCodeAt(0)) % 9973;
  const wall = WALLS[number % WALLS.length] ?? [];
  return (
    <svg viewBox="0 0 108 81" preserveAspectRatio="xMidYMid slice" aria-hidden="true">
      {wall.map(([x, y, width, height], position) => (
        <rect
          key={`${x} ${y}`}
          x={x}
          y={y}
          width={width}
          height={height}
          rx={1.5}
          className={position === number % 4 ? styles.filled : styles.sheet}
        />
      ))}
    </svg>
  );
}
