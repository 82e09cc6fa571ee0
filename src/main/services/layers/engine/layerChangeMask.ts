/**
 * Finds the areas that an AI result has changed. The model redraws everything, so a plain difference would mark the
 * whole image: only differences clearly above those in the quietest part of the image count. If the user has marked
 * areas, only shapes that touch them count.
 */
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import type { LayerEngine } from '../../../../shared/layers/layerStack.ts';
import {
  colorMatch,
  combine,
  connectedComponents,
  createMask,
  dilate,
  erode,
  fillHoles,
  gaussianBlur,
  keepComponents,
  type Planes,
  percentile,
  planarRgb,
  removeSmallIslands,
  rgbToLab,
  ssimMap,
} from './layerImageMath.ts';
import { grayPng, openPicture } from './layerPictures.ts';

const WORK_WIDTH = 1024;
const MASK_LONG_EDGE = 2048;
/** How close to a mark a changed shape must be. Gemini sometimes places people outside the marked area. */
const INTENT_REACH: Record<LayerEngine, number> = { gpt: 20, gemini: 54 };
/** How far from the marks a shape may extend. */
const INTENT_BOUND: Record<LayerEngine, number> = { gpt: 160, gemini: 200 };
/** The color difference from which a shape may grow away from its mark. */
const EXTEND_COLOR = 2.5;
/** A person with the same colors as the wall behind still changes the structure of the image. */
const PLACEMENT_STRUCTURE = 4;
const PLACEMENT_STRUCTURE_COLOR = 1.2;
const EDGE_SOFTNESS = 1.2;
const EMPTY_COVERAGE = 0.0005;

const LEAST_FITTED = 0.05;

const COLOR_BLUR = 1.5;
const SCORE_BLUR = 3;
const QUIET_SHARE = 0.3;
const NOISE_FACTOR = 3;
const LEAST_FLOORS = { color: 6, structure: 0.2 };
const FULL_MASK = { width: 16, height: 16 };

/** The user's marks, one byte for each working pixel. */
export interface IntentMarks {
  /** Inside these areas, every change counts. */
  area: Uint8Array;
  /** Rough boxes for new people or vehicles, in which only a clear change counts. */
  placement: Uint8Array;
  /** Points on a surface whose outline is unknown. */
  seed?: Uint8Array | undefined;
}

export interface ChangeMask {
  /** A value from 0 to 1 for each working pixel. */
  soft: Float32Array;
  coverage: number;
  empty: boolean;
  /** The amount of change that redrawing alone causes. */
  floors: { colour: number; structure: number };
}

export interface ChangeMaskRequest extends PixelSize {
  /** The image that the AI received. */
  input: Uint8Array;
  /** The aligned result. */
  warped: Uint8Array;
  /** 1 where the result covers the image. */
  coverage: Uint8Array;
  /**
   * 1 where the tone should not have changed. Without this mask, a new color on a whole wall would be mistaken for a
   * shift in tone and corrected.
   */
  fitMask?: Uint8Array | null;
  intent?: IntentMarks | null;
  engine?: LayerEngine;
}

/** Returns the size at which all analysis runs. */
export function workSize(frame: PixelSize): PixelSize {
  const width = Math.min(WORK_WIDTH, frame.width);
  return { width, height: Math.max(8, Math.round((width * frame.height) / frame.width)) };
}

export function computeChangeMask(request: ChangeMaskRequest): ChangeMask {
  const { width, height, intent = null, engine = 'gpt' } = request;
  const { color, structure, floors } = differencesOf(request);
  const ratio = (floor: number) => (value: number) => value / floor;
  const [colorRatio, structureRatio] = [color.map(ratio(floors.color)), structure.map(ratio(floors.structure))];
  const score = gaussianBlur(combine(colorRatio, structureRatio, Math.max), width, height, SCORE_BLUR);
  const morph = morphologyOf(width, height);
  let mask = morph(maskOf(score, 1), ['erode', 2], ['dilate', 2], ['dilate', 5], ['erode', 5]);
  if (intent) {
    const distinct = maskOf(colorRatio, EXTEND_COLOR);
    const placed = createMask(distinct.length, (i) => {
      const isOtherShape = (structureRatio[i] ?? 0) > PLACEMENT_STRUCTURE;
      return distinct[i] || (isOtherShape && (colorRatio[i] ?? 0) > PLACEMENT_STRUCTURE_COLOR);
    });
    mask = fillHoles(removeSmallIslands(mask, width, height, Math.ceil(0.002 * mask.length)), width, height);
    mask = keepShapesNearIntent({
      mask,
      width,
      height,
      intent,
      reach: INTENT_REACH[engine],
      bound: INTENT_BOUND[engine],
      distinct: morph(distinct, ['erode', 1], ['dilate', 2]),
      placed: morph(placed, ['erode', 1], ['dilate', 2]),
    });
    // Parts of a new person may have the same color as the wall behind, which leaves holes in the mask.
    mask = morph(fillHoles(mask, width, height), ['dilate', 1]);
  } else {
    mask = morph(mask, ['dilate', 10], ['erode', 10]);
    mask = fillHoles(removeSmallIslands(mask, width, height, Math.ceil(0.01 * mask.length)), width, height);
    mask = morph(mask, ['dilate', 2]);
  }
  const soft = gaussianBlur(mask, width, height, EDGE_SOFTNESS).map((value) => Math.min(1, Math.max(0, value)));
  return {
    ...measured(soft),
    floors: { colour: rounded(floors.color, 2), structure: rounded(floors.structure, 3) },
  };
}

function differencesOf({ input, warped, coverage, fitMask = null, width, height }: ChangeMaskRequest) {
  const source = planarRgb(input, width * height);
  // An even shift in tone does not count as a change, so correct it first.
  const result = colorMatch(planarRgb(warped, width * height), source, { use: fitMask });
  const covered = (difference: Float32Array) => difference.map((value, i) => (coverage[i] ? value : 0));

  const color = covered(colorDifference(blurredLab(source, width, height), blurredLab(result, width, height)));
  const similarity = ssimMap(rgbToLab(source)[0], rgbToLab(result)[0], width, height);
  const structure = covered(similarity.map((value) => 1 - value));
  const floorOf = (values: Float32Array, least: number) =>
    Math.max(NOISE_FACTOR * percentile(values, QUIET_SHARE), least);
  const floors = {
    color: floorOf(color, LEAST_FLOORS.color),
    structure: floorOf(structure, LEAST_FLOORS.structure),
  };
  return { color, structure, floors };
}

function blurredLab([red, green, blue]: Planes, width: number, height: number): Planes {
  const blur = (plane: Float32Array) => gaussianBlur(plane, width, height, COLOR_BLUR);
  return rgbToLab([blur(red), blur(green), blur(blue)]);
}

function colorDifference(from: Planes, to: Planes): Float32Array {
  const apart = (channel: 0 | 1 | 2, i: number) => (from[channel][i] ?? 0) - (to[channel][i] ?? 0);
  return from[0].map((_, i) => Math.sqrt(apart(0, i) ** 2 + apart(1, i) ** 2 + apart(2, i) ** 2));
}

interface NearIntent extends PixelSize {
  mask: Uint8Array;
  intent: IntentMarks;
  reach: number;
  bound: number;
  distinct: Uint8Array;
  placed: Uint8Array;
}

/**
 * Keeps whole shapes, so that an object that is larger than its mark is not cut off. Next to a mark, every change
 * counts. Farther away, a shape grows only where the color has clearly changed, so that it does not include the redrawn
 * texture of the wall next to it.
 */
function keepShapesNearIntent(request: NearIntent): Uint8Array {
  const { mask, width, height, intent, reach, bound, distinct, placed } = request;
  const { area, placement, seed } = intent;
  const grown = (marks: Uint8Array, radius: number) => dilate(marks, width, height, radius);
  const marks = createMask(area.length, (i) => area[i] || placement[i]);
  const [near, nearArea, nearPlacement] = [grown(marks, reach), grown(area, reach), grown(placement, reach)];
  const within = grown(marks, bound);
  const admitted = createMask(mask.length, (i) => {
    const isClear = distinct[i] || (nearPlacement[i] && placed[i]);
    return mask[i] && (nearArea[i] || (within[i] && isClear));
  });
  const kept = keepTouching(admitted, near, width, height);
  if (!seed) return kept;
  const surfaces = keepTouching(mask, grown(seed, reach), width, height);
  return kept.map((value, i) => value || (surfaces[i] ?? 0));
}

function keepTouching(mask: Uint8Array, marks: Uint8Array, width: number, height: number): Uint8Array {
  const components = connectedComponents(mask, width, height);
  const isTouched = components.sizes.map(() => false);
  for (let i = 0; i < marks.length; i += 1) if (marks[i]) isTouched[components.labels[i] ?? 0] = true;
  return keepComponents(components, (label) => isTouched[label] === true);
}

type Step = readonly ['dilate' | 'erode', radius: number];

function morphologyOf(width: number, height: number) {
  const operations = { dilate, erode };
  return (mask: Uint8Array, ...steps: readonly Step[]): Uint8Array =>
    steps.reduce((shape, [operation, radius]) => operations[operation](shape, width, height, radius), mask);
}

function maskOf(values: Float32Array, limit: number): Uint8Array {
  return createMask(values.length, (i) => (values[i] ?? 0) > limit);
}

function measured(soft: Float32Array): Pick<ChangeMask, 'soft' | 'coverage' | 'empty'> {
  const share = soft.reduce((count, value) => (value > 0.5 ? count + 1 : count), 0) / soft.length;
  return { soft, coverage: rounded(share, 4), empty: share < EMPTY_COVERAGE };
}

function rounded(value: number, digits: number): number {
  return Number(value.toFixed(digits));
}

/** Combines the changes that were found with the marks and those that were found without them. */
export function unionChangeMasks(marked: ChangeMask, free: ChangeMask): ChangeMask {
  return { ...measured(combine(marked.soft, free.soft, Math.max)), floors: marked.floors };
}

export function maskSize({ width, height }: PixelSize): PixelSize {
  const scale = Math.min(1, MASK_LONG_EDGE / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

/** The layer is visible where the mask is white. */
export function encodeMask(soft: Float32Array, size: PixelSize, frame: PixelSize): Promise<Uint8Array> {
  const gray = new Uint8Array(soft.length);
  for (let i = 0; i < gray.length; i += 1) gray[i] = Math.round((soft[i] ?? 0) * 255);
  return grayPng(gray, size, maskSize(frame));
}

/** Always returns the same bytes, so that all full masks share one asset. */
export function fullMaskPng(): Promise<Uint8Array> {
  return grayPng(new Uint8Array(FULL_MASK.width * FULL_MASK.height).fill(255), FULL_MASK, FULL_MASK);
}

/** Returns null if the marks cover almost everything, so that nothing is left for comparing the tone. */
export function maskOutsideMarks({ area }: IntentMarks, { width, height }: PixelSize): Uint8Array | null {
  const near = dilate(area, width, height, INTENT_REACH.gpt);
  const outside = createMask(near.length, (i) => !near[i]);
  const count = outside.reduce((sum, value) => sum + value, 0);
  return count < outside.length * LEAST_FITTED ? null : outside;
}

/** White means areas, gray placement boxes, and blue points on a surface. Black and transparent pixels are ignored. */
export async function readIntentMask(bytes: Uint8Array, { width, height }: PixelSize): Promise<IntentMarks> {
  const picture = openPicture(bytes)
    .flatten({ background: 'black' })
    // This kernel adds no intermediate values at the edges.
    .resize({ width, height, fit: 'fill', kernel: 'nearest' })
    .toColourspace('srgb');
  const pixels = await picture.raw().toBuffer();
  const count = width * height;
  const marks = { area: new Uint8Array(count), placement: new Uint8Array(count), seed: new Uint8Array(count) };
  for (let i = 0; i < count; i += 1) {
    const [red = 0, green = 0, blue = 0] = [pixels[i * 3], pixels[i * 3 + 1], pixels[i * 3 + 2]];
    // Calculate with integers, because rounding errors would move gray values across the limits.
    const luminance = (2126 * red + 7152 * green + 722 * blue) / 10_000;
    if (blue > 127 && red < 64 && green < 64) marks.seed[i] = 1;
    else if (luminance > 191) marks.area[i] = 1;
    else if (luminance > 63) marks.placement[i] = 1;
  }
  return marks.seed.includes(1) ? marks : { area: marks.area, placement: marks.placement };
}
