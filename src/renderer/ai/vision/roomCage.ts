/** The box of a room, from its vanishing point or from its measured floor. */
import type { Point } from '../../../shared/board/model.ts';
import type { PlaneId, RoomCage } from '../../../shared/vision/roomCage.ts';

/** How far the back wall reaches from the vanishing point to the edges of the picture. */
const BACK_WALL_SHARE = 0.45;
/** The vanishing point of a usable cage lies in the picture, with room for the side walls. */
const MARGIN = 0.08;

/** Every edge that runs into the room leads to the vanishing point. Where the back wall is, only the user knows. */
export function cageFromVanishingPoint({ x, y }: Point): RoomCage {
  const center = { x: clamp(x, MARGIN, 1 - MARGIN), y: clamp(y, MARGIN, 1 - MARGIN) };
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

/** The corners of the walls, the floor and the ceiling, each in the order in which a texture is laid on it. */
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

function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}
