/**
 * Settings of a result that the team's history stores. One unexpected field makes clients reject a whole page of the
 * history, so each recipe is checked with the clients' own rules before its job starts.
 */
import { aiJobOfRoute, type TeamAiRoute } from '../../../src/shared/ai/aiJobTable.ts';
import { gptImage25Size, isGptImage25 } from '../../../src/shared/ai/gptImage25Options.ts';
import { normalizeImageEditFeature } from '../../../src/shared/ai/imageEditFeaturePolicy.ts';
import { TEXTURE_FEATURE_VARIANTS } from '../../../src/shared/ai/textureVariants.ts';
import { calculateUpscaleOptions } from '../../../src/shared/ai/upscalePolicy.ts';
import type { TeamHistoryRecipe } from '../../../src/shared/history/teamHistory.ts';
import {
  normalizeRecipe,
  TEAM_GEMINI_MODELS,
  TEAM_TEXTURE_MODEL,
} from '../../../src/shared/history/teamHistoryRecords.ts';
import {
  finiteNumberOf,
  firstPresent,
  isRecord,
  type LooseRecord,
  listOf,
  recordOf,
  textOf,
} from '../../../src/shared/records/looseValues.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import { Refusal } from '../refusal.ts';
import { teamVideoFeature } from './videos.ts';

interface TeamFeature {
  /**
   * Runs when a job is submitted, when its status is read and when its history is written, so the
   * same body must give the same recipe each time.
   */
  recipe: (body: LooseRecord, resultAssetId: string) => LooseRecord;
  /** Fields that the job's status contains in addition to the recipe. */
  status?: (recipe: LooseRecord) => LooseRecord;
}

/**
 * The keys are route names. `satisfies` makes the compiler demand an entry for each `TeamAiRoute`,
 * while the wider type lets `teamFeature` look up any string.
 */
const TEAM_FEATURES: Readonly<Record<string, TeamFeature>> = {
  'text-to-image': {
    // GPT models keep the prompt as sent, including its line breaks. For the others it becomes one
    // line of at most 4000 characters. `size` was taken out of `body` and must be put back for
    // `gptSettings`.
    recipe: ({ prompt, model, size, ...body }) => ({
      feature: 'text_to_image',
      model,
      ...(isGptImage25(model)
        ? { prompt, ...gptSettings({ ...body, size }) }
        : { prompt: inOneLine(prompt, 4000), size: textOf(size) || '1K' }),
    }),
    // Only GPT recipes have an `imageSize`, so its presence decides whether the three GPT fields
    // are added.
    status: ({ model, prompt, size, imageSize, quality, background }) => ({
      modelId: model,
      prompt,
      size,
      ...(imageSize ? { imageSize, quality, background } : {}),
    }),
  },
  'gemini-image': imageEdits((body) => {
    const { model, requestedSize, resolution, prompt } = body;
    // A model that isn't in the list, or none at all, becomes the first entry of
    // `TEAM_GEMINI_MODELS`.
    return {
      model: TEAM_GEMINI_MODELS.find((known) => known === model) ?? TEAM_GEMINI_MODELS[0],
      prompt: String(prompt ?? ''),
      size: sizeOf(requestedSize, resolution),
    };
  }),
  'gpt-image-2.5': imageEdits(({ model, prompt, requestedSize, resolution, requestPolicy, img2imgEdit }) => {
    const settings = firstPresent(recordOf(requestPolicy).gptImage25, recordOf(img2imgEdit).gptImage25);
    const size = sizeOf(requestedSize, resolution);
    // `size` comes after the spread settings, so the requested size wins over one inside
    // `gptImage25`.
    return { model, prompt, ...gptSettings({ ...recordOf(settings), size }) };
  }),
  'bg-remove': {
    // The one result serves as both foreground and mask, and the source as background. The output
    // has the source's size, because removing a background doesn't scale the picture.
    recipe: ({ sourceAssetId, dimensions }, resultAssetId) => ({
      feature: 'bg_remove',
      model: 'bria-background-remove',
      sourceAssetId,
      fgAssetId: resultAssetId,
      maskAssetId: resultAssetId,
      bgAssetId: sourceAssetId,
      source: pixelsOf(dimensions),
      output: pixelsOf(dimensions),
    }),
    status: ({ source, output }) => ({ dimensions: source, output }),
  },
  'magic-erase': {
    recipe: eraseRecipe,
    status: (recipe) => ({ magicErase: recipe }),
  },
  upscaler: {
    recipe({ sourceAssetId, optionId, dimensions }) {
      // The options are calculated again from the dimensions instead of being taken from the
      // client.
      const { source, options } = calculateUpscaleOptions(recordOf(dimensions));
      // The id is compared in lower case, so "2K" finds "2k". Without a match, the option's fields
      // stay undefined and `teamRecipeOf` drops them before `normalizeRecipe` checks the rest.
      const option = options.find(({ id }) => id === textOf(optionId).toLowerCase());
      // `targetLong` falls back to null because an undefined field would vanish in the conversion
      // to JSON.
      const { id, upscaleFactor, targetLong = null, output, resultLabel } = option ?? {};
      const made = { ...output, label: resultLabel };
      return {
        feature: 'upscaler',
        model: 'seedvr',
        sourceAssetId,
        optionId: id,
        upscaleFactor,
        targetLong,
        source,
        output: made,
      };
    },
    status: ({ model, optionId, output }) => ({ modelId: model, optionId, output, label: recordOf(output).label }),
  },
  texture: textures('texture_extract', 'get_texture'),
  'seamless-texture': textures('seamless_texture', 'seamless_texture'),
  '3d': {
    recipe: ({ sourceAssetId, sourceNodeId, jobId, options }) => ({
      feature: 'threed',
      model: 'tripo-v3.1',
      sourceAssetId,
      sourceNodeId: inOneLine(sourceNodeId, 200) || null,
      jobId,
      thumbnailAssetId: null,
      options: modelOptions(recordOf(options)),
    }),
    status: ({ model, options, thumbnailAssetId }) => ({ modelId: model, options, thumbnailAssetId }),
  },
  video: teamVideoFeature,
} satisfies Record<TeamAiRoute, TeamFeature>;

/** Returns the type of the job. */
export function teamTypeOf(feature: string): string {
  // `submit` calls this after `requireTeam`, which has already refused features without a recipe.
  const type = aiJobOfRoute(feature)?.teamType;
  if (!type) throw new Error(`The feature "${feature}" can't run on team boards.`);
  return type;
}

/** Rejects a request if clients could not read its history entry later. */
export function teamRecipeOf(feature: string, body: LooseRecord, resultAssetId = '0'.repeat(64)): TeamHistoryRecipe {
  try {
    // Converting to JSON removes undefined values.
    const recipe = JSON.parse(JSON.stringify(teamFeature(feature).recipe(body, resultAssetId)));
    return normalizeRecipe(recipe) as TeamHistoryRecipe;
  } catch (cause) {
    // Everything that fails above becomes a 422, including an unknown feature. `cause` keeps the
    // original error.
    throw Object.assign(new Refusal(422, 'team_ai_request_invalid'), { cause });
  }
}

/**
 * Builds the recipe again from the job's stored body. A job without a result must pass undefined,
 * not null, because only undefined selects the default of `teamRecipeOf`.
 */
export function teamStatusFields(feature: string, body: LooseRecord, resultAssetId?: string): LooseRecord {
  const recipe = teamRecipeOf(feature, body, resultAssetId);
  // The status carries the recipe's name for the feature, such as `bg_remove`, not the route's
  // `bg-remove`.
  return { feature: recipe.feature, ...teamFeature(feature).status?.(recipe) };
}

function teamFeature(feature: string): TeamFeature {
  const known = memberOf(TEAM_FEATURES, feature);
  if (!known) throw new Error(`No team feature is called "${feature}".`);
  return known;
}

/**
 * Shared by both image editing routes. `settings` supplies the model, prompt and size, and is
 * spread last, so it would win over a shared field of the same name.
 */
function imageEdits(settings: (body: LooseRecord) => LooseRecord): TeamFeature {
  return {
    recipe: (body) => ({
      feature: normalizeImageEditFeature(body.feature),
      sourceAssetId: body.sourceAssetId,
      output: recordOrNull(recordOf(body.requestPolicy).output),
      requestPolicy: recordOrNull(body.requestPolicy),
      img2imgEdit: recordOrNull(body.img2imgEdit),
      ...settings(body),
    }),
    status: ({ model, prompt, size, requestPolicy, img2imgEdit }) => ({
      modelId: model,
      prompt,
      size,
      requestPolicy,
      img2imgEdit,
    }),
  };
}

/**
 * `feature` names the recipe and `variant` selects the pipeline. They can differ:
 * `texture_extract` uses the variant `get_texture`.
 */
function textures(feature: string, variant: keyof typeof TEXTURE_FEATURE_VARIANTS): TeamFeature {
  const { id, pipeline } = TEXTURE_FEATURE_VARIANTS[variant];
  return {
    recipe: (body) => ({
      feature,
      model: TEAM_TEXTURE_MODEL,
      sourceAssetId: body.sourceAssetId,
      selectedCropAssetId: body.selectedCropAssetId,
      textureFeatureVariant: id,
      texturePipeline: pipeline,
      sourceProvenance: id,
      textureProviderMode: 'fal-zivodo-material-extract-1k',
      materialAnalysis: recordOrNull(body.materialAnalysis),
      selectedCropMetadata: recordOrNull(body.selectedCropMetadata),
      analysisCropMetadata: recordOrNull(body.analysisCropMetadata),
      analysisContextMetadata: recordOrNull(body.analysisContextMetadata),
      source: recordOrNull(body.dimensions),
      output: null,
    }),
    status: (recipe) => ({ texture: recipe }),
  };
}

/**
 * Sizes fall back to the prepared picture: `source` uses it if there are no original dimensions,
 * and `mask` if there are no mask dimensions.
 */
function eraseRecipe(body: LooseRecord): LooseRecord {
  const prepared = pixelsOf(body.dimensions);
  const original = pixelsOf(body.originalDimensions);
  const { width, height } = prepared ?? { width: 0, height: 0 };
  // Corners of the whole picture, clockwise from the top left. For 400 × 300 they are (0,0),
  // (400,0), (400,300) and (0,300).
  const everywhere = [
    { x: 0, y: 0 },
    { x: width, y: 0 },
    { x: width, y: height },
    { x: 0, y: height },
  ];
  const regions = listOf(body.regions);
  // `dilatePixels` is rounded and kept between 0 and 128: 2.6 gives 3, 200 gives 128, and a
  // missing value gives 10.
  return {
    feature: 'magic_erase',
    model: 'flux-pro-v1-erase',
    sourceAssetId: body.sourceAssetId,
    preparedSourceAssetId: body.preparedSourceAssetId,
    maskAssetId: body.maskAssetId,
    originalSourceAssetId: body.originalSourceAssetId ?? null,
    source: original ?? prepared,
    preparedSource: prepared,
    mask: pixelsOf(body.maskDimensions) ?? prepared,
    originalDimensions: original,
    sizeMode: 'standard',
    maxLongEdge: 1440,
    outputWasDownscaled: body.outputWasDownscaled === true,
    // Brushes create a mask without outlines. The mask alone then defines the area.
    regions: regions.length ? regions : [{ id: 'mask', points: everywhere }],
    output: null,
    outputFormat: textOf(body.outputFormat) || 'png',
    dilatePixels: Math.min(128, Math.max(0, Math.round(finiteNumberOf(body.dilatePixels) ?? 10))),
  };
}

/**
 * Fills every gap: without any settings the result is size 1K, medium quality, the square 1K
 * picture size and an opaque background. A background of "auto" also becomes opaque.
 */
function gptSettings({ size, quality, imageSize, background }: LooseRecord): LooseRecord {
  const tier = sizeOf(size);
  return {
    size: tier,
    quality: textOf(quality) || 'medium',
    imageSize: pixelsOf(imageSize) ?? gptImage25Size(tier, '1:1'),
    background: background === 'transparent' ? background : 'opaque',
  };
}

function modelOptions({ modelVersion, faceLimit, texture, quadMesh, autoSize }: LooseRecord): LooseRecord {
  // `texture` can be a boolean or a word: false gives "none", true or nothing gives "standard",
  // and another text is kept. `faceLimit` below is held between 0 and 300,000, with 0 for a
  // missing value.
  const quality = texture === false ? 'none' : texture === true ? 'standard' : textOf(texture) || 'standard';
  return {
    modelVersion: inOneLine(modelVersion, 80) || 'v3.1',
    faceLimit: Math.min(300_000, Math.max(0, Math.round(finiteNumberOf(faceLimit) ?? 0))),
    texture: quality,
    quadMesh: quadMesh === true,
    autoSize: autoSize === true,
  };
}

/**
 * Takes the first value that is 1K, 2K or 4K in any case and skips the others: ("3k", "2k") gives
 * "2K". Without a match the answer is "1K".
 */
function sizeOf(...named: readonly unknown[]): string {
  return named.map((size) => textOf(size).toUpperCase()).find((size) => /^[124]K$/.test(size)) ?? '1K';
}

function pixelsOf(value: unknown): { width: number; height: number } | null {
  const { width, height } = recordOf(value);
  const [wide, high] = [finiteNumberOf(width), finiteNumberOf(height)];
  // A side that is zero or missing makes the whole size null, so a recipe never holds half a size.
  // 400.6 × 300 becomes 401 × 300.
  return wide && high ? { width: Math.round(wide), height: Math.round(high) } : null;
}

/**
 * Returns null instead of undefined, so that the field survives the conversion to JSON in
 * `teamRecipeOf`.
 */
function recordOrNull(value: unknown): LooseRecord | null {
  return isRecord(value) ? value : null;
}

/**
 * A run of control characters becomes one space: "A lobby\nwith plants" gives "A lobby with
 * plants". Trimming comes after the cut, so a cut at a space leaves none at the end.
 */
function inOneLine(value: unknown, longest: number): string {
  return textOf(value)
    .replace(/[\u0000-\u001f\u007f]+/g, ' ')
    .slice(0, longest)
    .trim();
}
