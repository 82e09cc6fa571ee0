/** Defines for each AI feature what its jobs read, what is stored of the request, and what is drawn. */
import { AI_JOBS, type AiJob, type AiRoute } from '../../../src/shared/ai/aiJobTable.ts';
import { getFeatureBaseName, PRODUCTS } from '../../../src/shared/ai/featureNameRegistry.ts';
import { getImageEditFeaturePolicy, normalizeImageEditFeature } from '../../../src/shared/ai/imageEditFeaturePolicy.ts';
import { buildTextureRestoreRecord, textureHistoryFields } from '../../../src/shared/ai/textureRestore.ts';
import {
  calculateUpscaleOptions,
  getUpscaleBlockReason,
  getUpscaleDisplayLabel,
  normalizeUpscaleOptionId,
} from '../../../src/shared/ai/upscalePolicy.ts';
import { historyLabel } from '../../../src/shared/history/teamHistoryRecords.ts';
import { finiteNumberOf, type LooseRecord, recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import { Refusal } from '../refusal.ts';
import type { Assignment } from './drawing/draw.ts';
import { editAssignment, imagineAssignment, preparedReferences } from './imageEdits.ts';
import { videoFeature } from './videos.ts';

/** A picture that a job needs. `word` is part of the error code if it is missing: "missing_source_asset". */
export interface RequiredInput {
  /**
   * Key under which assign finds the picture.
   */
  name: string;
  word: string;
  assetId: string;
}

/**
 * The functions derive everything from the body of the request, so they can be called at different
 * times and agree as long as the body is the same. Only assign also gets the pictures, under the
 * names that inputs gave them.
 */
export interface Feature {
  provider: string;
  /** Job type in the database. Clients use it to choose the code that follows the job. */
  type: string | ((body: LooseRecord) => string);
  /**
   * Type of the history entry. If it depends on the request, errorWordOf resolves it.
   */
  historyType: string | ((body: LooseRecord) => string);
  label: (body: LooseRecord) => string;
  inputs: (body: LooseRecord) => RequiredInput[];
  /** The part of the request that is stored in the job's row and in the history entry. */
  summary: (body: LooseRecord) => LooseRecord;
  /** Options that the server chose, for the response to the request. */
  option?: (body: LooseRecord) => LooseRecord;
  /** Throws a refusal if the request can't be fulfilled. */
  check?: (body: LooseRecord) => void;
  /**
   * Becomes the options of the history entry, where writeGeneration adds the size of the output.
   */
  historyOptions: (body: LooseRecord) => LooseRecord;
  /** Assets that the history entry refers to, besides source and result. */
  historyReferences?: (body: LooseRecord) => readonly { role: string; assetId: string }[];
  /**
   * Turns the request and the loaded pictures into the order for the drawing code.
   */
  assign: (body: LooseRecord, pictures: Readonly<Record<string, Uint8Array>>) => Assignment;
}

/**
 * The declared type allows a lookup with any text, while "satisfies" at the end makes the compiler
 * demand an entry for each route. In entries that spread a helper's result, the spread must come
 * first, so that their own fields replace the common ones.
 */
export const FEATURES: Readonly<Record<string, Feature>> = {
  'text-to-image': {
    provider: 'stand-in',
    type: AI_JOBS.textToImage.rowType,
    historyType: AI_JOBS.textToImage.historyType,
    label: () => AI_JOBS.textToImage.product,
    inputs: () => [],
    check: requirePrompt,
    summary: (body) => ({ textToImage: textToImageRecipe(body) }),
    option: (body) => ({ ...textToImageRecipe(body), model: body.model, resultLabel: PRODUCTS.imgCreate }),
    // The recipe is included twice: its fields directly in the options and once more as a whole
    // under "textToImage".
    historyOptions: (body) => ({
      feature: 'textToImage',
      ...textToImageRecipe(body),
      textToImage: textToImageRecipe(body),
    }),
    assign: (body) => imagineAssignment(body, []),
  },
  'gemini-image': imageEdits('gemini'),
  'gpt-image-2.5': imageEdits('gpt-image-2.5'),
  'bg-remove': {
    ...fromOnePicture(AI_JOBS.bgRemove),
    // Cutting out doesn't change the size, so the dimensions of the source are also recorded as
    // those of the output.
    summary: (body) => ({ bgRemove: { source: body.dimensions ?? null, output: body.dimensions ?? null } }),
    historyOptions: (body) => ({ feature: 'bg-remover', sourceDimensions: body.dimensions ?? null }),
    assign: (_body, pictures) => ({ kind: 'cutOut', source: given(pictures, 'source') }),
  },
  'magic-erase': {
    ...fromOnePicture(AI_JOBS.magicErase),
    // The drawing uses the prepared picture, which is therefore called "source" here. The user's
    // picture is called "original", but its error word stays "source". All three are required.
    inputs: (body) => [
      { name: 'original', word: 'source', assetId: textOf(body.sourceAssetId) },
      { name: 'source', word: 'prepared_source', assetId: textOf(body.preparedSourceAssetId) },
      { name: 'mask', word: 'mask', assetId: textOf(body.maskAssetId) },
    ],
    summary: (body) => ({
      magicErase: { resultLabel: PRODUCTS.magicErase, ...eraseRecipe(body) },
      mask: { assetId: body.maskAssetId },
      preparedSource: { assetId: body.preparedSourceAssetId },
    }),
    historyOptions: (body) => ({ feature: 'magic-erase', ...eraseRecipe(body), regions: body.regions ?? [] }),
    // Without a usable number the mask grows by 10 pixels. Negative numbers become 0.
    assign: (body, pictures) => ({
      kind: 'erase',
      source: given(pictures, 'source'),
      mask: given(pictures, 'mask'),
      dilatePixels: Math.max(0, finiteNumberOf(body.dilatePixels) ?? 10),
    }),
  },
  upscaler: {
    ...fromOnePicture(AI_JOBS.upscale),
    label: (body) => getUpscaleDisplayLabel(body.optionId),
    // The option is tested first, so that the size check gets a known option id. If a dimension is
    // missing or 0, the size check is skipped. The reason for a block is itself the code of the
    // refusal.
    check(body) {
      const { width, height } = recordOf(body.dimensions);
      const [wide, high] = [finiteNumberOf(width), finiteNumberOf(height)];
      if (!normalizeUpscaleOptionId(body.optionId)) throw new Refusal(422, 'unsupported_option');
      const reason = wide && high ? getUpscaleBlockReason(wide, high, upscaleOption(body)) : null;
      if (reason) throw new Refusal(422, reason);
    },
    summary: (body) => ({ upscaler: upscaleRecipe(body) }),
    option: upscaleRecipe,
    historyOptions: (body) => ({ feature: 'upscaler', ...upscaleRecipe(body) }),
    assign: (body, pictures) => ({ kind: 'enlarge', source: given(pictures, 'source'), optionId: upscaleOption(body) }),
  },
  texture: textures(AI_JOBS.texture),
  'seamless-texture': textures(AI_JOBS.seamlessTexture),
  '3d': {
    ...fromOnePicture(AI_JOBS.model),
    // The source comes first, followed by one input per entry of viewAssetIds, named after its
    // side. A missing side picture is reported with the same word as a missing source.
    inputs: (body) => [
      ...sourceOf(body),
      ...Object.entries(recordOf(body.viewAssetIds)).map(([side, id]) => ({
        name: side,
        word: 'source',
        assetId: textOf(id),
      })),
    ],
    summary: (body) => ({ threed: { options: body.options ?? {}, resultLabel: PRODUCTS.make3d } }),
    // The format follows the options, so the request can't replace it. The side pictures are left
    // out completely if the request has none; spreading false adds nothing.
    historyOptions: ({ options, viewAssetIds }) => ({
      feature: 'threed',
      ...recordOf(options),
      format: 'glb',
      ...(viewAssetIds !== undefined && { viewAssetIds }),
    }),
    // The side pictures are inputs of the job, but only the source is passed on.
    assign: (_body, pictures) => ({ kind: 'model', source: given(pictures, 'source') }),
  },
  video: videoFeature,
} satisfies Record<AiRoute, Feature>;

/**
 * Works for any field that is either a fixed text or depends on the request; writeGeneration uses
 * it for historyType.
 */
export function errorWordOf(word: string | ((body: LooseRecord) => string), body: LooseRecord): string {
  return typeof word === 'string' ? word : word(body);
}

/**
 * For pictures that the feature lists in inputs under the same name. A missing one is an error of
 * the program here and not a refusal of the request.
 */
function given(pictures: Readonly<Record<string, Uint8Array>>, name: string): Uint8Array {
  const picture = pictures[name];
  if (!picture) throw new Error(`The picture "${name}" is missing.`);
  return picture;
}

/**
 * Returns the entry even if the request names no source, which makes the picture required.
 */
function sourceOf(body: LooseRecord): RequiredInput[] {
  return [{ name: 'source', word: 'source', assetId: textOf(body.sourceAssetId) }];
}

/**
 * Common part of features that work on one source picture. The server's type takes precedence over
 * the type of the row. Summary, historyOptions and assign are not included, so the entry that
 * spreads this has to add them.
 */
function fromOnePicture({ rowType, serverType, historyType, product }: AiJob) {
  return { provider: 'stand-in', type: serverType ?? rowType, historyType, label: () => product, inputs: sourceOf };
}

function requirePrompt(body: LooseRecord): void {
  if (!textOf(body.prompt)) throw new Refusal(422, 'missing_prompt');
}

function textToImageRecipe(body: LooseRecord): LooseRecord {
  // The assignment is built only to read its size. That way the recorded size comes from the same
  // calculation as the drawn one.
  const { width, height } = imagineAssignment(body, []).size;
  // Optional fields become null instead of undefined, so they don't vanish when the record is
  // written as JSON.
  return {
    prompt: body.prompt,
    modelId: textOf(body.model),
    size: textOf(body.size) || '1K',
    imageSize: { width, height },
    quality: body.quality ?? null,
    background: body.background ?? null,
  };
}

/** Features of the image-edit family share a route. The request names the feature. */
function imageEdits(provider: string): Feature {
  const policyOf = (body: LooseRecord) => getImageEditFeaturePolicy(body.feature);
  // A creation starts from a prompt and needs no source; other features of the family change an
  // existing picture. Inputs, check, history and assignment all depend on this distinction.
  const isCreation = (body: LooseRecord) => normalizeImageEditFeature(body.feature) === 'textToImage';
  const recipe = (body: LooseRecord) => {
    // Picking the fields by name keeps everything else in the request out of the stored summary
    // and the history.
    const { feature, prompt, engineId, engineName, model, requestedSize, resolution, requestPolicy, img2imgEdit } =
      body;
    return { feature, prompt, engineId, engineName, model, requestedSize, resolution, requestPolicy, img2imgEdit };
  };
  return {
    provider,
    type: (body) => normalizeImageEditFeature(body.feature),
    historyType: (body) => policyOf(body).historyType,
    // The history shows it to everybody in a team, and accepts no other texts.
    label: (body) =>
      historyLabel.safeParse(body.engineName).data ||
      getFeatureBaseName(normalizeImageEditFeature(body.feature)) ||
      'Image',
    // A creation skips the source. The prepared picture and the references are listed only if the
    // request names them, but once listed they are required as well.
    inputs: (body) => [
      ...(isCreation(body) ? [] : sourceOf(body)),
      ...(textOf(body.preparedSourceAssetId)
        ? [{ name: 'prepared', word: 'prepared_source', assetId: textOf(body.preparedSourceAssetId) }]
        : []),
      ...preparedReferences(body).map(({ name, assetId }) => ({ name, word: 'reference', assetId })),
    ],
    // Edits are accepted without a prompt.
    check: (body) => (isCreation(body) ? requirePrompt(body) : undefined),
    summary: (body) => ({
      geminiImage: recipe(body),
      preparedSource: { assetId: body.preparedSourceAssetId ?? null, mime: body.preparedSourceMime ?? null },
    }),
    option: (body) => ({ model: body.model, requestedSize: body.requestedSize ?? body.resolution }),
    // The feature follows the recipe, so that its normalized name replaces the one from the
    // request.
    historyOptions: (body) => ({
      ...recipe(body),
      feature: normalizeImageEditFeature(body.feature),
      quality: body.quality ?? null,
      actualModel: textOf(body.model) || modelOfTier(body.requestedTier),
      ...(isCreation(body) && { textToImage: { prompt: body.prompt }, size: textOf(body.requestedSize) || '1K' }),
    }),
    // A creation takes all loaded pictures as references, whatever their names. An edit needs the
    // names to tell source, prepared picture and references apart.
    assign: (body, pictures) =>
      isCreation(body) ? imagineAssignment(body, Object.values(pictures)) : editAssignment(body, pictures),
  };
}

/** For the image-edit family, clients send a tier instead of a model. */
function modelOfTier(tier: unknown): string {
  // Any value other than "performance", including a missing one, gives the flash model.
  return tier === 'performance' ? 'gemini-3-pro-image' : 'gemini-3.1-flash-image';
}

function textures(job: AiJob): Feature {
  // The type of the row is the default if the job has no type of its own for the server. It also
  // serves as the variant if the request names none, and decides the mode of the restore record
  // below.
  const { historyType, rowType, serverType: type = rowType } = job;
  const recipe = ({ featureVariant, texturePipeline, materialAnalysis }: LooseRecord) => ({
    featureVariant: featureVariant ?? type,
    texturePipeline: texturePipeline ?? null,
    historyType,
    materialAnalysis: materialAnalysis ?? null,
  });
  return {
    ...fromOnePicture(job),
    // The request may name a more specific type than the job's.
    historyType: (body) => textOf(body.historyType) || historyType,
    // The crop is optional. If the request names one, the whole picture is still required, because
    // the history refers to it.
    inputs: (body) => [
      ...sourceOf(body),
      ...(textOf(body.selectedCropAssetId)
        ? [{ name: 'crop', word: 'source', assetId: textOf(body.selectedCropAssetId) }]
        : []),
    ],
    summary: (body) => ({ texture: recipe(body) }),
    // The restore record holds what was selected in which source, and its fields are merged into
    // the options next to the recipe.
    historyOptions: (body) => ({
      ...recipe(body),
      sourceDimensions: body.dimensions ?? null,
      ...textureHistoryFields(
        buildTextureRestoreRecord({
          mode: type === 'seamless_texture' ? 'seamless' : 'extract',
          sourceAssetId: body.sourceAssetId,
          sourceNodeId: body.sourceNodeId,
          selectionNaturalRect: recordOf(body.selectedCropMetadata).sourceRect,
        }),
      ),
    }),
    // A selected crop takes precedence; without one, the texture is made from the whole picture.
    assign: (_body, pictures) => ({ kind: 'texture', source: pictures.crop ?? given(pictures, 'source') }),
  };
}

/**
 * Shared by the summary and the history. The ids of the mask and the prepared picture have no
 * fallback, because both are required inputs.
 */
function eraseRecipe(body: LooseRecord): LooseRecord {
  return {
    sourceAssetId: body.sourceAssetId,
    sourceNodeId: body.sourceNodeId ?? null,
    maskAssetId: body.maskAssetId,
    originalSourceAssetId: body.originalSourceAssetId ?? null,
    preparedSourceAssetId: body.preparedSourceAssetId,
    sizeMode: body.sizeMode ?? 'standard',
  };
}

function upscaleOption(body: LooseRecord): string {
  // An unknown id is passed on as it is. For upscaling requests, check refuses it beforehand.
  return normalizeUpscaleOptionId(body.optionId) ?? textOf(body.optionId);
}

/**
 * The size of the output is calculated again from the dimensions and looked up by the option's id.
 * It is null if no calculated option has this id.
 */
function upscaleRecipe(body: LooseRecord): LooseRecord {
  const { width, height } = recordOf(body.dimensions);
  const { options } = calculateUpscaleOptions({ width: Number(width), height: Number(height) });
  return {
    optionId: upscaleOption(body),
    modelId: textOf(body.modelId) || 'seedvr',
    resultLabel: getUpscaleDisplayLabel(body.optionId),
    output: options.find(({ id }) => id === upscaleOption(body))?.output ?? null,
  };
}
