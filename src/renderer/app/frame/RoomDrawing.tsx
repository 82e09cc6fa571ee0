import styles from './RoomDrawing.module.css';

/** In meters: to the right of the center, above the floor, and away from the viewer. */
type Point = readonly [x: number, y: number, z: number];

const EYE_HEIGHT = 1.45;
const FOCAL_LENGTH = 600;
const VANISHING_POINT = { x: 380, y: 410 };

/** Half the width, the height, and the distances of the far wall and of the front edge. */
const ROOM = { half: 2.4, height: 2.75, far: 6.4, near: 1.1 };
const WINDOW = { from: 4.2, to: 5.9, sill: 0.8, lintel: 2.3 };
/** The offset of the sunlight on the floor for each meter of height. */
const SUN = { x: 1.05, z: -0.42 };

const project = ([x, y, z]: Point): string => {
  const right = VANISHING_POINT.x + (FOCAL_LENGTH * x) / z;
  const down = VANISHING_POINT.y - (FOCAL_LENGTH * (y - EYE_HEIGHT)) / z;
  return `${right.toFixed(1)} ${down.toFixed(1)}`;
};
const line = (...points: Point[]) => `M${points.map(project).join('L')}`;
const face = (...points: Point[]) => `${line(...points)}Z`;
const onFarWall = (left: number, bottom: number, width: number, height: number) => {
  const [right, top, z] = [left + width, bottom + height, ROOM.far - 0.01];
  return face([left, bottom, z], [right, bottom, z], [right, top, z], [left, top, z]);
};
const fallOnFloor = (z: number, height: number): Point => [-ROOM.half + height * SUN.x, 0, z + height * SUN.z];

const edges = [-ROOM.half, ROOM.half].flatMap((x) => [
  line([x, 0, ROOM.near], [x, 0, ROOM.far], [x, ROOM.height, ROOM.far], [x, ROOM.height, ROOM.near]),
  line([-ROOM.half, x < 0 ? 0 : ROOM.height, ROOM.far], [ROOM.half, x < 0 ? 0 : ROOM.height, ROOM.far]),
]);
const boards = Array.from({ length: 15 }, (_, board) => -ROOM.half + 0.3 * (board + 1)).map((x) =>
  line([x, 0, ROOM.near], [x, 0, ROOM.far]),
);

const { from, to, sill, lintel } = WINDOW;
const pane = (start: number, end: number) =>
  face([-ROOM.half, sill, start], [-ROOM.half, sill, end], [-ROOM.half, lintel, end], [-ROOM.half, lintel, start]);
const sunlight = (start: number, end: number) =>
  face(fallOnFloor(start, sill), fallOnFloor(end, sill), fallOnFloor(end, lintel), fallOnFloor(start, lintel));
const middle = (from + to) / 2;
const panes = [pane(from, middle - 0.04), pane(middle + 0.04, to)];
const sunlights = [sunlight(from, middle - 0.04), sunlight(middle + 0.04, to)];

const TABLE = { left: -0.4, right: 1.35, front: 4, back: 4.8, top: 0.74 };
const tableTop = face(
  [TABLE.left, TABLE.top, TABLE.front],
  [TABLE.right, TABLE.top, TABLE.front],
  [TABLE.right, TABLE.top, TABLE.back],
  [TABLE.left, TABLE.top, TABLE.back],
);
const tableLegs = [TABLE.left + 0.05, TABLE.right - 0.05].flatMap((x) =>
  [TABLE.back - 0.05, TABLE.front + 0.05].map((z) => line([x, TABLE.top, z], [x, 0, z])),
);

const LAMP = { x: 0.5, z: 4.4, cord: 1.95, rim: 1.74, radius: 0.24 };
const lampCord = line([LAMP.x, ROOM.height, LAMP.z], [LAMP.x, LAMP.cord, LAMP.z]);
const lampShade = face(
  [LAMP.x - 0.05, LAMP.cord, LAMP.z],
  [LAMP.x + 0.05, LAMP.cord, LAMP.z],
  [LAMP.x + LAMP.radius, LAMP.rim, LAMP.z],
  [LAMP.x - LAMP.radius, LAMP.rim, LAMP.z],
);

/** Material samples on the far wall, the only colored part. */
const SAMPLES = [
  { shape: onFarWall(-1.55, 1.5, 0.62, 0.78), color: '#b9a78a' },
  { shape: onFarWall(-0.87, 1.84, 0.5, 0.44), color: '#7d8b78' },
  { shape: onFarWall(-0.87, 1.3, 0.5, 0.48), color: '#a4583f' },
  { shape: onFarWall(-0.31, 1.5, 0.36, 0.78), color: '#54483c' },
  { shape: onFarWall(-1.55, 1.12, 0.62, 0.32), color: '#d8d0c2' },
];

/** The illustration on the sign-in screen, an empty room in perspective. */
export function RoomDrawing() {
  return (
    <svg className={styles.drawing} viewBox="0 0 720 800" preserveAspectRatio="xMidYMid slice" aria-hidden="true">
      <path className={styles.sun} d={sunlights.join('')} />
      <path className={styles.faint} d={boards.join('')} />
      <path className={styles.glass} d={panes.join('')} />
      <path className={styles.line} d={edges.join('')} />
      {SAMPLES.map(({ shape, color }) => (
        <path key={shape} d={shape} fill={color} />
      ))}
      <path className={styles.line} d={tableLegs.join('')} />
      <path className={styles.solid} d={tableTop} />
      <path className={styles.line} d={lampCord} />
      <path className={styles.solid} d={lampShade} />
    </svg>
  );
}
