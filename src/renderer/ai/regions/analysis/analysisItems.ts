/** The result of a scene analysis: the surfaces and objects in a picture, with their positions. */
import type { Point } from '../../../../shared/board/model.ts';
import {
  compactTextOf,
  finiteNumberOf,
  firstText,
  type LooseRecord,
  listOf,
  recordOf,
  textOf,
} from '../../../../shared/records/looseValues.ts';
import { applyBoxCorrections, type Box, getBoxArea, readBox } from '../../../../shared/vision/boxGeometryHelper.ts';

/**
 * The fields have the names that the server uses, because they are sent back to it with an edit. Positions are in
 * thousandths of the picture.
 */
export type AnalysisItem = {
  id: string;
  label: string;
  x: number;
  y: number;
  box_2d: Box | null;
  /** The box that is passed to the segmentation. */
  samBox_2d: Box | null;
  surface: string;
  category: string;
  material: string;
  texture: string;
  sam_prompt: string;
  /** A description of the surface and its borders. Only set for buildings. */
  target_phrase: string;
  boundary_phrase: string;
};

export interface AnalysisSnapshot {
  sceneType: string | null;
  /** The number of items in the model's answer. */
  originalCount: number;
  items: readonly AnalysisItem[];
}

const MOST_ITEMS = 16;
const MOST_EXTERIOR_ITEMS = 14;
const EXTERIOR_SCENE = 'ExteriorAppearance';

export function normalizeAnalysis(answer: unknown): AnalysisSnapshot {
  const { elements, surfaces, scene_type } = recordOf(answer);
  const found = [elements, surfaces, answer].find(Array.isArray) ?? [];
  return { ...snapshotOf(found, MOST_ITEMS, 'normalizeAnalysis'), sceneType: textOf(scene_type) || null };
}

export function normalizeExteriorAppearanceAnalysis(answer: unknown): AnalysisSnapshot {
  const { elements, candidates } = recordOf(answer);
  const found = [elements, candidates, answer].find(Array.isArray) ?? [];
  const snapshot = snapshotOf(found, MOST_EXTERIOR_ITEMS, 'normalizeExteriorAppearanceAnalysis');
  return { ...snapshot, sceneType: EXTERIOR_SCENE };
}

function snapshotOf(found: readonly unknown[], most: number, name: string) {
  const items = withoutRepeats(found.flatMap((item) => normalizeItem(recordOf(item)) ?? []));
  if (items.length > most) {
    const counts = { received: found.length, kept: most, normalized: items.length, dropped: items.length - most };
    console.warn(`[${name}] the model returned too many items:`, counts);
  }
  return { originalCount: found.length, items: applyBoxCorrections(items.slice(0, most)) };
}

/** Returns null for an item without a name or a position. */
function normalizeItem(item: LooseRecord): AnalysisItem | null {
  const pin = recordOf(item.pin_position);
  const x = finiteNumberOf(item.x) ?? finiteNumberOf(pin.x);
  const label = firstText(item.label, item.name);
  if (!label || x === null) return null;
  const y = finiteNumberOf(item.y) ?? finiteNumberOf(pin.y) ?? 0;
  const text = (field: keyof AnalysisItem) => textOf(item[field]);
  return {
    // The position, not the index: items of several answers are merged, and their ids must be different.
    id: text('id') || `item_${text('surface')}_${x}_${y}`,
    label,
    x,
    y,
    box_2d: readBox(item.box_2d_normalized) ?? readBox(item.box_2d),
    samBox_2d: readBox(item.samBox_2d),
    surface: text('surface').toLowerCase(),
    category: text('category'),
    material: text('material'),
    texture: text('texture'),
    sam_prompt: text('sam_prompt'),
    target_phrase: text('target_phrase'),
    boundary_phrase: text('boundary_phrase'),
  };
}

/** Removes duplicates, because models sometimes list the same item twice. */
function withoutRepeats(items: readonly AnalysisItem[]): AnalysisItem[] {
  const isSame = (one: AnalysisItem, other: AnalysisItem) =>
    one.surface === other.surface && Math.hypot(one.x - other.x, one.y - other.y) < 8;
  return items.filter((item, index) => !items.slice(0, index).some((before) => isSame(before, item)));
}

export function readAnalysis(saved: unknown): AnalysisSnapshot | null {
  const { sceneType, originalCount, items } = recordOf(saved);
  if (!Array.isArray(items)) return null;
  const read = items.flatMap((item) => normalizeItem(recordOf(item)) ?? []);
  return {
    sceneType: textOf(sceneType) || null,
    originalCount: finiteNumberOf(originalCount) ?? read.length,
    items: applyBoxCorrections(read),
  };
}

/** Returns the center of the item's box, or its own position if it has no box. */
export function analysisItemCenter(value: unknown): Point {
  const item = recordOf(value);
  const box = listOf(item.box_2d_normalized).length ? item.box_2d_normalized : item.box_2d;
  const [top, left, bottom, right] = listOf(box).map(finiteNumberOf);
  if (top != null && left != null && bottom != null && right != null) {
    return { x: Math.round((left + right) / 2), y: Math.round((top + bottom) / 2) };
  }
  return { x: finiteNumberOf(item.x) ?? 0, y: finiteNumberOf(item.y) ?? 0 };
}

export type SceneDomain = 'interior' | 'exterior';

/** Words for exteriors come first, because the descriptions of buildings also mention walls and floors. */
const SCENE_WORDS: readonly (readonly [SceneDomain, RegExp])[] = [
  ['exterior', /\b(?:facade|roof|balcony|terrace|yard|driveway|garage|landscape|architecture|exterior)\b/],
  ['interior', /\b(?:wall|floor|ceiling|rug|carpet|sofa|bed|kitchen|cabinet|countertop|room|interior)\b/],
];

export function classifySceneFromAnalysisItems(items: readonly unknown[]): SceneDomain | null {
  const words = items.map(recordOf).flatMap(({ label, name, category }) => [label, name, category].map(textOf));
  const text = words.join(' ').toLowerCase();
  return SCENE_WORDS.find(([, word]) => word.test(text))?.[0] ?? null;
}

/** A second analysis only replaces the first result of a surface if it covers at least this share of it. */
const COVERAGE_THRESHOLD = 0.6;
/** There can be several of each. If the second analysis finds fewer than the first one, it has missed some. */
const COUNTED_SURFACES = ['wall', 'window', 'door'];

export function auditCoversCurrentItems(
  surface: string,
  current: readonly AnalysisItem[],
  audited: readonly AnalysisItem[],
): boolean {
  const [before, after] = [current, audited].map((items) => items.filter((item) => item.surface === surface));
  if (!before?.length || !after?.length) return false;
  if (COUNTED_SURFACES.includes(surface) && after.length < before.length) return false;
  const area = before.reduce((sum, { box_2d }) => sum + getBoxArea(box_2d), 0);
  if (area === 0) return false;
  const covered = before.reduce((sum, { box_2d }) => {
    const shared = after.reduce((all, item) => all + sharedArea(box_2d, item.box_2d), 0);
    return sum + Math.min(getBoxArea(box_2d), shared);
  }, 0);
  return covered / area >= COVERAGE_THRESHOLD;
}

function sharedArea(one: Box | null, other: Box | null): number {
  if (!one || !other) return 0;
  const high = Math.min(one[2], other[2]) - Math.max(one[0], other[0]);
  const wide = Math.min(one[3], other[3]) - Math.max(one[1], other[1]);
  return Math.max(0, high) * Math.max(0, wide);
}

/** Replaces the items of one surface with those of a second analysis, unless the first result is better. */
export function mergeAudit(
  current: readonly AnalysisItem[],
  audited: readonly AnalysisItem[],
  surface: string,
): readonly AnalysisItem[] {
  const found = audited.filter((item) => item.surface === surface);
  const hasSurface = current.some((item) => item.surface === surface);
  if (hasSurface && !auditCoversCurrentItems(surface, current, found)) return current;
  const kept = current.filter((item) => item.surface !== surface);
  return applyBoxCorrections(withoutRepeats([...kept, ...found]).slice(0, MOST_ITEMS));
}

/** Returns the scene type that the server expects, or null for an unknown word. */
export function normalizeAnalysisScene(scene: unknown): string | null {
  const word = textOf(scene).toLowerCase();
  const known = ['detail-edit', 'material-surfaces'].find((name) => compactTextOf(name) === compactTextOf(word));
  if (known) return known;
  if (word.includes('interior')) return 'interior';
  return /exterior|architecture|building/.test(word) ? 'exterior' : null;
}
