/**
 * Corrects the boxes around surfaces before the segmentation. The scene analysis often returns a wall that covers the
 * smaller walls next to it, or a rug that covers the whole floor. Masks from such boxes would show the wrong surface.
 */
import { finiteNumberOf, listOf, recordOf } from '../records/looseValues.ts';

/** Top, left, bottom and right, usually in thousandths of the image size. */
export type Box = readonly [ymin: number, xmin: number, ymax: number, xmax: number];

type Segment = readonly [start: number, end: number];

const BOX_LENGTH = 4;
/** The minimum width of a wall after the correction. */
const MIN_BOX_SIZE = 1;
const WALL_Y_OVERLAP_THRESHOLD = 0.5;
const RUG_TO_FLOOR_AREA_THRESHOLD = 0.7;
const RUG_TO_FLOOR_DIMENSION_THRESHOLD = 0.85;
const RUG_FLOOR_SCALE = 0.5;

/** Adds the corrected box as `samBox_2d`. The original box and the order don't change. */
export function applyBoxCorrections<Element extends object>(
  elements: readonly Element[],
): (Element & { samBox_2d: Box | null })[] {
  const corrected = listOf(elements).map((element) => {
    const { samBox_2d, box_2d } = recordOf(element);
    return { ...(element as Element), samBox_2d: readBox(samBox_2d) ?? readBox(box_2d) };
  });
  correctWallContainers(corrected);
  correctOversizedRugs(corrected);
  return corrected;
}

/** Sorts the largest boxes first, so that small ones are drawn on top. */
export function sortByAreaDesc<Element extends object>(elements: readonly Element[]): Element[] {
  const areaOf = (element: Element) => getBoxArea(recordOf(element).box_2d);
  return [...(listOf(elements) as readonly Element[])].sort((one, other) => areaOf(other) - areaOf(one));
}

/** Returns 0 if the value isn't a valid box. */
export function getBoxArea(value: unknown): number {
  const [top, left, bottom, right] = readBox(value) ?? [0, 0, 0, 0];
  return (bottom - top) * (right - left);
}

/** Returns how much of the first box's height overlaps with the second box, from 0 to 1. */
export function yOverlapRatio(boxA: unknown, boxB: unknown): number {
  const [one, other] = [readBox(boxA), readBox(boxB)];
  if (!one || !other) return 0;
  return Math.max(0, Math.min(one[2], other[2]) - Math.max(one[0], other[0])) / (one[2] - one[0]);
}

export function xContains(boxA: unknown, boxB: unknown): boolean {
  const [one, other] = [readBox(boxA), readBox(boxB)];
  return one !== null && other !== null && one[1] <= other[1] && one[3] >= other[3];
}

export function readBox(value: unknown): Box | null {
  if (!Array.isArray(value) || value.length !== BOX_LENGTH) return null;
  const [top = Number.NaN, left = Number.NaN, bottom = Number.NaN, right = Number.NaN] = value.map(Number);
  const isValid = [top, left, bottom, right].every(Number.isFinite) && bottom > top && right > left;
  return isValid ? [top, left, bottom, right] : null;
}

type Corrected = { samBox_2d: Box | null };

const surfaceOf = (element: object) => recordOf(element).surface;

function correctWallContainers(elements: readonly Corrected[]): void {
  const walls = elements.filter((element) => surfaceOf(element) === 'wall' && element.samBox_2d);
  for (const wall of walls) {
    const box = wall.samBox_2d;
    if (!box) continue;
    const smaller = walls.filter(
      ({ samBox_2d: other }) =>
        other !== box &&
        getBoxArea(box) > getBoxArea(other) &&
        yOverlapRatio(box, other) >= WALL_Y_OVERLAP_THRESHOLD &&
        xContains(box, other),
    );
    if (smaller.length === 0) continue;
    const covered = smaller.flatMap(({ samBox_2d: other }): Segment[] => (other ? [[other[1], other[3]]] : []));
    const widest = pickLargestSegment(subtractXSegments([box[1], box[3]], covered));
    if (widest) wall.samBox_2d = [box[0], Math.round(widest[0]), box[2], Math.round(widest[1])];
  }
}

function subtractXSegments(whole: Segment, covered: readonly Segment[]): readonly Segment[] {
  const inOrder = covered.toSorted(([one], [other]) => one - other);
  return inOrder.reduce<readonly Segment[]>(
    (pieces, [from, to]) =>
      pieces.flatMap(([start, end]): Segment[] => {
        if (to <= start || from >= end) return [[start, end]];
        const left: Segment = [start, Math.max(start, from)];
        const right: Segment = [Math.min(end, to), end];
        return [left, right].filter((piece) => piece[1] - piece[0] >= MIN_BOX_SIZE);
      }),
    [whole],
  );
}

function pickLargestSegment(pieces: readonly Segment[]): Segment | null {
  return pieces.reduce<Segment | null>(
    (best, piece) => (best && best[1] - best[0] >= piece[1] - piece[0] ? best : piece),
    null,
  );
}

function correctOversizedRugs(elements: readonly Corrected[]): void {
  const boxesOf = (surface: string) => elements.filter((each) => surfaceOf(each) === surface && each.samBox_2d);
  const floors = boxesOf('floor').flatMap(({ samBox_2d }) => (samBox_2d ? [samBox_2d] : []));
  if (floors.length === 0) return;
  for (const rug of boxesOf('rug')) {
    const { pin_position, ...element } = recordOf(rug);
    // The items of a scene analysis contain the position directly.
    const pin = recordOf(pin_position ?? element);
    const [x, y] = [finiteNumberOf(pin.x), finiteNumberOf(pin.y)];
    const floor = getLargestOverlappingFloor(rug.samBox_2d, floors);
    if (x === null || y === null || !floor || !rug.samBox_2d || !isOversized(rug.samBox_2d, floor)) continue;
    const [top, left, bottom, right] = floor;
    const [halfWidth, halfHeight] = [((right - left) * RUG_FLOOR_SCALE) / 2, ((bottom - top) * RUG_FLOOR_SCALE) / 2];
    const within = (value: number, from: number, to: number) => Math.round(Math.min(to, Math.max(from, value)));
    const smaller = readBox([
      within(y - halfHeight, top, bottom),
      within(x - halfWidth, left, right),
      within(y + halfHeight, top, bottom),
      within(x + halfWidth, left, right),
    ]);
    // There is no such box if the pin is outside of the floor.
    if (smaller) rug.samBox_2d = smaller;
  }
}

function getLargestOverlappingFloor(rug: Box | null, floors: readonly Box[]): Box | null {
  const overlapping = floors.filter((floor) => yOverlapRatio(rug, floor) > 0);
  const candidates = overlapping.length > 0 ? overlapping : floors;
  return candidates.reduce<Box | null>(
    (best, floor) => (best && getBoxArea(best) >= getBoxArea(floor) ? best : floor),
    null,
  );
}

function isOversized(rug: Box, floor: Box): boolean {
  const width = (rug[3] - rug[1]) / (floor[3] - floor[1]);
  const height = (rug[2] - rug[0]) / (floor[2] - floor[0]);
  return (
    getBoxArea(rug) / getBoxArea(floor) > RUG_TO_FLOOR_AREA_THRESHOLD ||
    width > RUG_TO_FLOOR_DIMENSION_THRESHOLD ||
    height > RUG_TO_FLOOR_DIMENSION_THRESHOLD
  );
}
