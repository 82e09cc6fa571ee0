/**
 * Assigns segmentation masks to the elements that an analysis found. A model sometimes returns a good mask of something
 * else, so an element without a matching mask gets none.
 */
import type { Point, Size } from '../../../../shared/board/model.ts';
import {
  finiteNumberOf,
  isRecord,
  type LooseRecord,
  listOf,
  recordOf,
} from '../../../../shared/records/looseValues.ts';
import { resolveMaskMergeId, resolveSamPromptForElement, SAM_SURFACES } from '../images/samKeywords.ts';

const DEFAULT_SIDE = 1024;
/** The boxes of an analysis use coordinates from 0 to 1000. */
const ANALYSIS_SCALE = 1000;
const MOST_PROMPTS = 5;
/**
 * For comparison: a centered mask with a quarter of the box's area scores 0.565; one that only touches the box scores
 * far less.
 */
const LEAST_SCORE = 0.2;

interface Sides {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Returns one prompt for all elements of a request. */
export function buildSamBatchPrompt(elements: readonly LooseRecord[]): string {
  const prompts = [...new Set(elements.map(resolveSamPromptForElement))];
  if (prompts.length < 2) return prompts[0] ?? '';
  const areSurfaces = prompts.length <= MOST_PROMPTS && prompts.every((prompt) => SAM_SURFACES.includes(prompt));
  return areSurfaces ? prompts.join(', ') : 'object';
}

export function buildSamPointPrompts(
  elements: readonly LooseRecord[],
  width = DEFAULT_SIDE,
  height = DEFAULT_SIDE,
): { x: number; y: number; label: 1; object_id: number }[] {
  return elements.flatMap((element, index) => {
    const point = pinOf(element) ?? boxCenterOf(element);
    if (!point) return [];
    const [x, y] = [(point.x / ANALYSIS_SCALE) * width, (point.y / ANALYSIS_SCALE) * height].map(Math.round);
    return [{ x: x ?? 0, y: y ?? 0, label: 1, object_id: index }];
  });
}

function pinOf(element: LooseRecord): Point | null {
  const pin = recordOf(element.pin_position || element.coord);
  const [x, y] = [finiteNumberOf(pin.x ?? element.x), finiteNumberOf(pin.y ?? element.y)];
  return x === null || y === null ? null : { x, y };
}

function boxCenterOf(element: LooseRecord): Point | null {
  const box = [element.samBox_2d, element.box_2d].map((value) => usableBox(value, true)).find(Boolean);
  return box ? { x: (box.left + box.right) / 2, y: (box.top + box.bottom) / 2 } : null;
}

/** The order in the box is ymin, xmin, ymax, xmax. */
function usableBox(value: unknown, isExact = false): Sides | null {
  const numbers = listOf(value).map(finiteNumberOf);
  const [top = null, left = null, bottom = null, right = null] = numbers;
  if (top === null || left === null || bottom === null || right === null || (isExact && numbers.length !== 4))
    return null;
  return bottom > top && right > left ? { left, top, right, bottom } : null;
}

export interface SamMatchRequest {
  masks: readonly unknown[];
  /** One entry for each mask, in the same order. */
  metadata: readonly unknown[];
  /** The elements whose boxes were sent, in the order of the request. */
  boxElements: readonly LooseRecord[];
  width?: unknown;
  height?: unknown;
}

/** Returns the address of a mask, or null, for each box. */
export function matchSamMasksToBoxes(request: SamMatchRequest): (string | null)[] {
  const { masks, metadata, boxElements } = request;
  const sideOf = (value: unknown) => Math.max(1, finiteNumberOf(value) || DEFAULT_SIDE);
  const picture = { width: sideOf(request.width), height: sideOf(request.height) };
  const boxes = boxElements.map(({ samBox_2d, box_2d }) => {
    const box = usableBox(samBox_2d) ?? usableBox(box_2d);
    return box && clamped(scaled(box, picture, ANALYSIS_SCALE), picture);
  });
  const candidates = masks.flatMap((mask, maskIndex) => {
    const url = recordOf(mask).url;
    if (typeof url !== 'string' || !url) return [];
    const readings = maskRectangles(recordOf(metadata[maskIndex]).box, picture);
    return boxes.flatMap((box, boxIndex) => {
      const score = box ? Math.max(0, ...readings.map((reading) => scoreOf(box, reading, picture))) : 0;
      return score >= LEAST_SCORE ? [{ url, maskIndex, boxIndex, score }] : [];
    });
  });

  const matched: (string | null)[] = boxElements.map(() => null);
  const takenMasks = new Set<number>();
  // Sorting is stable, so if two candidates have the same score, the first mask and the first box are used.
  for (const { url, maskIndex, boxIndex } of candidates.sort((one, other) => other.score - one.score)) {
    if (takenMasks.has(maskIndex) || matched[boxIndex]) continue;
    matched[boxIndex] = url;
    takenMasks.add(maskIndex);
  }
  return matched;
}

/** The model does not say whether a box is given by its center and size or by two corners, so try both. */
function maskRectangles(box: unknown, picture: Size): Sides[] {
  const numbers = listOf(box).slice(0, 4).map(finiteNumberOf);
  const [first = null, second = null, third = null, fourth = null] = numbers;
  if (first === null || second === null || third === null || fourth === null) return [];
  const [halfWidth, halfHeight] = [Math.abs(third) / 2, Math.abs(fourth) / 2];
  const centered = {
    left: first - halfWidth,
    top: second - halfHeight,
    right: first + halfWidth,
    bottom: second + halfHeight,
  };
  const corners = { left: first, top: second, right: third, bottom: fourth };
  const readings = third > first && fourth > second ? [centered, corners] : [centered];
  return readings.flatMap((reading) => clamped(scaled(reading, picture, 1), picture) ?? []);
}

function scaled({ left, top, right, bottom }: Sides, { width, height }: Size, scale: number): Sides {
  const [across, down] = [width / scale, height / scale];
  return { left: left * across, top: top * down, right: right * across, bottom: bottom * down };
}

/** Returns null if the rectangle is outside the image. */
function clamped(sides: Sides, { width, height }: Size): Sides | null {
  const within = (value: number, most: number) => Math.min(most, Math.max(0, value));
  const rect = {
    left: within(sides.left, width),
    top: within(sides.top, height),
    right: within(sides.right, width),
    bottom: within(sides.bottom, height),
  };
  return rect.right > rect.left && rect.bottom > rect.top ? rect : null;
}

const areaOf = ({ left, top, right, bottom }: Sides) => Math.max(0, right - left) * Math.max(0, bottom - top);
const centerOf = ({ left, top, right, bottom }: Sides): Point => ({ x: (left + right) / 2, y: (top + bottom) / 2 });
const isInside = ({ x, y }: Point, { left, top, right, bottom }: Sides) =>
  x >= left && x <= right && y >= top && y <= bottom;

function scoreOf(box: Sides, mask: Sides, picture: Size): number {
  const overlap = areaOf({
    left: Math.max(box.left, mask.left),
    top: Math.max(box.top, mask.top),
    right: Math.min(box.right, mask.right),
    bottom: Math.min(box.bottom, mask.bottom),
  });
  if (overlap <= 0) return 0;
  const [boxArea, maskArea] = [areaOf(box), areaOf(mask)];
  const [boxCenter, maskCenter] = [centerOf(box), centerOf(mask)];
  const isMaskInBox = isInside(maskCenter, box);
  const isElsewhere = !isMaskInBox && !isInside(boxCenter, mask) && overlap / Math.max(1, maskArea) < 0.5;
  if (isElsewhere) return 0;
  const union = boxArea + maskArea - overlap;
  const shared = union > 0 ? overlap / union : 0;
  const contained = overlap / Math.max(1, Math.min(boxArea, maskArea));
  const distance = Math.hypot(boxCenter.x - maskCenter.x, boxCenter.y - maskCenter.y);
  const nearness = Math.max(0, 1 - distance / Math.max(1, Math.hypot(picture.width, picture.height)));
  return Math.min(1, 0.58 * shared + 0.28 * contained + 0.08 * nearness + (isMaskInBox ? 0.06 : 0));
}

/** Adds the masks to all elements, including those without a box. */
export function mergeSamMasksByElementId({
  elements,
  boxElements,
  maskForBox,
}: {
  elements: readonly LooseRecord[];
  boxElements: readonly LooseRecord[];
  maskForBox: readonly (string | null)[];
}): LooseRecord[] {
  const sent = new Map(
    boxElements.map((element, index) => [
      resolveMaskMergeId(element, index),
      {
        sam_prompt: element.sam_prompt || resolveSamPromptForElement(element),
        sam_hint: element.sam_hint || null,
        maskUrl: maskForBox[index] ?? null,
      },
    ]),
  );
  return elements.filter(isRecord).map((element, index) => {
    const id = resolveMaskMergeId(element, index);
    const found = sent.get(id);
    const maskUrl = found?.maskUrl ?? null;
    return {
      ...element,
      id,
      sam_prompt: found?.sam_prompt ?? resolveSamPromptForElement(element),
      sam_hint: found?.sam_hint ?? (element.sam_hint || null),
      maskUrl,
      isMaskAvailable: maskUrl !== null,
      error: found !== undefined && maskUrl === null,
    };
  });
}
