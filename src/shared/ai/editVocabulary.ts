/**
 * Converts what users select or type in the image tools into the terms of the server's prompt builder. Labels may be
 * Korean or English.
 */
import { type FigureFacing, type FigureOcclusion, normalizeFacing, normalizeOcclusion } from '../drawing/figures.ts';
import {
  compactTextOf,
  finiteNumberOf,
  firstText,
  type LooseRecord,
  recordOf,
  textOf,
} from '../records/looseValues.ts';

export const SURFACE_KINDS = ['ceiling', 'wall', 'floor', 'rug', 'glass'] as const;
export type SurfaceKind = (typeof SURFACE_KINDS)[number];

/** Walls must come before floors, because "벽지 바닥" is a wall. */
const SURFACE_WORDS: readonly (readonly [SurfaceKind, readonly string[]])[] = [
  ['ceiling', ['ceiling', '천장', '천정']],
  ['wall', ['wall', '벽체', '벽']],
  ['floor', ['floor', '바닥']],
  ['rug', ['rug', 'carpet', '러그', '카펫']],
  ['glass', ['glass', 'glazing', '유리']],
];

export function surfaceKindOfLabel(label: unknown): SurfaceKind | null {
  const text = textOf(label).toLowerCase();
  return SURFACE_WORDS.find(([, words]) => words.some((word) => text.includes(word)))?.[0] ?? null;
}

export interface SurfaceEntry {
  surfaceId: string;
  /** Entries with the same key are shown as one surface. */
  groupKey: string;
  instruction: string;
  refAssetId: string | null;
  refAsset: LooseRecord | null;
}

/**
 * Moves the instruction of a group to its next entry when the first one is removed, because it is saved with the first
 * entry.
 */
export function carrySurfaceInstruction<Entry extends SurfaceEntry>(
  entries: readonly Entry[],
  removedId: string | null,
): readonly Entry[] {
  const removed = entries.find(({ surfaceId }) => surfaceId === removedId);
  if (!removed) return entries;
  const left = entries.filter((entry) => entry !== removed);
  const isFirst = entries.find(({ groupKey }) => groupKey === removed.groupKey) === removed;
  const heir = isFirst && left.find(({ groupKey }) => groupKey === removed.groupKey);
  const { instruction, refAssetId, refAsset } = removed;
  return left.map((entry) => (entry === heir ? { ...entry, instruction, refAssetId, refAsset } : entry));
}

const DESCRIPTOR_FIELDS = ['target_phrase', 'appearance_phrase', 'material', 'sourceLabel', 'label', 'name', 'id'];

/** Returns a description of the surface, or an empty string if nothing is known beyond its kind. */
export function surfaceDescriptorPhrase(surface: LooseRecord, kindLabel: string): string {
  const kind = kindLabel.toLowerCase();
  const phrases = DESCRIPTOR_FIELDS.map((field) => textOf(surface[field]));
  return phrases.find((phrase) => phrase && ![kind, `${kind} surface`].includes(phrase.toLowerCase())) ?? '';
}

const AREA_FIELDS = ['surface', 'material', 'color', 'texture', 'category'] as const;

/** Returns the text that describes an area in the prompt. */
export function areaPromptText(area: LooseRecord, fallbackTitle = 'Area'): string {
  const title = firstText(area.title, area.label, area.name) ?? fallbackTitle;
  const facts = AREA_FIELDS.map((field) => {
    const value = textOf(area[field]);
    return value && `${field.charAt(0).toUpperCase()}${field.slice(1)}: ${value}`;
  });
  const details = [textOf(area.label), textOf(area.name), ...facts].filter(Boolean);
  return [title, ...details.filter((line) => line.toLowerCase() !== title.toLowerCase())].join('\n');
}

export type PersonMotionKey = 'carMotion' | 'car' | 'seated' | 'walking' | 'child' | 'motion' | 'standing';

/** The first match wins: a "child seat" is seated. A word after "=" must match the whole label. */
const MOTION_WORDS: readonly (readonly [PersonMotionKey, readonly string[]])[] = [
  ['carMotion', ['carmotion', 'motioncar']],
  ['car', ['=car', 'vehicle']],
  ['seated', ['seated', 'sitting', 'seat']],
  ['walking', ['walking', 'walk']],
  ['child', ['child', 'kid']],
  ['motion', ['motion', 'moving']],
  ['standing', ['standing', 'person', '=stand']],
];

export function classifyPersonMotionKey(label: unknown): PersonMotionKey | null {
  const text = compactTextOf(label);
  const isNamed = (word: string) => (word.startsWith('=') ? text === word.slice(1) : text.includes(word));
  return MOTION_WORDS.find(([, words]) => words.some(isNamed))?.[0] ?? null;
}

export const peopleStampKey = (label: unknown): PersonMotionKey => classifyPersonMotionKey(label) ?? 'standing';
export const isPeopleStampLabel = (label: unknown): boolean => classifyPersonMotionKey(label) !== null;

export interface StampPlacement {
  sornStampFacing?: FigureFacing;
  sornStampOcclusion?: readonly FigureOcclusion[];
  sornStampSizeSample?: { footY: number; height: number };
}

/** Returns the position and direction of a figure, or an empty object for other stamps. */
export function stampPlacementFields(stamp: LooseRecord): StampPlacement {
  if (!isPeopleStampLabel(stamp.normalizedStampType)) return {};
  const facing = firstText(stamp.sornStampFacing, stamp.facing);
  const occlusion = normalizeOcclusion(stamp.sornStampOcclusion);
  const sample = recordOf(stamp.sornStampSizeSample);
  const [footY, height] = [finiteNumberOf(sample.footY), finiteNumberOf(sample.height)];
  return {
    ...(facing && { sornStampFacing: normalizeFacing(facing) }),
    ...(occlusion.length && { sornStampOcclusion: occlusion }),
    ...(footY !== null && height !== null && height > 0 && { sornStampSizeSample: { footY, height } }),
  };
}

const CONSTRAINTS_HEADER = '[Global Constraints]';
const CONSTRAINTS = [
  '- Change only what is asked for; everything else stays exactly as it is in the source image.',
  '- Keep the camera, the perspective and the size of the image.',
  '- New materials and objects follow the light, the shadows and the scale of the room.',
  '- Do not add text, borders or watermarks.',
];

/** Adds the constraints that apply to every edit, unless the prompt already contains them. */
export function withGlobalConstraints(prompt: string): string {
  if (!prompt.trim()) return CONSTRAINTS.join('\n');
  const lines = prompt.split('\n');
  if (lines.includes(CONSTRAINTS[0] ?? '')) return prompt;
  const header = lines.findIndex((line) => line.trim() === CONSTRAINTS_HEADER);
  if (header < 0) return [CONSTRAINTS_HEADER, ...CONSTRAINTS, '', prompt].join('\n');
  const isRule = (line: string | undefined) => line?.trimStart().startsWith('- ') === true;
  let end = header + 1;
  while (isRule(lines[end])) end += 1;
  return [...lines.slice(0, end), ...CONSTRAINTS, ...lines.slice(end)].join('\n');
}

export const INSTRUCTION_KEYS = ['viewOutside', 'lighting', 'environment', 'extra'] as const;
export type InstructionKey = (typeof INSTRUCTION_KEYS)[number];

export interface PresetInstruction {
  key: InstructionKey;
  id: string;
  category: string;
  label: string;
  prompt: string;
  manifestId: string | null;
  slug: string | null;
}

type InstructionCatalog = readonly (Partial<Omit<PresetInstruction, 'key' | 'id'>> &
  Pick<PresetInstruction, 'key' | 'id'>)[];

const CATEGORY_LABELS: Readonly<Record<InstructionKey, string>> = {
  viewOutside: 'View outside',
  lighting: 'Lighting',
  environment: 'Environment',
  extra: 'Extra',
};

/** Returns one item for each category that has a selected preset. */
export function presetInstructionItems(
  selected: Partial<Record<InstructionKey, string | null>>,
  catalog: InstructionCatalog,
): PresetInstruction[] {
  return INSTRUCTION_KEYS.flatMap((key) => {
    const id = selected[key];
    if (!id) return [];
    const preset = catalog.find((each) => each.id === id && each.key === key);
    return [
      {
        key,
        id,
        category: preset?.category || CATEGORY_LABELS[key],
        label: preset?.label || id.replace(/[-_]+/g, ' '),
        prompt: preset?.prompt ?? '',
        manifestId: preset?.manifestId ?? null,
        slug: preset?.slug ?? null,
      },
    ];
  });
}
