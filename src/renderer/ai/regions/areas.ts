/**
 * The areas of a picture that the user wants to change. Adding, removing and selecting areas can be undone. The
 * requested changes are not part of the undo history, so a restored area still has its request.
 */
import type { PersonMotionKey } from '../../../shared/ai/editVocabulary.ts';
import type { MaskShape } from '../kit/mask/maskShapes.ts';
import type { AnalysisItem } from './analysis/analysisItems.ts';

export interface AreaReference {
  assetId: string;
  label: string;
}

export interface AreaFacts {
  /** Empty if the user has selected the area manually and not named it. */
  label: string;
  prompt: string;
  /** A reference picture of the wanted material or object. */
  reference: AreaReference | null;
  /** The detected item that the area was created from. */
  item: AnalysisItem | null;
  /** A person or vehicle that will be added there. Null if the existing content is changed. */
  figure: PersonMotionKey | null;
}

export interface Selection {
  id: string;
  shapes: readonly MaskShape[];
}

export interface Areas {
  selections: readonly Selection[];
  facts: Readonly<Record<string, AreaFacts>>;
  activeId: string | null;
  past: readonly (readonly Selection[])[];
  future: readonly (readonly Selection[])[];
}

export interface Area extends Selection, AreaFacts {
  /** Starts at 1. */
  number: number;
  color: string;
}

export const FIGURES: readonly PersonMotionKey[] = [
  'standing',
  'seated',
  'walking',
  'child',
  'motion',
  'car',
  'carMotion',
];

/** Each area has a mask and possibly a reference picture, and GPT accepts at most 16 pictures in a request. */
export const MOST_AREAS = 6;
const COLORS = ['#e5484d', '#3e63dd', '#30a46c', '#f76b15', '#8e4ec6', '#00a2c7'] as const;
const NO_FACTS: AreaFacts = { label: '', prompt: '', reference: null, item: null, figure: null };
/** Limits the history, because it keeps the mask pictures of detected items in memory. */
const MOST_STEPS = 200;

export const NO_AREAS: Areas = { selections: [], facts: {}, activeId: null, past: [], future: [] };

export function listAreas({ selections, facts }: Areas): Area[] {
  return selections.map((selection, index) => ({
    ...NO_FACTS,
    ...facts[selection.id],
    ...selection,
    number: index + 1,
    color: COLORS[index % COLORS.length] ?? COLORS[0],
  }));
}

export function activeAreaOf(areas: Areas): Area | null {
  return listAreas(areas).find(({ id }) => id === areas.activeId) ?? null;
}

export function addArea(areas: Areas, id: string, facts: Partial<AreaFacts> = {}): Areas {
  if (areas.selections.length >= MOST_AREAS) return areas;
  const added = withStep(areas, [...areas.selections, { id, shapes: [] }]);
  return { ...added, activeId: id, facts: { ...areas.facts, [id]: { ...NO_FACTS, ...facts } } };
}

export function removeArea(areas: Areas, id: string): Areas {
  const index = areas.selections.findIndex((selection) => selection.id === id);
  const left = areas.selections.filter((selection) => selection.id !== id);
  const next = left[Math.min(index, left.length - 1)] ?? null;
  const activeId = areas.activeId === id ? (next?.id ?? null) : areas.activeId;
  return index < 0 ? areas : { ...withStep(areas, left), activeId };
}

export function describeArea(areas: Areas, id: string, facts: Partial<AreaFacts>): Areas {
  return { ...areas, facts: { ...areas.facts, [id]: { ...NO_FACTS, ...areas.facts[id], ...facts } } };
}

/** If there are no areas yet, the first stroke creates one with the id `newId`. */
export function drawInArea(areas: Areas, shape: MaskShape, newId: string): Areas {
  const active = areas.selections.find(({ id }) => id === areas.activeId) ?? null;
  const id = active?.id ?? newId;
  const shapes = [...(active?.shapes ?? []), shape];
  const selections = active
    ? areas.selections.map((selection) => (selection === active ? { id, shapes } : selection))
    : [...areas.selections, { id, shapes }];
  if (selections.length > MOST_AREAS) return areas;
  return { ...withStep(areas, selections), activeId: id };
}

/** Shows the areas of an earlier edit. Undo restores the previous ones. */
export function replaceAreas(areas: Areas, selections: readonly Selection[], facts: Areas['facts']): Areas {
  const replaced = withStep(areas, selections);
  return { ...replaced, facts: { ...areas.facts, ...facts }, activeId: selections[0]?.id ?? null };
}

export function undoStep(areas: Areas): Areas {
  const before = areas.past.at(-1);
  if (!before) return areas;
  return withActive({
    ...areas,
    selections: before,
    past: areas.past.slice(0, -1),
    future: [...areas.future, areas.selections],
  });
}

export function redoStep(areas: Areas): Areas {
  const next = areas.future.at(-1);
  if (!next) return areas;
  return withActive({
    ...areas,
    selections: next,
    past: [...areas.past, areas.selections],
    future: areas.future.slice(0, -1),
  });
}

function withStep(areas: Areas, selections: readonly Selection[]): Areas {
  return { ...areas, selections, past: [...areas.past, areas.selections].slice(-MOST_STEPS), future: [] };
}

/** After undo or redo, the active area may no longer exist. */
function withActive(areas: Areas): Areas {
  const isThere = areas.selections.some(({ id }) => id === areas.activeId);
  return isThere ? areas : { ...areas, activeId: areas.selections.at(-1)?.id ?? null };
}
