/** Measures the room in a photo: its cage, and the real position and size of its floor, ceiling and walls. */
import type { Point } from '../../../../shared/board/model.ts';
import type { GeometryMaps } from '../../../../shared/vision/caches.ts';
import type { MeasuredPlane, RoomCage } from '../../../../shared/vision/roomCage.ts';
import type { FloorPlaneDiagnostics } from './floorGate.ts';
import { estimateFloorPlane, type FloorOptions } from './floorPlane.ts';
import { buildMetricPoints, type Intrinsics, recoverFocalShift } from './metricPoints.ts';
import { horizonFromFloorBasis, sideWallGuides } from './moge2CageAdapter.ts';
import type { Moge2Outputs } from './moge2Outputs.ts';
import {
  type Floor,
  type FloorBasis,
  findRoomAxis,
  floorBasisFromRoomAxis,
  horizonLineOf,
  measureFloorExtent,
  projected,
  vanishingPointOf,
} from './roomFloor.ts';
import { add, dot, type Vector, vectorAt } from './vectors.ts';
import { findWallFaces, type PointMaps, type Range, rightOf, type WallFace } from './wallFaces.ts';

/**
 * The maps and the focal length are present even when no floor was found; only the room is null
 * then.
 */
export interface MeasuredRoom {
  maps: GeometryMaps;
  intrinsicsPx: Intrinsics;
  roomAxis: { thetaDom: number } | null;
  /** Explains why a floor was or wasn't detected. */
  candidatePlanes: FloorPlaneDiagnostics | null;
  /** Null if no floor is visible. */
  room: { cage: RoomCage; planes: readonly MeasuredPlane[]; vanishingPoint: Point | null; horizonY: number } | null;
}

/** Used if the photo doesn't show the ceiling. */
const USUAL_HEIGHT_M = 2.5;
/**
 * A share of all pixels in the picture, including invalid ones.
 */
const LEAST_CEILING_SHARE = 0.02;
/**
 * A cosine: the surface may be tilted by up to about 26 degrees against the floor.
 */
const FACES_DOWN = -0.9;
/**
 * Also a cosine, of about 18 degrees.
 */
const SAME_DIRECTION = 0.95;
/** Corners beside or behind the camera have no position in the photo. */
const NEAREST_SHARE = 0.2;

export function measureRoom(outputs: Moge2Outputs, options: FloorOptions = {}): MeasuredRoom {
  const { points, normal: normals, mask, scale, width, height } = outputs;
  const size = { width, height };
  // The order matters: the metric points need the focal length and the shift, and the floor search
  // needs the metric points.
  const { focal, shift } = recoverFocalShift(points, mask, size);
  // The optical axis is assumed in the middle of the maps, so borders must be removed evenly
  // before this point.
  const intrinsicsPx = { fx: focal, fy: focal, cx: width / 2, cy: height / 2 };
  const { metricPoints, validMask } = buildMetricPoints(points, mask, size, { intrinsics: intrinsicsPx, shift, scale });
  const thetaDom = findRoomAxis(normals, validMask);
  const floor = estimateFloorPlane(metricPoints, normals, validMask, size, options);
  // The basis can be missing although a floor was found, and the room is null in that case too.
  const basis = floor.ok ? floorBasisFromRoomAxis(floor.n, thetaDom) : null;
  return {
    maps: { ...size, points: Float32Array.from(metricPoints), normal: normals, mask: validMask },
    intrinsicsPx,
    roomAxis: thetaDom === null ? null : { thetaDom },
    candidatePlanes: floor.candidatePlanes ?? null,
    room: floor.ok && basis ? roomOf(floor, basis, { metricPoints, normals, validMask, size }, intrinsicsPx) : null,
  };
}

/** In meters from the camera, along the axes of the room. */
interface Box {
  /**
   * Signed positions, with the camera at 0. left is usually negative, and near and back grow with
   * the distance.
   */
  left: number;
  right: number;
  near: number;
  back: number;
  /**
   * Heights grow upwards here, unlike the y axis of the camera. With the camera 1.5 m above the
   * floor of a room 2.6 m high, bottom is -1.5 and top is 1.1.
   */
  bottom: number;
  top: number;
}

function roomOf(floor: Floor, basis: FloorBasis, maps: PointMaps, intrinsics: Intrinsics): MeasuredRoom['room'] {
  const { size } = maps;
  // Everything below is measured against the floor's normal instead of the picture's vertical, so
  // a tilted camera needs no special treatment.
  const up = floor.n;
  const walls = findWallFaces(maps, up, [basis.depth, basis.lateral]);
  const box = boxOf(floor, basis, walls, ceilingHeight(maps, up));
  // Adds up the steps along the three room axes, which gives a point in camera coordinates, and
  // then projects it.
  const place = ({ x, y, z }: Record<'x' | 'y' | 'z', number>) => {
    const point = add(add(add([0, 0, 0], basis.lateral, x), up, y), basis.depth, z);
    return projected(point, intrinsics, size);
  };
  const { left, right, near, back, bottom, top } = box;
  const cage: RoomCage = {
    leftTop: place({ x: left, y: top, z: near }),
    backTopLeft: place({ x: left, y: top, z: back }),
    backTopRight: place({ x: right, y: top, z: back }),
    rightTop: place({ x: right, y: top, z: near }),
    rightBottom: place({ x: right, y: bottom, z: near }),
    backBottomRight: place({ x: right, y: bottom, z: back }),
    backBottomLeft: place({ x: left, y: bottom, z: back }),
    leftBottom: place({ x: left, y: bottom, z: near }),
  };
  // Shared by floor and ceiling, whose heightM is the depth of the room, not a height.
  const level = { widthM: right - left, heightM: back - near };
  const floorBasis = { horizonLine: horizonLineOf(up, intrinsics) };
  const horizon = horizonFromFloorBasis({ ...size, floorBasis });
  // The corners of each plane start at its upper left in the picture and go clockwise, because
  // widthM belongs to the first edge and heightM to the second. The floor therefore starts at the
  // back, and the ceiling at the near edge. If the horizon has no height, the middle of the
  // picture is used.
  return {
    cage,
    planes: [
      {
        kind: 'floor',
        points: [cage.backBottomLeft, cage.backBottomRight, cage.rightBottom, cage.leftBottom],
        ...level,
      },
      { kind: 'ceiling', points: [cage.leftTop, cage.rightTop, cage.backTopRight, cage.backTopLeft], ...level },
      // A wall can only cover those behind it.
      ...walls
        .toSorted((one, other) => Math.abs(one.signedD) - Math.abs(other.signedD))
        .flatMap((wall) => wallPlane(wall, up, box, (point) => projected(point, intrinsics, size))),
    ],
    vanishingPoint: vanishingPointOf(basis.depth, intrinsics, size),
    horizonY: horizon.ok ? horizon.y : 0.5,
  };
}

/** Walls that the photo doesn't show are assumed at the edges of the visible floor. */
function boxOf(floor: Floor, basis: FloorBasis, walls: readonly WallFace[], ceiling: number | null): Box {
  const [left, right] = sideWallGuides({ floorPlane: { floorExtent: measureFloorExtent(floor, basis) } });
  // Walls face into the room, so the left wall's normal points along the lateral axis (1), while
  // those of the right and back walls point against their axes (-1).
  const positionOf = (axis: Vector, towardsCamera: 1 | -1) => {
    const facing = walls.filter(({ n }) => dot(n, axis) * towardsCamera > SAME_DIRECTION);
    // Several surfaces can face the same way, and the one with the largest share decides.
    const [largest] = facing.toSorted((one, other) => other.share - one.share);
    // The division turns the distance along the normal into a position on the axis: a right wall
    // with signedD = -2.3 and a dot product of -1 is at 2.3. Without a wall the result is
    // undefined, and the caller uses the guides.
    return largest && largest.signedD / dot(largest.n, axis);
  };
  const back = positionOf(basis.depth, -1) ?? left.depthMeters;
  const bottom = floor.signedD;
  // The highest visible point of a wall, but at least 2.5 m above the floor. It also works without
  // walls.
  const visibleTop = Math.max(...walls.map(({ upwards }) => upwards[1]), bottom + USUAL_HEIGHT_M);
  // near is at most half of back, so a room in front of the camera keeps some depth. A measured
  // ceiling takes priority over visibleTop, even if it is lower.
  return {
    left: positionOf(basis.lateral, 1) ?? left.lateralMeters,
    right: positionOf(basis.lateral, -1) ?? right.lateralMeters,
    near: Math.min(left.guideDepthMeters, back / 2),
    back,
    bottom,
    top: ceiling ?? visibleTop,
  };
}

/** Returns the height above the camera, or null if the ceiling is not visible. */
function ceilingHeight({ metricPoints, normals, validMask }: PointMaps, up: Vector): number | null {
  const heights: number[] = [];
  for (let pixel = 0; pixel < validMask.length; pixel += 1) {
    if (!validMask[pixel] || !(dot(vectorAt(normals, pixel), up) < FACES_DOWN)) continue;
    const height = dot(vectorAt(metricPoints, pixel), up);
    // Surfaces that face down below the camera, such as the underside of a table, are no ceiling.
    if (height > 0) heights.push(height);
  }
  if (heights.length < validMask.length * LEAST_CEILING_SHARE) return null;
  heights.sort((one, other) => one - other);
  // The median is hardly affected by a few lamps or beams at other heights.
  return heights[Math.floor(heights.length / 2)] ?? null;
}

/** Returns the wall from the floor to the ceiling, seen from the front. */
function wallPlane(wall: WallFace, up: Vector, { bottom, top }: Box, place: (point: Vector) => Point): MeasuredPlane[] {
  const right = rightOf(wall.n, up);
  // wall.n times signedD is the point of the wall's plane closest to the camera; across and height
  // are counted from there.
  const cornerAt = (across: number, height: number) =>
    add(add(add([0, 0, 0], wall.n, wall.signedD), right, across), up, height);
  // If the camera is tilted, the top and bottom of a wall have different depths. The smaller one
  // counts, so that both corners stay in front of the camera.
  const [from, to] = inFrontOfCamera(wall.across, (across) =>
    Math.min(cornerAt(across, top)[2], cornerAt(across, bottom)[2]),
  );
  // Drops walls with less than 10 cm left after the cut.
  if (to - from < 0.1) return [];
  // The heights come from the box, so a wall reaches from floor to ceiling even if furniture hides
  // part of it.
  const points = [cornerAt(from, top), cornerAt(to, top), cornerAt(to, bottom), cornerAt(from, bottom)].map(place);
  return [{ kind: 'wall', points: points as [Point, Point, Point, Point], widthM: to - from, heightM: top - bottom }];
}

/** The depth changes evenly along the wall, so the nearest valid position can be calculated. */
function inFrontOfCamera([from, to]: Range, depthAt: (across: number) => number): Range {
  const [start, end] = [depthAt(from), depthAt(to)];
  const nearest = Math.max(start, end) * NEAREST_SHARE;
  // For depths from -1 to 4 the nearest allowed depth is 0.8, reached after 1.8 / 5 = 36% of the
  // wall. If both depths are equal and positive, the division by 0 does no harm, because limit
  // isn't used.
  const limit = from + ((nearest - start) / (end - start)) * (to - from);
  if (start < nearest) return [limit, to];
  return end < nearest ? [from, limit] : [from, to];
}
