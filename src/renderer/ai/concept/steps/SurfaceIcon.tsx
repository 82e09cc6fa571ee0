/*
 * Draws a small icon of a room or a building with one face filled. Two constant drawings, on the
 * same 20 by 20 grid as the view box, hold a polygon for each surface and one path with the
 * outlines. The component picks the drawing by domain and paints the outlines after the face, so
 * they stay visible on top.
 */
import type { Domain, SurfaceId } from '../room/roomShape.ts';
import styles from './Steps.module.css';

/**
 * The corners appear in both the faces and the lines, so a corner must move in both.
 */
const ROOM: Drawing = {
  faces: {
    frontWall: '6,6 14,6 14,14 6,14',
    leftWall: '1,1 6,6 6,14 1,19',
    rightWall: '19,1 14,6 14,14 19,19',
    ceiling: '1,1 19,1 14,6 6,6',
    floor: '1,19 19,19 14,14 6,14',
  },
  lines: 'M1 1H19V19H1ZM6 6H14V14H6ZM1 1L6 6M19 1L14 6M1 19L6 14M19 19L14 14',
};
/** The sides of the building are unfolded. */
const BUILDING: Drawing = {
  faces: {
    frontWall: '6,7 14,7 14,15 6,15',
    leftWall: '1,9 6,7 6,15 1,15',
    rightWall: '19,9 14,7 14,15 19,15',
    ceiling: '6,7 14,7 12,3 8,3',
    floor: '1,15 19,15 19,19 1,19',
  },
  lines: 'M6 7H14V15H6ZM1 15V9L6 7M19 15V9L14 7M6 7L8 3H12L14 7M1 15H19V19H1Z',
};
interface Drawing {
  faces: Readonly<Record<SurfaceId, string>>;
  lines: string;
}

/** Draws a room from inside, or a building from outside, and fills one of its faces. */
export function SurfaceIcon({ domain, id, isFilled }: { domain: Domain; id: SurfaceId; isFilled: boolean }) {
  const { faces, lines } = domain === 'interior' ? ROOM : BUILDING;
  return (
    <svg className={styles.surfaceIcon} width={20} height={20} viewBox="0 0 20 20" data-filled={isFilled} aria-hidden>
      <polygon points={faces[id]} />
      <path d={lines} />
    </svg>
  );
}
