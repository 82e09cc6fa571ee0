import type { SurfaceId } from '../room/roomShape.ts';
import styles from './Steps.module.css';

const FACES: Readonly<Record<SurfaceId, string>> = {
  frontWall: '6,6 14,6 14,14 6,14',
  leftWall: '1,1 6,6 6,14 1,19',
  rightWall: '19,1 14,6 14,14 19,19',
  ceiling: '1,1 19,1 14,6 6,6',
  floor: '1,19 19,19 14,14 6,14',
};

/** A room seen from inside, with one of its faces filled. */
export function SurfaceIcon({ id, isFilled }: { id: SurfaceId; isFilled: boolean }) {
  return (
    <svg className={styles.surfaceIcon} width={20} height={20} viewBox="0 0 20 20" data-filled={isFilled} aria-hidden>
      <polygon points={FACES[id]} />
      <path d="M1 1H19V19H1ZM6 6H14V14H6ZM1 1L6 6M19 1L14 6M1 19L6 14M19 19L14 14" />
    </svg>
  );
}
