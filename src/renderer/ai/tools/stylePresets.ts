/** Built-in styles that are available offline. Older results refer to them by id. */
import type { SavedStyle } from './savedStyle.ts';

/**
 * Limits only the presets in this list. `SavedStyle` has a plain string as its category, so saved
 * styles can contain other values.
 */
type StyleCategory = 'Mood' | 'Material' | 'Drawing' | 'Camera' | 'Presentation';

interface StylePreset {
  id: string;
  category: StyleCategory;
  name: { ko: string; en: string };
  /**
   * Becomes `promptText` in `BUILT_IN_STYLES`, the name that saved styles use for the same text.
   */
  prompt: string;
  /** Shown instead of a picture: background, main color and accent. */
  colors: readonly [string, string, string];
}

/**
 * Adds what is needed to show a style in a list. As it extends `SavedStyle`, TypeScript accepts it
 * wherever a saved style is expected, including the two additional fields.
 */
export interface BuiltInStyle extends SavedStyle {
  name: StylePreset['name'];
  colors: StylePreset['colors'];
}

/**
 * Ends the prompt of each preset, so that a style changes the look but not the layout. A new
 * preset must add it itself, because nothing appends it later.
 */
const KEEP = 'Keep the room, the camera and every piece of furniture exactly where they are.';

/**
 * The ids must stay unique and unchanged: `findBuiltInStyle` returns the first match, and a result
 * that only stored an id can't find its style after a rename.
 */
const STYLE_PRESETS: readonly StylePreset[] = [
  {
    id: 'morning-light',
    category: 'Mood',
    name: { ko: '아침 햇살', en: 'Morning light' },
    prompt: `Soft low morning sun through the windows, long gentle shadows, fresh warm air. ${KEEP}`,
    colors: ['#f3e6cf', '#d9b98a', '#fff8ea'],
  },
  {
    id: 'evening-lamps',
    category: 'Mood',
    name: { ko: '저녁 조명', en: 'Evening lamps' },
    prompt: `Blue hour outside, warm 2700 K lamps inside, calm contrast between the two. ${KEEP}`,
    colors: ['#26303f', '#8a5a36', '#f0b36a'],
  },
  {
    id: 'overcast-calm',
    category: 'Mood',
    name: { ko: '흐린 날', en: 'Overcast calm' },
    prompt: `Even overcast daylight, soft shadows, muted true colours. ${KEEP}`,
    colors: ['#c9ced1', '#9aa3a6', '#e6e8e8'],
  },
  {
    id: 'pale-oak',
    category: 'Material',
    name: { ko: '밝은 오크', en: 'Pale oak' },
    prompt: `Replace wood, floor and joinery with pale matt oak, walls in warm white lime plaster. ${KEEP}`,
    colors: ['#efe7da', '#d2b48c', '#b08d60'],
  },
  {
    id: 'walnut-stone',
    category: 'Material',
    name: { ko: '월넛과 스톤', en: 'Walnut and stone' },
    prompt: `Replace joinery with dark oiled walnut, surfaces with honed travertine, metal in brushed bronze. ${KEEP}`,
    colors: ['#d8cdbc', '#4b3426', '#9c7a4f'],
  },
  {
    id: 'raw-concrete',
    category: 'Material',
    name: { ko: '노출 콘크리트', en: 'Raw concrete' },
    prompt: `Walls and ceiling in board-marked exposed concrete, black steel frames, natural linen textiles. ${KEEP}`,
    colors: ['#8f9190', '#5c5e5e', '#d8d2c6'],
  },
  {
    id: 'pencil-sketch',
    category: 'Drawing',
    name: { ko: '연필 스케치', en: 'Pencil sketch' },
    prompt: `An architect's pencil sketch on cream paper, sure lines, light hatching, no colour. ${KEEP}`,
    colors: ['#f5f0e4', '#6a6661', '#2f2d2a'],
  },
  {
    id: 'watercolour',
    category: 'Drawing',
    name: { ko: '수채화', en: 'Watercolour' },
    prompt: `A loose architectural watercolour over fine ink lines, white paper left open at the edges. ${KEEP}`,
    colors: ['#f7f4ee', '#9fb8bd', '#d79b7a'],
  },
  {
    id: 'film-grain',
    category: 'Camera',
    name: { ko: '필름 사진', en: 'Film photograph' },
    prompt: `A medium format film photograph with natural grain, soft highlights and gentle colour. ${KEEP}`,
    colors: ['#d9cbb2', '#7a6f5f', '#3b4038'],
  },
  {
    id: 'magazine',
    category: 'Camera',
    name: { ko: '매거진 컷', en: 'Magazine shot' },
    prompt: `An interiors magazine photograph, balanced daylight, straight verticals, crisp detail. ${KEEP}`,
    colors: ['#f1efea', '#b9b2a5', '#2c2a27'],
  },
  {
    id: 'white-model',
    category: 'Presentation',
    name: { ko: '화이트 모형', en: 'White model' },
    prompt: `A white card architectural model under soft studio light, no textures, clear edges. ${KEEP}`,
    colors: ['#ffffff', '#e4e2de', '#b7b3ac'],
  },
  {
    id: 'competition-board',
    category: 'Presentation',
    name: { ko: '공모전 패널', en: 'Competition panel' },
    prompt: `A competition panel rendering, desaturated surroundings, one warm accent, clean composition. ${KEEP}`,
    colors: ['#e9e6df', '#8d9496', '#c4713d'],
  },
];

/**
 * Built once when the module loads, in the order of the presets. For example, `pale-oak` keeps its
 * id, category, name and colors, gets the label "Pale oak" from its English name, and has its
 * prompt under `promptText` instead of `prompt`.
 */
export const BUILT_IN_STYLES: readonly BuiltInStyle[] = STYLE_PRESETS.map(({ prompt, ...preset }) => ({
  ...preset,
  label: preset.name.en,
  promptText: prompt,
}));

/**
 * Compares the whole id, including upper and lower case. An empty or unknown id returns null, so
 * callers must handle a missing style. `readStyle` in `stylize.ts` uses this for settings that
 * have a `presetId` but no style of their own.
 */
export function findBuiltInStyle(wanted: string): SavedStyle | null {
  const found = BUILT_IN_STYLES.find((style) => style.id === wanted);
  if (!found) return null;
  // Copies the four fields instead of returning `found`. Otherwise `name` and `colors` would be
  // carried into the settings and the request, and the types wouldn't report it.
  const { id, label, category, promptText } = found;
  return { id, label, category, promptText };
}
