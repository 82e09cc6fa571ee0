/** Predefined changes for the whole picture: light, season, and the view from the windows. */
import { INSTRUCTION_KEYS, type InstructionKey, presetInstructionItems } from '../../../../shared/ai/editVocabulary.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { SceneDomain } from '../analysis/analysisItems.ts';

/**
 * Holds at most one preset id per category. A missing key means that nothing changes in that
 * category. The type accepts any string as an id, so values of unknown origin go through
 * `readAtmosphere`.
 */
export type ChosenAtmosphere = { [Key in InstructionKey]?: string };

/**
 * A row holds the category, the id and the prompt, and the order of the rows is the order of the
 * options on the page. `as const` keeps the ids as literal types for `AtmosphereId`, while
 * `satisfies` still checks the categories. A new id also needs an entry in `SCENES` and a
 * translated name.
 */
const ATMOSPHERES = [
  ['lighting', 'morning', 'Shift only the time of day to morning: soft low sunlight, long pale shadows'],
  ['lighting', 'noon', 'Shift only the time of day to noon: bright neutral daylight, short shadows'],
  ['lighting', 'evening', 'Shift only the time of day to evening: warm lamps switched on, blue dusk outside'],
  ['lighting', 'night', 'Shift only the time of day to night: warm lamps, dark windows'],
  ['lighting', 'backlit', 'Light the scene from behind: bright windows, soft dark contours of the furniture'],
  ['lighting', 'cinematic', 'Give the scene cinematic light: warm highlights, teal shadows, strong contrast'],
  ['lighting', 'cold', 'Give the scene cool, even daylight of an overcast winter day'],
  ['lighting', 'godRays', 'Let visible rays of sunlight fall through the windows into slightly hazy air'],
  ['lighting', 'studio', 'Give the scene even studio light: soft, neutral and almost without shadows'],
  ['environment', 'spring', 'Only transform the seasonal atmosphere into spring: fresh green, blossoms'],
  ['environment', 'summer', 'Only transform the seasonal atmosphere into summer: dense green, strong sun'],
  ['environment', 'autumn', 'Only transform the seasonal atmosphere into autumn: golden and red leaves'],
  ['environment', 'winter', 'Only transform the seasonal atmosphere into winter: bare trees, snow on the ground'],
  ['environment', 'rain', 'Change only the weather to rain: wet surfaces, soft gray light'],
  ['viewOutside', 'garden', 'Show a quiet green garden through the windows.'],
  ['viewOutside', 'city', 'Show a city skyline through the windows.'],
  ['viewOutside', 'sea', 'Show the sea and the horizon through the windows.'],
  ['extra', 'tidy', 'Tidy up: remove cables, papers and small clutter.'],
  ['extra', 'plants', 'Add a few natural plants that fit the room.'],
] as const satisfies readonly (readonly [InstructionKey, string, string])[];

export type AtmosphereId = (typeof ATMOSPHERES)[number][1];

const CATALOG = ATMOSPHERES.map(([key, id, prompt]) => ({ key, id, prompt }));

/** Buildings have no view from their windows, and rooms have no weather. */
export function atmosphereKeysFor(domain: SceneDomain | null): readonly InstructionKey[] {
  // One category is hidden in either case. A null domain counts as a room, so it keeps the view
  // from the windows and loses the weather.
  const hidden: InstructionKey = domain === 'exterior' ? 'viewOutside' : 'environment';
  return INSTRUCTION_KEYS.filter((key) => key !== hidden);
}

export function atmospheresOf(wanted: InstructionKey): AtmosphereId[] {
  // `flatMap` filters and picks the id in one pass, and the ids keep their literal types. For
  // `extra` the result is `tidy` and `plants`.
  return ATMOSPHERES.flatMap(([key, id]) => (key === wanted ? [id] : []));
}

export function readAtmosphere(value: unknown): ChosenAtmosphere {
  const chosen = recordOf(value);
  // An id only counts under its own category: `{ lighting: 'noon', extra: 'sea' }` becomes `{
  // lighting: 'noon' }`. Unknown keys and ids are dropped without an error.
  return Object.fromEntries(CATALOG.filter(({ key, id }) => chosen[key] === id).map(({ key, id }) => [key, id]));
}

export function atmospherePrompts(chosen: ChosenAtmosphere): string[] {
  return presetInstructionItems(chosen, CATALOG).map(({ prompt }) => prompt);
}
