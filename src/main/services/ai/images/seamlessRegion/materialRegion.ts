/** Parses the region of an image from which a texture is made, as the server detected it. */

import type { ImageRect, ImageSize } from '../../../../../shared/ai/standardAspectGeometry.ts';
import type { Point } from '../../../../../shared/board/model.ts';
import { finiteNumberOf, type LooseRecord } from '../../../../../shared/records/looseValues.ts';

/** From 0 to 1000 on both axes: top, left, bottom, right. */
export type RegionBox = [number, number, number, number];
/** Clockwise from the corner at the top left. */
export type RegionQuad = [Point, Point, Point, Point];

export interface MaterialRegion {
  box: RegionBox;
  quad: RegionQuad | null;
  confidence: number;
}

export const REGION_SCALE = 1000;
const LEAST_SHARE = 0.1;
const WHOLE_PICTURE_SHARE = 0.95;
const AXIS_TOLERANCE = 0.02;

/** Returns the region, or a text that says why there is none. */
export function readMaterialRegion(detection: LooseRecord): MaterialRegion | string {
  if (detection.ok === false) return String(detection.reason || 'region_detection_failed');
  const given = detection.box || detection.box_2d;
  if (given === null) return 'region_box_missing';
  const box = readNumbers(given, 4) as RegionBox | null;
  if (!box || box[0] >= box[2] || box[1] >= box[3]) return 'region_box_invalid';
  const quad = detection.quad == null ? null : readQuad(detection.quad);
  if (quad === undefined) return 'region_quad_invalid';
  return { box, quad, confidence: Math.min(1, Math.max(0, readNumber(detection.confidence))) || 0 };
}

export function isCenteredIn([top, left, bottom, right]: RegionBox, quad: RegionQuad): boolean {
  const { x, y } = centerOf(quad);
  return left <= x && x <= right && top <= y && y <= bottom;
}

export function isWholePicture(quad: RegionQuad): boolean {
  const [topLeft, topRight, bottomRight, bottomLeft] = quad;
  const isLevel = (from: Point, to: Point) =>
    Math.abs(to.y - from.y) <= Math.max(Math.abs(to.x - from.x), 1) * AXIS_TOLERANCE;
  const isPlumb = (from: Point, to: Point) =>
    Math.abs(to.x - from.x) <= Math.max(Math.abs(to.y - from.y), 1) * AXIS_TOLERANCE;
  return (
    areaOf(quad) >= WHOLE_PICTURE_SHARE * REGION_SCALE ** 2 &&
    isLevel(topLeft, topRight) &&
    isLevel(bottomLeft, bottomRight) &&
    isPlumb(topRight, bottomRight) &&
    isPlumb(topLeft, bottomLeft)
  );
}

/** Returns a rectangle in whole pixels, or a text that says why the box can't be used. */
export function rectOfBox([top, left, bottom, right]: RegionBox, { width, height }: ImageSize): ImageRect | string {
  const start = (share: number, side: number) => Math.min(side - 1, Math.floor((share / REGION_SCALE) * side));
  const end = (share: number, side: number, from: number) =>
    Math.min(side, Math.max(from + 1, Math.ceil((share / REGION_SCALE) * side)));
  const [x, y] = [start(left, width), start(top, height)];
  const rect = { x, y, width: end(right, width, x) - x, height: end(bottom, height, y) - y };
  const share = (rect.width * rect.height) / (width * height);
  if (share < LEAST_SHARE) return 'region_box_too_small';
  return share >= WHOLE_PICTURE_SHARE ? 'region_covers_full_image' : rect;
}

export function areaOf(quad: RegionQuad): number {
  const terms = quad.map((point, index) => {
    const next = quad[(index + 1) % 4] ?? point;
    return point.x * next.y - next.x * point.y;
  });
  return Math.abs(terms.reduce((sum, term) => sum + term, 0)) / 2;
}

/** Returns undefined if the value is not a valid quad. */
function readQuad(value: unknown): RegionQuad | undefined {
  if (!Array.isArray(value) || value.length !== 4) return undefined;
  const points = value.map((point) => readNumbers(point, 2));
  if (points.includes(null)) return undefined;
  return inOrder(points.map((point) => ({ x: point?.[0] ?? 0, y: point?.[1] ?? 0 })) as RegionQuad);
}

/** Sorts the corners, because people and models name them in any order. */
function inOrder(points: RegionQuad): RegionQuad {
  const center = centerOf(points);
  const angleOf = ({ x, y }: Point) => Math.atan2(y - center.y, x - center.x);
  const around = points.toSorted((a, b) => angleOf(a) - angleOf(b));
  const [first] = around.toSorted((a, b) => a.x + a.y - b.x - b.y || a.y - b.y || a.x - b.x);
  const start = around.indexOf(first as Point);
  return [...around.slice(start), ...around.slice(0, start)] as RegionQuad;
}

function centerOf(points: RegionQuad): Point {
  const mean = (axis: 'x' | 'y') => points.reduce((sum, point) => sum + point[axis], 0) / points.length;
  return { x: mean('x'), y: mean('y') };
}

function readNumbers(value: unknown, count: number): number[] | null {
  if (!Array.isArray(value) || value.length !== count) return null;
  const numbers = value.map(readNumber);
  return numbers.every((number) => number >= 0 && number <= REGION_SCALE) ? numbers : null;
}

/** Empty values count as 0, which is a valid coordinate. */
function readNumber(value: unknown): number {
  if (value === null || value === '' || typeof value === 'boolean') return Number(value);
  return finiteNumberOf(value) ?? Number.NaN;
}
