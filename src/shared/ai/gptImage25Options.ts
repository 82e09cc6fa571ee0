/** Models, qualities and image sizes of GPT image 2.5. */
import type { ImageSize } from './standardAspectGeometry.ts';

export const GPT_IMAGE_25_MODELS = Object.freeze(['gpt-image-2.5-flare', 'gpt-image-2.5-sunburst'] as const);
export const GPT_IMAGE_25_QUALITIES = Object.freeze(['low', 'medium', 'high', 'xhigh', 'max'] as const);
export const GPT_IMAGE_25_ASPECTS = Object.freeze(['1:1', '3:2', '2:3', '16:9', '9:16'] as const);

type Sides = readonly [long: number, short: number];

interface Tier {
  /** The largest area that a calculated size may have. */
  pixelBudget: number;
  square: Sides;
  threeToTwo: Sides;
  sixteenToNine: Sides;
}

const TIERS: ReadonlyMap<unknown, Tier> = new Map([
  ['1K', tierOf(1024 * 1024, [1024, 1024], [1536, 1024], [1536, 864])],
  ['2K', tierOf(2048 * 2048, [2048, 2048], [2304, 1536], [2560, 1440])],
  ['4K', tierOf(3840 * 2160, [2880, 2880], [3456, 2304], [3840, 2160])],
]);

type Dimensions = Partial<ImageSize> | null | undefined;

const MAX_SIDE = 3840;
const MIN_AREA = 655_360;
const MAX_SIDE_RATIO = 3;
const RATIO_TOLERANCE = 0.005;

/** Other sides are returned up to 1.5 % too short by the provider. */
const GRID = 32;
const FINE_GRID = 16;
const GRID_MISMATCH = 0.02;
/** Limits how much larger an image on the grid may be. Otherwise an almost square photo would become 50 % larger. */
const GRID_AREA_GROWTH = 1.035;
const GRID_SOURCE_AREA_SHARE = 0.9;

export function isGptImage25(modelId: unknown): boolean {
  return GPT_IMAGE_25_MODELS.some((model) => model === modelId);
}

/** The provider accepts both models everywhere; the pages offer only one of them. */
export function isGptImage25AllowedForPage(modelId: unknown, pageKind?: unknown): boolean {
  if (!isGptImage25(modelId) || pageKind === 'adjust') return true;
  return modelId === (pageKind === 'create' ? 'gpt-image-2.5-flare' : 'gpt-image-2.5-sunburst');
}

/**
 * Returns the size for requests whose source is padded to exactly the requested ratio. Chooses the size that contains
 * the most of the photo.
 */
export function gptImage25GridSize(tier: unknown, photo: Dimensions): ImageSize | null {
  const budget = TIERS.get(tier)?.pixelBudget;
  const photoRatio = ratioOf(photo);
  if (!budget || !photoRatio) return null;
  const reference = gptImage25SourceSize(tier, photo);
  const maxArea = reference ? Math.min(budget, areaOf(reference) * GRID_AREA_GROWTH) : budget;
  return largestCandidate(GRID, photoRatio, MIN_AREA, maxArea, (size) => {
    const mismatch = Math.abs(Math.log(size.width / size.height / photoRatio));
    return mismatch > GRID_MISMATCH ? null : areaOf(size) / Math.exp(mismatch);
  });
}

/**
 * Returns the size for requests that send the photo in the requested size. Uses a size on the grid if it matches both
 * ratios, otherwise the result of `gptImage25SourceSize`.
 */
export function gptImage25GridSourceSize(
  tier: unknown,
  photo: Dimensions,
  output: Dimensions = photo,
): ImageSize | null {
  const fallback = gptImage25SourceSize(tier, photo, output);
  const budget = TIERS.get(tier)?.pixelBudget;
  const ratios = [ratioOf(photo), ratioOf(output)];
  if (!fallback || !budget || !ratios[0]) return null;
  const minArea = Math.max(MIN_AREA, areaOf(fallback) * GRID_SOURCE_AREA_SHARE);
  const onGrid = largestCandidate(GRID, ratios[0], minArea, budget, (size) => {
    // Check both directions, because the later check of the prepared source divides the two ratios the other way round.
    const ratio = size.width / size.height;
    return ratios.every((wanted) => isClose(ratio, wanted) && isClose(wanted, ratio)) ? areaOf(size) : null;
  });
  return onGrid ?? fallback;
}

/** Returns the largest size on the fine grid that matches both ratios, or null if there is none. */
export function gptImage25SourceSize(tier: unknown, photo: Dimensions, output: Dimensions = photo): ImageSize | null {
  const budget = TIERS.get(tier)?.pixelBudget;
  const photoRatio = ratioOf(photo);
  const outputRatio = ratioOf(output);
  if (!budget || !photoRatio || !outputRatio) return null;
  return largestCandidate(FINE_GRID, photoRatio, MIN_AREA, budget, (size) => {
    const ratio = size.width / size.height;
    return isClose(ratio, photoRatio) && isClose(ratio, outputRatio) ? areaOf(size) : null;
  });
}

export function gptImage25Size(tier: unknown, aspect: unknown): ImageSize | null {
  const sides = TIERS.get(tier);
  if (!sides) return null;
  switch (aspect) {
    case '1:1':
      return landscape(sides.square);
    case '3:2':
      return landscape(sides.threeToTwo);
    case '2:3':
      return portrait(sides.threeToTwo);
    case '16:9':
      return landscape(sides.sixteenToNine);
    case '9:16':
      return portrait(sides.sixteenToNine);
    default:
      return null;
  }
}

export function gptImage25AspectRatio(tier: unknown, size: Dimensions): string {
  const aspect = GPT_IMAGE_25_ASPECTS.find((candidate) => {
    const preset = gptImage25Size(tier, candidate);
    return preset?.width === size?.width && preset?.height === size?.height;
  });
  return TIERS.has(tier) && aspect ? aspect : '';
}

/** Returns the allowed size with the highest score. `pictureIn` returns the score, or null to reject a size. */
function largestCandidate(
  grid: number,
  photoRatio: number,
  minArea: number,
  maxArea: number,
  pictureIn: (size: ImageSize) => number | null,
): ImageSize | null {
  let best: ImageSize | null = null;
  let mostPicture = 0;
  for (let width = grid; width <= MAX_SIDE; width += grid) {
    const steps = width / photoRatio / grid;
    for (const height of [Math.floor(steps) * grid, Math.ceil(steps) * grid]) {
      const size = { width, height };
      if (!isAllowed(size, minArea, maxArea)) continue;
      const picture = pictureIn(size);
      if (picture === null || picture <= mostPicture) continue;
      best = size;
      mostPicture = picture;
    }
  }
  return best;
}

function isAllowed({ width, height }: ImageSize, minArea: number, maxArea: number): boolean {
  if (height <= 0 || height > MAX_SIDE) return false;
  if (Math.max(width, height) > MAX_SIDE_RATIO * Math.min(width, height)) return false;
  return width * height >= minArea && width * height <= maxArea;
}

function isClose(ratio: number, wanted: number): boolean {
  return Math.abs(ratio / wanted - 1) <= RATIO_TOLERANCE;
}

/** Returns 0 if the size is missing or one side is more than three times as long as the other. */
function ratioOf(dimensions: Dimensions): number {
  const { width = 0, height = 0 } = dimensions ?? {};
  if (!(width > 0 && height > 0)) return 0;
  const ratio = width / height;
  return ratio >= 1 / MAX_SIDE_RATIO && ratio <= MAX_SIDE_RATIO ? ratio : 0;
}

function areaOf({ width, height }: ImageSize): number {
  return width * height;
}

function tierOf(pixelBudget: number, square: Sides, threeToTwo: Sides, sixteenToNine: Sides): Tier {
  return { pixelBudget, square, threeToTwo, sixteenToNine };
}

function landscape([long, short]: Sides): ImageSize {
  return { width: long, height: short };
}

function portrait([long, short]: Sides): ImageSize {
  return { width: short, height: long };
}
