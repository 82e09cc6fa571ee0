/** Derives the horizon and the side walls of a room from its measured floor. */
import type { Size } from '../../../../shared/board/model.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';

/** In meters from the point below the camera: to the right (u) and into the room (v). */
export interface FloorExtent {
  u05: number;
  u95: number;
  v05: number;
  v50: number;
  v95: number;
}

export interface FloorGeometry extends Size {
  /** The line a·x + b·y + c = 0 in pixels of the picture. */
  floorBasis?: { horizonLine?: readonly number[] } | null;
  floorPlane?: { floorExtent?: Partial<FloorExtent> | null } | null;
}

export type Horizon =
  | { ok: true /** The height, as a share of the picture's height. */; y: number }
  | { ok: false; reason: 'missing_horizon_line' | 'horizon_line_vertical' | 'horizon_line_invalid' };

const LEAST_SLOPE = 1e-9;

export function horizonFromFloorBasis({ floorBasis, width, height }: FloorGeometry): Horizon {
  const line = floorBasis?.horizonLine;
  if (!line || line.length < 3) return { ok: false, reason: 'missing_horizon_line' };
  const [a, b, c] = line.map(Number) as [number, number, number];
  const isLevel = [a, b, c].every(Number.isFinite) && Math.abs(b) >= LEAST_SLOPE;
  if (!isLevel) return { ok: false, reason: 'horizon_line_vertical' };
  const y = -((a * width) / 2 + c) / b / height;
  return Number.isFinite(y) ? { ok: true, y } : { ok: false, reason: 'horizon_line_invalid' };
}

/** Where a side wall probably stands if the photo doesn't show it. All values are in meters. */
export interface SideWallGuide {
  /** The position of the wall, to the right of the camera. */
  lateralMeters: number;
  /** The distance to the back wall. */
  depthMeters: number;
  /** The nearest visible point of the floor along the wall. */
  guideDepthMeters: number;
  guideLateralMeters: number;
}

const DEPTH = { min: 1.5, max: 12 };
const LEAST_GUIDE_DEPTH = 0.6;
/** Furniture along the walls hides the edges of the floor. */
const HIDDEN_FLOOR = 1.05;
const USUAL_FLOOR: FloorExtent = { u05: -1.8, u95: 1.8, v05: 1, v50: 2.5, v95: 4 };

export function sideWallGuides(
  geometry: Pick<FloorGeometry, 'floorPlane'>,
): [left: SideWallGuide, right: SideWallGuide] {
  const { u05, u95, v05, v95 } = readFloorExtent(geometry) ?? USUAL_FLOOR;
  const depthMeters = clampNumber(v95 * HIDDEN_FLOOR, DEPTH.min, DEPTH.max);
  const guideAt = (guideLateralMeters: number): SideWallGuide => ({
    lateralMeters: guideLateralMeters * HIDDEN_FLOOR,
    depthMeters,
    guideDepthMeters: Math.max(v05, LEAST_GUIDE_DEPTH),
    guideLateralMeters,
  });
  return [guideAt(u05), guideAt(u95)];
}

/** Returns null unless all values are known. */
export function readFloorExtent({ floorPlane }: Pick<FloorGeometry, 'floorPlane'>): FloorExtent | null {
  const { u05, u95, v05, v50, v95 } = floorPlane?.floorExtent ?? {};
  const values = [u05, u95, v05, v50, v95].map((value) => (typeof value === 'number' ? value : Number.NaN));
  if (!values.every(Number.isFinite)) return null;
  const [one = 0, other = 0, near = 0, middle = 0, far = 0] = values;
  return { u05: Math.min(one, other), u95: Math.max(one, other), v05: near, v50: middle, v95: far };
}
