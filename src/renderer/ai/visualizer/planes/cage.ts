/**
 * The cage that the user adjusts to a room. It consists of the back wall, and the edges from its corners towards the
 * camera. All of these edges lead to the vanishing point.
 */
import type { Point } from '../../../../shared/board/model.ts';
import { CAGE_POINT_KEYS, type CagePointKey, type PlaneId, type RoomCage } from '../../../../shared/vision/roomCage.ts';
import type { Quad } from '../../retouch/perspective/geometry.ts';
import { cageFaces } from '../../vision/roomCage.ts';

export const WALL_CORNERS = ['backTopLeft', 'backTopRight', 'backBottomRight', 'backBottomLeft'] as const;
export type WallCorner = (typeof WALL_CORNERS)[number];

const NEXT_CORNER = {
  backTopLeft: 'backTopRight',
  backTopRight: 'backBottomRight',
  backBottomRight: 'backBottomLeft',
  backBottomLeft: 'backTopLeft',
} as const satisfies Record<WallCorner, WallCorner>;

/** The near end of the edge that starts at each corner of the back wall. */
export const GUIDE_OF = {
  backTopLeft: 'leftTop',
  backTopRight: 'rightTop',
  backBottomRight: 'rightBottom',
  backBottomLeft: 'leftBottom',
} as const satisfies Record<WallCorner, CagePointKey>;

export type CageGuide = (typeof GUIDE_OF)[WallCorner] | 'vanishingPoint';
export type CageEdge = 'top' | 'right' | 'bottom' | 'left';

export type CageTarget =
  | { type: 'guide'; name: CageGuide }
  | { type: 'corner'; name: WallCorner }
  | { type: 'edge'; name: CageEdge }
  /** Moves the whole back wall. */
  | { type: 'move' };

export interface CageDrag {
  target: CageTarget;
  cage: RoomCage;
  /** The start of the drag, as shares of the picture. */
  start: Point;
  /** If true, only this corner moves, for a back wall that is photographed at an angle. */
  isFree?: boolean;
}

const EDGE_CORNERS: Readonly<Record<CageEdge, readonly WallCorner[]>> = {
  top: ['backTopLeft', 'backTopRight'],
  right: ['backTopRight', 'backBottomRight'],
  bottom: ['backBottomRight', 'backBottomLeft'],
  left: ['backBottomLeft', 'backTopLeft'],
};

/** The minimum width and height of the back wall. */
const LEAST_WALL = 0.02;
const REACH = { min: -2, max: 3 };

/** Returns the unchanged cage if the new position would not result in a valid room. */
export function dragPerspectiveCage({ target, cage, start, isFree }: CageDrag, point: Point): RoomCage {
  const delta = { x: point.x - start.x, y: point.y - start.y };
  const vanishingPoint = vanishingPointOf(cage);
  if (target.type === 'guide') {
    if (target.name === 'vanishingPoint') return withGuides(cage, pointInWall(cage, point));
    return { ...cage, [target.name]: limited(point) };
  }
  const shifts = new Map<WallCorner, Point>();
  if (target.type === 'move') for (const corner of WALL_CORNERS) shifts.set(corner, delta);
  if (target.type === 'edge') {
    const isLevel = target.name === 'top' || target.name === 'bottom';
    const shift = isLevel ? { x: 0, y: delta.y } : { x: delta.x, y: 0 };
    for (const corner of EDGE_CORNERS[target.name]) shifts.set(corner, shift);
  }
  if (target.type === 'corner') {
    shifts.set(target.name, delta);
    if (!isFree) {
      const isTop = target.name === 'backTopLeft' || target.name === 'backTopRight';
      const isLeft = target.name === 'backTopLeft' || target.name === 'backBottomLeft';
      // The neighboring corners move as well, so that a vertical wall stays vertical.
      shifts.set(cornerAt(isTop, !isLeft), { x: 0, y: delta.y });
      shifts.set(cornerAt(!isTop, isLeft), { x: delta.x, y: 0 });
    }
  }
  const moved = { ...cage };
  for (const [corner, shift] of shifts) {
    moved[corner] = limited({ x: cage[corner].x + shift.x, y: cage[corner].y + shift.y });
  }
  if (!isRoom(moved)) return cage;
  // The vanishing point keeps its position, unless the wall pushes it along.
  return withGuides(moved, pointInWall(moved, vanishingPoint));
}

function cornerAt(isTop: boolean, isLeft: boolean): WallCorner {
  if (isTop) return isLeft ? 'backTopLeft' : 'backTopRight';
  return isLeft ? 'backBottomLeft' : 'backBottomRight';
}

function isRoom({ backTopLeft, backTopRight, backBottomRight, backBottomLeft }: RoomCage): boolean {
  return (
    Math.min(backTopRight.x - backTopLeft.x, backBottomRight.x - backBottomLeft.x) > LEAST_WALL &&
    Math.min(backBottomLeft.y - backTopLeft.y, backBottomRight.y - backTopRight.y) > LEAST_WALL
  );
}

/**
 * Returns the closest point on the back wall. The vanishing point must be there, because the camera is inside the room.
 * Otherwise, a side wall would cover the back wall.
 */
function pointInWall(cage: RoomCage, { x, y }: Point): Point {
  const inside = { x, y };
  // The second round is for slanted walls, where one edge can push the point back over another one.
  for (const corner of [...WALL_CORNERS, ...WALL_CORNERS]) {
    const [from, to] = [cage[corner], cage[NEXT_CORNER[corner]]];
    const length = Math.hypot(to.x - from.x, to.y - from.y);
    const inwards = { x: (from.y - to.y) / length, y: (to.x - from.x) / length };
    const distance = (inside.x - from.x) * inwards.x + (inside.y - from.y) * inwards.y;
    const missing = Math.max(0, LEAST_WALL / 2 - distance);
    inside.x += inwards.x * missing;
    inside.y += inwards.y * missing;
  }
  return inside;
}

function limited({ x, y }: Point): Point {
  const limit = (value: number) => Math.min(REACH.max, Math.max(REACH.min, value));
  return { x: limit(x), y: limit(y) };
}

/** Directs all edges to this point. They end at the border of the picture, where the user can grab them. */
export function withGuides(cage: RoomCage, vanishingPoint: Point): RoomCage {
  const next = { ...cage };
  for (const corner of WALL_CORNERS) next[GUIDE_OF[corner]] = guideEnd(cage[corner], vanishingPoint);
  return next;
}

function guideEnd(corner: Point, from: Point): Point {
  const direction = { x: corner.x - from.x, y: corner.y - from.y };
  const steps = [
    direction.x > 0 ? (1 - corner.x) / direction.x : -corner.x / direction.x,
    direction.y > 0 ? (1 - corner.y) / direction.y : -corner.y / direction.y,
  ].filter((step) => Number.isFinite(step) && step > 0);
  // Corners outside the picture keep a short edge.
  const step = steps.length ? Math.min(...steps) : 0.2;
  return { x: corner.x + direction.x * step, y: corner.y + direction.y * step };
}

/** Returns the point that is closest to all four edges. */
export function vanishingPointOf(cage: RoomCage): Point {
  let [xx, xy, yy, bx, by] = [0, 0, 0, 0, 0];
  for (const corner of WALL_CORNERS) {
    const [from, to] = [cage[corner], cage[GUIDE_OF[corner]]];
    const length = Math.hypot(to.x - from.x, to.y - from.y) || 1;
    const [nx, ny] = [-(to.y - from.y) / length, (to.x - from.x) / length];
    const offset = nx * from.x + ny * from.y;
    xx += nx * nx;
    xy += nx * ny;
    yy += ny * ny;
    bx += nx * offset;
    by += ny * offset;
  }
  const determinant = xx * yy - xy * xy;
  if (determinant < 1e-9) return { x: 0.5, y: 0.5 };
  return { x: (yy * bx - xy * by) / determinant, y: (xx * by - xy * bx) / determinant };
}

/** For each plane: its two corners at the back wall, in the order of the face, and the pairs of opposite wall edges. */
const FACE_BACK = { floor: [0, 1], ceiling: [3, 2], left: [1, 2], right: [0, 3] } as const;

/**
 * Returns the faces as rectangles in space, in the corner order of `cageFaces`. The near ends have different depths,
 * because the user adjusts each edge separately. A material between these ends would be skewed.
 */
export function planeQuads(cage: RoomCage): Readonly<Record<PlaneId, Quad>> {
  const faces = cageFaces(cage);
  const [topLeft, topRight, bottomRight, bottomLeft] = faces.front;
  const quadOf = (id: keyof typeof FACE_BACK): Quad => {
    const face = faces[id];
    const [one, other] = FACE_BACK[id];
    // The near ends that belong together are 0 and 3, and 1 and 2, for the floor and the ceiling. For walls, they are 0
    // and 1, and 2 and 3.
    const isLevel = id === 'floor' || id === 'ceiling';
    const nearOf = (index: number) => (isLevel ? 3 - index : ([1, 0, 3, 2][index] ?? 0));
    const parallel = isLevel
      ? { from: [topLeft, topRight] as const, to: [bottomLeft, bottomRight] as const }
      : { from: [topLeft, bottomLeft] as const, to: [topRight, bottomRight] as const };
    const near = face[nearOf(one)] as Point;
    const direction = directionTo(near, parallel.from, parallel.to);
    const opposite = crossingOf(near, direction, face[other], minus(face[nearOf(other)] as Point, face[other]));
    const quad = [...face] as [Point, Point, Point, Point];
    if (opposite) quad[nearOf(other)] = opposite;
    return quad;
  };
  return {
    front: faces.front,
    floor: quadOf('floor'),
    ceiling: quadOf('ceiling'),
    left: quadOf('left'),
    right: quadOf('right'),
  };
}

/**
 * Returns the direction of edges that are parallel in the room: towards the point where two of them meet in the
 * picture.
 */
function directionTo(from: Point, one: readonly [Point, Point], other: readonly [Point, Point]): Point {
  const along = minus(one[1], one[0]);
  const meeting = crossingOf(one[0], along, other[0], minus(other[1], other[0]));
  return meeting && Math.hypot(meeting.x, meeting.y) < 1e4 ? minus(meeting, from) : along;
}

function crossingOf(one: Point, along: Point, other: Point, otherAlong: Point): Point | null {
  const cross = along.x * otherAlong.y - along.y * otherAlong.x;
  if (Math.abs(cross) < 1e-9) return null;
  const offset = minus(other, one);
  const step = (offset.x * otherAlong.y - offset.y * otherAlong.x) / cross;
  return { x: one.x + along.x * step, y: one.y + along.y * step };
}

function minus(one: Point, other: Point): Point {
  return { x: one.x - other.x, y: one.y - other.y };
}

/** Returns null if a point is missing or invalid. */
export function readCage(value: unknown): RoomCage | null {
  const points = value as Partial<Record<CagePointKey, Partial<Point> | undefined>> | null | undefined;
  const isPoint = (key: CagePointKey) => Number.isFinite(points?.[key]?.x) && Number.isFinite(points?.[key]?.y);
  return points && CAGE_POINT_KEYS.every(isPoint) ? (points as RoomCage) : null;
}
