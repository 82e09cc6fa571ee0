/**
 * What the user has marked on a picture: the areas to change, the people and vehicles to add, and the sketch. All marks
 * share one undo history. The requested changes are not part of it, so a restored area still has its request.
 */
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { MaskShape } from '../kit/mask/maskShapes.ts';
import type { BoardPhoto } from '../kit/source/sourcePicture.ts';
import type { AnalysisItem } from './analysis/analysisItems.ts';
import type { Figure } from './figures/figure.ts';
import type { SketchMark } from './sketch/sketchMarks.ts';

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
}

export interface Selection {
  id: string;
  /** Empty for a figure. */
  shapes: readonly MaskShape[];
  /** A person or vehicle to add. Null if the existing content is changed. */
  figure: Figure | null;
}

interface Marks {
  selections: readonly Selection[];
  sketch: readonly SketchMark[];
}

export interface Areas extends Marks {
  facts: Readonly<Record<string, AreaFacts>>;
  /** The id of an area, or `SKETCH` while the user is sketching. */
  activeId: string | null;
  /** The run that was started with these areas. Null if they were changed since. */
  jobId: string | null;
  /** The photo that was marked. Undefined for pictures from other places. */
  photo?: BoardPhoto;
  past: readonly Marks[];
  future: readonly Marks[];
}

export interface Area extends Selection, AreaFacts {
  /** Starts at 1. */
  number: number;
  color: string;
}

export const SKETCH = 'sketch';

/** Each area has a mask and possibly a reference picture, and GPT accepts at most 16 pictures in a request. */
export const MOST_AREAS = 6;
const COLORS = ['#e5484d', '#3e63dd', '#30a46c', '#f76b15', '#8e4ec6', '#00a2c7'] as const;
const NO_FACTS: AreaFacts = { label: '', prompt: '', reference: null, item: null };
/** Limits the history, because it keeps the mask pictures of detected items in memory. */
const MOST_STEPS = 200;

export const NO_AREAS: Areas = {
  selections: [],
  sketch: [],
  facts: {},
  activeId: null,
  jobId: null,
  past: [],
  future: [],
};

export function listAreas({ selections, facts }: Areas): Area[] {
  return selections.map((selection, index) => ({
    ...NO_FACTS,
    ...memberOf(facts, selection.id),
    ...selection,
    number: index + 1,
    color: COLORS[index % COLORS.length] ?? COLORS[0],
  }));
}

export function activeAreaOf(areas: Areas): Area | null {
  return listAreas(areas).find(({ id }) => id === areas.activeId) ?? null;
}

export function addArea(areas: Areas, id: string, facts: Partial<AreaFacts> = {}, figure: Figure | null = null): Areas {
  if (areas.selections.length >= MOST_AREAS) return areas;
  const added = withStep(areas, { selections: [...areas.selections, { id, shapes: [], figure }] });
  return { ...added, activeId: id, facts: { ...areas.facts, [id]: { ...NO_FACTS, ...facts } } };
}

export function removeArea(areas: Areas, id: string): Areas {
  const index = areas.selections.findIndex((selection) => selection.id === id);
  const left = areas.selections.filter((selection) => selection.id !== id);
  const next = left[Math.min(index, left.length - 1)] ?? null;
  const activeId = areas.activeId === id ? (next?.id ?? null) : areas.activeId;
  return index < 0 ? areas : { ...withStep(areas, { selections: left }), activeId };
}

export function describeArea(areas: Areas, id: string, facts: Partial<AreaFacts>): Areas {
  return {
    ...areas,
    jobId: null,
    facts: { ...areas.facts, [id]: { ...NO_FACTS, ...memberOf(areas.facts, id), ...facts } },
  };
}

/**
 * If there are no areas yet, the first stroke creates one with the id `newId`. `areaId` is the area in which the user has
 * started the selection. Finding an object takes a while, and another area may be active by then.
 */
export function drawInArea(areas: Areas, shape: MaskShape, newId: string, areaId: string | null = null): Areas {
  const changed = areas.selections.find(({ id }) => id === (areaId ?? areas.activeId)) ?? null;
  if (areaId && !changed) return areas;
  const id = changed?.id ?? newId;
  const shapes = [...(changed?.shapes ?? []), shape];
  const selections = changed
    ? areas.selections.map((selection) => (selection === changed ? { ...selection, shapes } : selection))
    : [...areas.selections, { id, shapes, figure: null }];
  if (selections.length > MOST_AREAS) return areas;
  return { ...withStep(areas, { selections }), activeId: areaId ? areas.activeId : id };
}

/**
 * Adds the outline of a detected item, which arrives seconds after its area. Not a step of its own: undo then removes the
 * whole area, and the user can still redo what was undone in the meantime.
 */
export function outlineArea(areas: Areas, id: string, shape: MaskShape): Areas {
  const isDrawn = areas.selections.some((selection) => selection.id === id && selection.shapes.length > 0);
  if (isDrawn) return areas;
  const outlined = <Step extends Marks>(step: Step): Step => ({
    ...step,
    selections: step.selections.map((selection) =>
      selection.id === id && !selection.shapes.length ? { ...selection, shapes: [shape] } : selection,
    ),
  });
  return { ...outlined(areas), past: areas.past.map(outlined), future: areas.future.map(outlined) };
}

/** With `isContinued`, the change belongs to the last undo step, as for every movement of a drag. */
export function changeFigure(areas: Areas, id: string, changes: Partial<Figure>, isContinued = false): Areas {
  const selections = areas.selections.map((selection) =>
    selection.id === id && selection.figure ? { ...selection, figure: { ...selection.figure, ...changes } } : selection,
  );
  return isContinued ? { ...areas, jobId: null, selections } : withStep(areas, { selections });
}

export function changeSketch(areas: Areas, sketch: readonly SketchMark[]): Areas {
  return withStep(areas, { sketch });
}

/** Shows the marks of an earlier edit. Undo restores the previous ones. */
export function replaceMarks(areas: Areas, marks: Marks, facts: Areas['facts']): Areas {
  const activeId = marks.selections[0]?.id ?? (marks.sketch.length > 0 ? SKETCH : null);
  return { ...withStep(areas, marks), facts: { ...areas.facts, ...facts }, activeId };
}

/**
 * Keeps only the texts if the photo was cropped, rotated or replaced on its board since it was marked. The marks would then
 * lie on other parts of it.
 */
export function fitToPhoto(areas: Areas, photo: BoardPhoto | undefined): Areas {
  if (!photo || isSameValue(photo, areas.photo)) return areas;
  const isUnmarked = areas.selections.length === 0 && areas.sketch.length === 0;
  if (!areas.photo) return isUnmarked ? areas : { ...areas, photo };
  const selections = areas.selections
    .filter(({ figure }) => !figure)
    .map(({ id }) => ({ id, shapes: [], figure: null }));
  const facts = Object.entries(areas.facts).map(([id, fact]) => [id, { ...fact, item: null }]);
  const texts = { selections, facts: Object.fromEntries(facts), sketch: [], past: [], future: [] };
  return withActive({ ...areas, ...texts, photo });
}

export function undoStep(areas: Areas): Areas {
  const before = areas.past.at(-1);
  if (!before) return areas;
  const { past, future } = areas;
  return withActive({
    ...areas,
    ...before,
    jobId: null,
    past: past.slice(0, -1),
    future: [...future, marksOf(areas)],
  });
}

export function redoStep(areas: Areas): Areas {
  const next = areas.future.at(-1);
  if (!next) return areas;
  const { past, future } = areas;
  return withActive({
    ...areas,
    ...next,
    jobId: null,
    past: [...past, marksOf(areas)],
    future: future.slice(0, -1),
  });
}

const marksOf = ({ selections, sketch }: Marks): Marks => ({ selections, sketch });

function withStep(areas: Areas, changed: Partial<Marks>): Areas {
  const past = [...areas.past, marksOf(areas)].slice(-MOST_STEPS);
  return { ...areas, ...changed, jobId: null, past, future: [] };
}

/** After undo or redo, the active area may no longer exist. */
function withActive(areas: Areas): Areas {
  const isThere = areas.activeId === SKETCH || areas.selections.some(({ id }) => id === areas.activeId);
  return isThere ? areas : { ...areas, activeId: areas.selections.at(-1)?.id ?? null };
}
