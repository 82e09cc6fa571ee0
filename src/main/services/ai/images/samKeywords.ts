/**
 * Reduces each object that an analysis found in an image to one plain word, which is the prompt for a segmentation
 * model.
 */
import { type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';

const COLORS = words(
  'black white gray grey brown beige red blue green yellow orange purple pink dark light bright pale',
);
const MATERIALS = words(
  'wood wooden leather fabric painted plaster tile ceramic concrete metal aluminum glass stone carpet stucco brick',
);
/** Surfaces that a segmentation model finds as a whole. */
export const SAM_SURFACES = words(
  'wall floor ceiling facade roof window door sky tree road walkway building landscape structure surface rug',
);
const ALIASES = new Map([
  ...aliases('wall', 'walls wallpaper'),
  ...aliases('floor', 'flooring floors'),
  ...aliases('rug', 'rugs carpet'),
  ...aliases('ceiling', 'ceilings ceiling_panel'),
  ...aliases('window', 'window_frame windows glass'),
  ...aliases('facade', 'facade_finish main_facade exterior_wall'),
  ...aliases('roof', 'roofing'),
  ...aliases('tree', 'trees'),
  ...aliases('landscape', 'planting landscaping'),
  ...aliases('walkway', 'sidewalk'),
  ...aliases('road', 'pavement'),
  ...aliases('building', 'surrounding_building'),
]);

/** Builds results without masks for an analysis whose segmentation returned none. */
export function createSamFallbackResults(elements: readonly LooseRecord[], errorMessage?: string): LooseRecord[] {
  return elements.map((element, index) => ({
    ...element,
    id: resolveMaskMergeId(element, index),
    sam_prompt: resolveSamPromptForElement(element),
    sam_hint: element.sam_hint || null,
    maskUrl: null,
    isMaskAvailable: false,
    error: Boolean(errorMessage),
    ...(errorMessage && { errorMessage }),
  }));
}

export function resolveMaskMergeId({ id, sornRegionId, analysisAreaId }: LooseRecord, index: number): string {
  const named = [id, sornRegionId, analysisAreaId].map((value) => String(value ?? '').trim()).find(Boolean);
  return named ?? `analysis_element_${index}`;
}

export function resolveSamPromptForElement({ sam_prompt, surface, category, id, label }: LooseRecord): string {
  return [sam_prompt, surface, category, id, label].map(normalizeSamPrompt).find(Boolean) ?? 'object';
}

/**
 * Reduces a phrase to its object: "White painted brick wall" becomes "wall". Returns null if the text names only colors
 * and materials.
 */
export function normalizeSamPrompt(value: unknown): string | null {
  const text = textOf(value)
    .toLowerCase()
    .replace(/[^a-z\d]+/g, ' ')
    .trim();
  const alias = ALIASES.get(text.replaceAll(' ', '_'));
  if (alias) return alias;
  const named = text.split(' ').filter((word) => word && !COLORS.includes(word) && !MATERIALS.includes(word));
  const surface = named.find((word) => ALIASES.has(word) || SAM_SURFACES.includes(word));
  return surface ? (ALIASES.get(surface) ?? surface) : (named[0] ?? null);
}

function words(text: string): readonly string[] {
  return text.split(' ');
}

function aliases(keyword: string, keys: string): [string, string][] {
  return words(keys).map((key) => [key, keyword]);
}
