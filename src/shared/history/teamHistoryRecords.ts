/**
 * Validates the records of an organization's history. Records with any other structure are rejected completely, so
 * other modules don't need to check their fields. The server validates recipes with the same rules before it accepts a
 * job.
 */
import { z } from 'zod';
import type { TeamRecipeName } from '../ai/aiJobTable.ts';
import { GPT_IMAGE_25_MODELS, GPT_IMAGE_25_QUALITIES } from '../ai/gptImage25Options.ts';
import { TEAM_IMAGE_EDIT_FEATURES } from '../ai/imageEditFeaturePolicy.ts';
import { ALWAYS_AUDIO_VIDEO_MODELS, normalizeTeamVideoOptions } from '../ai/teamVideoOptions.ts';
import { teamVideoModelLabel } from '../ai/teamVideoRecipe.ts';
import { TEXTURE_FEATURE_VARIANTS } from '../ai/textureVariants.ts';
import { codedError } from '../errors/codedError.ts';
import { MAX_ASSET_BYTES, MAX_TEAM_VIDEO_BYTES } from '../limits.ts';
import { deepFreeze } from '../records/exactRecord.ts';
import { isRecord, type LooseRecord, recordOf } from '../records/looseValues.ts';
import { anyCaseUuid, anyValue, sha256Hex, wholeNumber } from '../records/shapes.ts';
import { organizationId, teamBoardId, teamFolderId, teamProjectId } from '../teams/teamValues.ts';
import { normalizeTeamTileRecipe } from '../tiles/teamTileRecipe.ts';
import type { TeamHistoryDetailItem, TeamHistoryItem, TeamHistoryRecipe } from './teamHistory.ts';

export const TEAM_TEXTURE_MODEL = 'fal-ai/zivodo/material/extract';
export const TEAM_GEMINI_MODELS = ['gemini-3.1-flash-image', 'gemini-3-pro-image'] as const;

/**
 * Rejects text with surrounding spaces instead of trimming it, so the accepted value is exactly
 * the received one. The length is counted in UTF-16 units, and control characters such as line
 * breaks are refused.
 */
export const boundedText = (longest: number) =>
  z
    .string()
    .min(1)
    .max(longest)
    .refine((text) => text === text.trim() && !/[\u0000-\u001f\u007f]/.test(text));
export const historyLabel = boundedText(160);
/**
 * The pattern requires a time zone and allows at most six decimals of a second. `Date.parse` then
 * refuses values that only look right, such as month 13.
 */
export const historyTime = z
  .string()
  .regex(/^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(\.\d{1,6})?(Z|[+-]\d{2}:\d{2})$/)
  .refine((text) => !Number.isNaN(Date.parse(text)));
export const teamHistoryId = boundedText(160);
/** Kept in its original letter case, because the response must contain the requested id. */
const uuid = z.string().refine((text) => anyCaseUuid.safeParse(text).success);

/**
 * Accepts upper-case digits too and leaves the letter case as it is, so two ids of the same asset
 * can differ as strings.
 */
const anyCaseAssetId = z.string().regex(/^[0-9a-f]{64}$/i);
const size = z.strictObject({ width: wholeNumber(1), height: wholeNumber(1) });
/**
 * Checks only that the value is a record. Its contents pass unchecked, so code that reads them
 * must expect any fields.
 */
const anyRecord = z.custom<LooseRecord>(isRecord);
const generationSize = z.enum(['1K', '2K', '4K']);
const teamImageFeature = z.string().refine((feature) => TEAM_IMAGE_EDIT_FEATURES.includes(feature));

/**
 * The fields that list items and detail items share. This is a plain object and not a schema so
 * that both strict shapes below can spread it.
 */
const item = {
  historyId: teamHistoryId,
  organizationId,
  projectId: teamProjectId,
  boardFolderId: teamFolderId,
  boardId: teamBoardId,
  actorUserId: uuid.nullable(),
  historyFeature: boundedText(80),
  historySurface: boundedText(80),
  displayLabel: historyLabel,
  type: boundedText(80),
  status: boundedText(80),
  createdAt: historyTime,
};
const result = z.strictObject({
  assetId: anyCaseAssetId,
  mimeType: boundedText(160),
  fileExt: boundedText(32),
  sizeBytes: wholeNumber(1),
});
const itemShape = z.strictObject(item);
/**
 * `recipe` accepts anything here because its structure depends on its own feature and model.
 * `normalizeDetailItem` checks it in a second step.
 */
const detailShape = z.strictObject({ ...item, recipe: anyValue, result: result.nullable() });

/**
 * The most pixels for each size name. The limit of 1K is 1536 × 1024, of 2K 2048 × 2048, and of 4K
 * 3840 × 2160.
 */
const LARGEST_AREA = { '1K': 1_572_864, '2K': 4_194_304, '4K': 8_294_400 } as const;
const gptSide = wholeNumber(16, 3840).multipleOf(16);
/**
 * Shared by new images and edits with these models. The prompt is measured in code points, so an
 * emoji outside the basic plane counts as one character and not as two.
 */
const gptText = {
  model: z.enum(GPT_IMAGE_25_MODELS),
  prompt: z.string().refine((text) => text.trim() !== '' && [...text].length <= 32_000),
  size: generationSize,
  quality: z.enum(GPT_IMAGE_25_QUALITIES),
  imageSize: z.strictObject({ width: gptSide, height: gptSide }),
  background: z.enum(['opaque', 'transparent']),
};
/**
 * Shared by both shapes for image edits. The three records must be present, but each can be null.
 */
const imageEdit = {
  feature: teamImageFeature,
  sourceAssetId: anyCaseAssetId,
  output: anyRecord.nullable(),
  requestPolicy: anyRecord.nullable(),
  img2imgEdit: anyRecord.nullable(),
};
/**
 * Each side is already a multiple of 16 up to 3840; this checks how the sides work together. For
 * example, 3840 × 1280 has exactly the widest ratio of 3 to 1, but its 4,915,200 pixels are only
 * allowed for 4K. 3840 × 1024 is refused for every size, because its ratio is 3.75.
 */
const hasGptSize = ({ size, imageSize }: z.output<z.ZodObject<typeof gptText>>) => {
  const { width, height } = imageSize;
  const area = width * height;
  return area >= 655_360 && area <= LARGEST_AREA[size] && Math.max(width, height) <= 3 * Math.min(width, height);
};

const point = z.strictObject({ x: wholeNumber(), y: wholeNumber() });
/**
 * Three points are the fewest that can enclose an area.
 */
const eraseRegion = z.strictObject({
  id: z.string().refine((id) => id.trim() !== ''),
  points: z.array(point).min(3).max(256),
});

/**
 * One entry for each structure, not for each feature: `text_to_image` has two, depending on the
 * model. All are strict, so an additional field makes a recipe invalid. A new entry is only used
 * once `shapeOf` can return it.
 */
const SHAPES = {
  gptText: z.strictObject({ feature: z.literal('text_to_image'), ...gptText }).refine(hasGptSize),
  gptImage: z.strictObject({ ...gptText, ...imageEdit }).refine(hasGptSize),
  geminiImage: z.strictObject({
    ...imageEdit,
    model: z.enum(TEAM_GEMINI_MODELS),
    prompt: z.string(),
    size: generationSize,
  }),
  textToImage: z.strictObject({
    feature: z.literal('text_to_image'),
    model: z.enum(['flux-schnell', 'flux-2-dev']),
    prompt: boundedText(4000),
    size: boundedText(40),
  }),
  texture: z
    .strictObject({
      feature: z.enum(['texture_extract', 'seamless_texture']),
      model: z.literal(TEAM_TEXTURE_MODEL),
      sourceAssetId: sha256Hex,
      selectedCropAssetId: sha256Hex,
      textureFeatureVariant: z.string(),
      texturePipeline: z.string(),
      sourceProvenance: z.string(),
      textureProviderMode: z.literal('fal-zivodo-material-extract-1k'),
      materialAnalysis: anyRecord.nullable(),
      selectedCropMetadata: anyRecord.nullable(),
      analysisCropMetadata: anyRecord.nullable(),
      analysisContextMetadata: anyRecord.nullable(),
      source: anyRecord.nullable(),
      output: anyRecord.nullable(),
    })
    .refine(({ feature, textureFeatureVariant, texturePipeline, sourceProvenance }) => {
      // The table lists `texture_extract` under the name `get_texture`. The variant and the
      // provenance must both be the id found there, and the pipeline must belong to it.
      const { id, pipeline } = TEXTURE_FEATURE_VARIANTS[feature === 'seamless_texture' ? feature : 'get_texture'];
      return textureFeatureVariant === id && sourceProvenance === id && texturePipeline === pipeline;
    }),
  magicErase: z
    .strictObject({
      feature: z.literal('magic_erase'),
      model: z.literal('flux-pro-v1-erase'),
      sourceAssetId: sha256Hex,
      preparedSourceAssetId: sha256Hex,
      maskAssetId: sha256Hex,
      originalSourceAssetId: sha256Hex.nullable(),
      source: size,
      preparedSource: size,
      mask: size,
      originalDimensions: size.nullable(),
      sizeMode: z.literal('standard'),
      maxLongEdge: z.literal(1440),
      outputWasDownscaled: z.boolean(),
      regions: z.array(eraseRegion).min(1).max(64),
      output: z.null(),
      outputFormat: z.enum(['png', 'jpeg']),
      dilatePixels: wholeNumber(0, 128),
    })
    .refine(({ sourceAssetId, originalSourceAssetId, preparedSource, mask, maxLongEdge, regions }) => {
      const { width, height } = preparedSource;
      // The edges are included: in an image 1440 pixels wide, a point with an x of 1440 is still
      // valid.
      const isInside = ({ x, y }: z.output<typeof point>) => x <= width && y <= height;
      // An original source is either null or the same asset as the source. The mask must have
      // exactly the size of the prepared image, because the points of the regions are checked
      // against that size as well.
      return (
        (originalSourceAssetId ?? sourceAssetId) === sourceAssetId &&
        Math.max(width, height) <= maxLongEdge &&
        mask.width === width &&
        mask.height === height &&
        regions.every(({ points }) => points.every(isInside))
      );
    }),
  bgRemove: z
    .strictObject({
      feature: z.literal('bg_remove'),
      model: z.literal('bria-background-remove'),
      sourceAssetId: sha256Hex,
      fgAssetId: sha256Hex,
      maskAssetId: sha256Hex,
      bgAssetId: sha256Hex,
      source: size.nullable(),
      output: size.nullable(),
    })
    .refine(
      ({ sourceAssetId, fgAssetId, maskAssetId, bgAssetId }) =>
        maskAssetId === fgAssetId && bgAssetId === sourceAssetId,
    ),
  threed: z.strictObject({
    feature: z.literal('threed'),
    model: z.literal('tripo-v3.1'),
    sourceAssetId: sha256Hex,
    sourceNodeId: boundedText(200).nullable(),
    jobId: uuid,
    thumbnailAssetId: sha256Hex.nullable(),
    options: z.strictObject({
      modelVersion: boundedText(80),
      faceLimit: wholeNumber(0, 300_000),
      texture: z.enum(['none', 'standard', 'hd']),
      quadMesh: z.boolean(),
      autoSize: z.boolean(),
    }),
  }),
  upscaler: z.strictObject({
    feature: z.literal('upscaler'),
    model: z.literal('seedvr'),
    sourceAssetId: anyCaseAssetId,
    optionId: boundedText(80),
    upscaleFactor: z.number().positive(),
    targetLong: z.number().positive().nullable(),
    source: anyRecord,
    output: anyRecord,
  }),
  video: z
    .strictObject({
      feature: z.literal('video'),
      model: z.string(),
      sourceAssetId: sha256Hex,
      endAssetId: sha256Hex.nullable(),
      sourceMode: z.enum(['start-end', 'start-only']),
      prompt: z.string(),
      promptSummary: boundedText(180).nullable(),
      directorBoard: z.strictObject({
        mode: z.string(),
        duration: z.number(),
        resolution: z.string().nullable(),
        aspectRatio: z.string().nullable(),
      }),
      options: anyRecord,
      resultLabel: z.string(),
      generateAudioEffective: z.boolean(),
    })
    .refine(isVideoOfItsOptions),
} as const satisfies Record<string, z.ZodType>;

/** The other recipes depend on the model as well; see `shapeOf`. */
const SHAPE_OF_FEATURE: Readonly<Record<string, keyof typeof SHAPES>> = {
  video: 'video',
  texture_extract: 'texture',
  seamless_texture: 'texture',
  magic_erase: 'magicErase',
  bg_remove: 'bgRemove',
  threed: 'threed',
  upscaler: 'upscaler',
} satisfies Record<Exclude<TeamRecipeName, 'text_to_image' | 'img_edit' | 'tile_manager'>, keyof typeof SHAPES>;

/**
 * Only null means that there is no recipe. Any other value, including undefined, must match a
 * shape or this throws.
 */
export function normalizeRecipe(value: unknown): TeamHistoryRecipe | null {
  const { feature, model } = recordOf(value);
  // Tile recipes have their own validator. `reading` replaces whatever it throws with the error
  // that the other recipes cause.
  if (feature === 'tile_manager') return reading(() => normalizeTeamTileRecipe(value));
  return value === null ? null : (read(shapeOf(feature, model), value) as TeamHistoryRecipe);
}

export const normalizeItem = (value: unknown): TeamHistoryItem => read(itemShape, value);

/**
 * Works in three steps: the fields of the entry, then the recipe, then whether both fit together.
 * The last step needs the normalized recipe, so the order matters.
 */
export function normalizeDetailItem(value: unknown): TeamHistoryDetailItem {
  const detail = read(detailShape, value);
  const recipe = normalizeRecipe(detail.recipe);
  if (!isConsistent({ ...detail, recipe })) throw createInvalidReceiptError();
  // The spread creates a new object, which has to be frozen again.
  return Object.freeze({ ...detail, recipe });
}

/**
 * Like `normalizeDetailItem`, but also accepts entries with an unknown recipe, which are returned without it. Colleagues may
 * have a newer version with other tools and models, and one such entry would otherwise close the whole history.
 */
export function normalizeListedDetailItem(value: unknown): TeamHistoryDetailItem {
  try {
    return normalizeDetailItem(value);
  } catch {
    // Reads the entry again outside the `try`, so wrong basic fields still throw. The result is
    // kept, which means that a listed entry can have a result without a recipe, unlike one from
    // `normalizeDetailItem`. An entry whose recipe is valid but doesn't fit its result ends up
    // here too.
    return Object.freeze({ ...read(detailShape, value), recipe: null });
  }
}

/**
 * Every failed check in this module ends in this one code, so callers can't tell which field was
 * wrong.
 */
export function createInvalidReceiptError(): Error {
  return codedError('team_history_receipt_invalid');
}

/**
 * Chooses the shape by which a recipe is checked. It never fails itself: a feature that nothing
 * matches gets a shape whose own check of `feature` rejects it.
 */
function shapeOf(feature: unknown, model: unknown): z.ZodType {
  // The model must be checked first, because these models have their own fields for new images and
  // for edits.
  if ((GPT_IMAGE_25_MODELS as readonly unknown[]).includes(model)) {
    return feature === 'text_to_image' ? SHAPES.gptText : SHAPES.gptImage;
  }
  // `Object.hasOwn` keeps inherited names such as `constructor` from being taken for features.
  const known = typeof feature === 'string' && Object.hasOwn(SHAPE_OF_FEATURE, feature) && SHAPE_OF_FEATURE[feature];
  if (known) return SHAPES[known];
  // Unknown features get the `textToImage` shape, which only accepts `text_to_image` and therefore
  // refuses them.
  return TEAM_IMAGE_EDIT_FEATURES.includes(String(feature)) ? SHAPES.geminiImage : SHAPES.textToImage;
}

/** Checks that the recipe, the result and the other fields of an entry match. */
function isConsistent({ recipe, result: made, ...entry }: TeamHistoryDetailItem): boolean {
  // A recipe and a result belong together: an entry has both or neither.
  if (!recipe || !made) return !recipe && !made;
  const { historyFeature, historySurface, type, status } = entry;
  const { fileExt, mimeType, sizeBytes } = made;
  switch (recipe.feature) {
    // The result of removing a background is the foreground image, so the ids must be equal,
    // including their letter case.
    case 'bg_remove':
      return recipe.fgAssetId === made.assetId;
    case 'video':
      return (
        historyFeature === 'video' &&
        type === 'VIDEO' &&
        fileExt === 'mp4' &&
        mimeType === 'video/mp4' &&
        sizeBytes <= MAX_TEAM_VIDEO_BYTES
      );
    case 'tile_manager':
      return (
        historyFeature === 'tile_manager' &&
        type === 'TILE_MANAGER' &&
        historySurface === 'texture' &&
        status === 'success' &&
        fileExt === 'png' &&
        mimeType === 'image/png' &&
        sizeBytes <= MAX_ASSET_BYTES
      );
    // For the other features, the shape of the recipe is the only check.
    default:
      return true;
  }
}

/**
 * The fields that `isVideoOfItsOptions` compares. They are written out because the `video` shape
 * uses that function, so deriving them from the shape would be circular.
 */
interface VideoRecipe {
  model: string;
  endAssetId: string | null;
  sourceMode: string;
  prompt: string;
  directorBoard: { mode: string; duration: number; resolution: string | null; aspectRatio: string | null };
  options: LooseRecord;
  resultLabel: string;
  generateAudioEffective: boolean;
}

/**
 * Recomputes the derived fields from the model and the options and compares them with the stored
 * ones, so a recipe can't contradict itself.
 */
function isVideoOfItsOptions(recipe: VideoRecipe): boolean {
  const { model, endAssetId, sourceMode, prompt, directorBoard: board, options } = recipe;
  try {
    const normal = normalizeTeamVideoOptions(model, options);
    const fields = Object.entries(normal);
    // The options must already be in normal form: the same number of fields, each strictly equal.
    // The duration is converted first, so '5' in the options matches a 5 on the board. Without an
    // end image, both modes must be `start-only`.
    return (
      Object.keys(options).length === fields.length &&
      fields.every(([key, value]) => options[key] === value) &&
      sourceMode === (endAssetId ? 'start-end' : 'start-only') &&
      prompt === normal.prompt &&
      board.mode === sourceMode &&
      board.duration === Number(normal.duration) &&
      board.resolution === (normal.resolution ?? null) &&
      board.aspectRatio === (normal.aspect_ratio ?? null) &&
      recipe.resultLabel === `${teamVideoModelLabel(model)} Video` &&
      recipe.generateAudioEffective === ALWAYS_AUDIO_VIDEO_MODELS.includes(model)
    );
  } catch {
    // A recipe with invalid options makes the whole record invalid.
    return false;
  }
}

/**
 * Returns the parsed data deeply frozen, so callers must copy a record to change it.
 */
function read<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const parsed = schema.safeParse(value);
  if (!parsed.success) throw createInvalidReceiptError();
  return deepFreeze(parsed.data);
}

/**
 * Only catches what `work` throws directly. If it returned a promise, a later rejection would keep
 * its own error.
 */
function reading<Result>(work: () => Result): Result {
  try {
    return work();
  } catch {
    throw createInvalidReceiptError();
  }
}
