/** The box that represents a room, calculated from its vanishing point or from its measured floor. */
import type { Point } from '../../../shared/board/model.ts';
import { clampNumber } from '../../../shared/records/numbers.ts';
import type { PlaneId, RoomCage } from '../../../shared/vision/roomCage.ts';

/** The position of the back wall between the vanishing point (0) and the edges of the picture (1). */
const BACK_WALL_SHARE = 0.45;
/** The minimum distance of the vanishing point from the edges of the picture. The side walls need this space. */
const MARGIN = 0.08;

/**
 * All edges along the depth lead to the vanishing point. The position of the back wall is unknown, so the user has to
 * adjust it.
 */
export function cageFromVanishingPoint({ x, y }: Point): RoomCage {
  const center = { x: clampNumber(x, MARGIN, 1 - MARGIN), y: clampNumber(y, MARGIN, 1 - MARGIN) };
  const near = (cornerX: number, cornerY: number): Point => ({ x: cornerX, y: cornerY });
  const back = (cornerX: number, cornerY: number): Point => ({
    x: center.x + (cornerX - center.x) * BACK_WALL_SHARE,
    y: center.y + (cornerY - center.y) * BACK_WALL_SHARE,
  });
  return {
    leftTop: near(0, 0),
    backTopLeft: back(0, 0),
    backTopRight: back(1, 0),
    rightTop: near(1, 0),
    rightBottom: near(1, 1),
    backBottomRight: back(1, 1),
    backBottomLeft: back(0, 1),
    leftBottom: near(0, 1),
  };
}

/** Returns the corners of the walls, the floor and the ceiling, in the order in which a texture is applied. */
export function cageFaces(cage: RoomCage): Readonly<Record<PlaneId, readonly [Point, Point, Point, Point]>> {
  const { leftTop, backTopLeft, backTopRight, rightTop, rightBottom, backBottomRight, backBottomLeft, leftBottom } =
    cage;
  return {
    ceiling: [leftTop, rightTop, backTopRight, backTopLeft],
    floor: [backBottomLeft, backBottomRight, rightBottom, leftBottom],
    front: [backTopLeft, backTopRight, backBottomRight, backBottomLeft],
    left: [leftTop, backTopLeft, backBottomLeft, leftBottom],
    right: [backTopRight, rightTop, rightBottom, backBottomRight],
  };
}
