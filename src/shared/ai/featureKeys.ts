/**
 * Finds out which tool created a generation, for history entries, jobs and board nodes of any version of the program.
 */
import {
  compactTextOf,
  firstPresent,
  firstText,
  isRecord,
  type LooseRecord,
  listOf,
  recordOf,
  textOf,
} from '../records/looseValues.ts';
import { readImageEditDomain } from './generationNamePolicy.ts';
import { type ImageEditFeature, normalizeImageEditFeature } from './imageEditFeaturePolicy.ts';

const KNOWN_WORDS = [
  ...['detailedit', 'detaileditor', 'imageeditor', 'imgedit', 'imageedit', 'imagestylizer'],
  ...['concepttoimage', 'concept2img', 'conceptgenerator', 'texttoimage', 'txt2img', 'materialvisualizer'],
];
/** These two must match exactly, including hyphens. */
const EXACT_WORDS = ['img2style', 'style-render'];

/** Like `normalizeImageEditFeature`, but returns null for unknown words. */
export function recognizedImageEditFeature(value: unknown): ImageEditFeature | null {
  const text = textOf(value).toLowerCase();
  return KNOWN_WORDS.includes(compactTextOf(text)) || EXACT_WORDS.includes(text)
    ? normalizeImageEditFeature(text)
    : null;
}

const STYLIZER_LABEL = /^(image stylizer|style render|img2style)\b/i;
const FEATURE_OF_TYPE: Readonly<Record<string, ImageEditFeature>> = {
  IMG2STYLE: 'img2style',
  IMG2IMG: 'detail-edit',
  TEXT_TO_IMAGE: 'textToImage',
};

/** Returns the feature of a job or history entry, or null if it isn't an image generation. */
export function resolveAiFeatureKey(record: LooseRecord): ImageEditFeature | null {
  const options = recordOf(record.options);
  const policy = recordOf(firstPresent(options.requestPolicy, record.requestPolicy));
  const edit = recordOf(firstPresent(options.img2imgEdit, record.img2imgEdit));
  if (readConceptToImageRecipe({ ...options, img2imgEdit: edit, requestPolicy: policy })) return 'conceptToImage';
  const named = [options, policy, edit].flatMap((part) => [part.usageFeature, part.feature]);
  const recognized = recognizedImageEditFeature(firstText(record.usageFeature, ...named, record.feature));
  if (recognized) return recognized;
  const label = firstText(options.publicLabel, policy.publicLabel, record.engineName) ?? '';
  if (STYLIZER_LABEL.test(label)) return 'img2style';
  return FEATURE_OF_TYPE[textOf(record.type).toUpperCase()] ?? null;
}

export interface ResultSource {
  boardId?: unknown;
  sourceAssetId?: unknown;
  sourceNodeId?: unknown;
}

/**
 * Returns the recipe of a concept-to-image result, or null if there is none. Missing source fields are filled from
 * `source`.
 */
export function readConceptToImageRecipe(data: LooseRecord, source: ResultSource = {}): LooseRecord | null {
  const parts = [data, recordOf(data.img2imgEdit), recordOf(data.requestPolicy)];
  const recipe = parts.map(({ conceptToImageRecipe }) => conceptToImageRecipe).find(isRecord);
  if (!recipe) return null;
  const { boardId, sourceAssetId, sourceNodeId } = source;
  return {
    ...recipe,
    boardId: firstPresent(recipe.boardId, boardId),
    sourceAssetId: firstPresent(recipe.sourceAssetId, sourceAssetId),
    sourceNodeId: firstPresent(recipe.sourceNodeId, sourceNodeId),
  };
}

/** Returns what the user asked for, such as the prompt, or null if there is no text. */
export function historyRecipeLabel(record: LooseRecord): string | null {
  const edit = recordOf(firstPresent(recordOf(record.options).img2imgEdit, record.img2imgEdit));
  const request = recordOf(
    listOf(edit.editRequests)
      .map(recordOf)
      .find(({ prompt, label }) => firstText(prompt, label)),
  );
  return firstText(
    ...[request.label, request.targetLabel, request.prompt, edit.basePrompt, record.prompt],
    ...[record.displayLabel, record.display_label, record.engineLabel, record.engine_label, record.engineName],
  );
}

interface GroupedEntry {
  id: string;
  createdAt?: string | null;
  sourceAssetId?: string | null;
}

export interface SourceGroup<Entry> {
  key: string;
  sourceAssetId: string | null;
  /** Ordered from oldest to newest. */
  entries: Entry[];
}

/** Groups results by their source image. The group with the newest result comes first. */
export function groupHistoryBySource<Entry extends GroupedEntry>(entries: readonly Entry[]): SourceGroup<Entry>[] {
  const timeOf = ({ createdAt }: Entry) => Date.parse(createdAt ?? '') || 0;
  const keyOf = ({ id, sourceAssetId }: Entry) => (sourceAssetId ? `source:${sourceAssetId}` : `entry:${id}`);
  return [...Map.groupBy(entries, keyOf)]
    .map(([key, members]) => ({
      key,
      sourceAssetId: members[0]?.sourceAssetId || null,
      entries: members.toSorted((a, b) => timeOf(a) - timeOf(b)),
    }))
    .toSorted((a, b) => timeOf(b.entries.at(-1) as Entry) - timeOf(a.entries.at(-1) as Entry));
}

export type ReopenTarget =
  | { tool: 'threed' | 'video'; historyId: string }
  | { tool: 'image-edit'; feature: ImageEditFeature | null; domain: string | null; historyId: string };

/** Returns the tool in which a result can be opened again. `data` belongs to its node, if it is on a board. */
export function resultReopenTarget(entry: LooseRecord, data: LooseRecord = {}): ReopenTarget {
  const historyId = firstText(data.historyId, entry.id) ?? '';
  const type = (firstText(data.historyType, entry.type) ?? '').toUpperCase();
  if (type === 'THREED' || data.assetType === 'model_3d') return { tool: 'threed', historyId };
  if (type === 'VIDEO' || data.assetType === 'video') return { tool: 'video', historyId };
  const domain = readImageEditDomain(data) ?? readImageEditDomain(entry);
  return { tool: 'image-edit', feature: resolveAiFeatureKey(entry), domain, historyId };
}
