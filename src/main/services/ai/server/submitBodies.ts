/**
 * Builds the bodies of AI requests. Each body has a fixed list of keys, and keys without a valid value are omitted. The
 * server decides whether a job has everything that it needs.
 */

import type { AiRoute } from '../../../../shared/ai/aiJobTable.ts';
import { isGptImage25 } from '../../../../shared/ai/gptImage25Options.ts';
import {
  finiteNumberOf,
  isRecord,
  type LooseRecord,
  recordOf,
  textOf,
} from '../../../../shared/records/looseValues.ts';

/**
 * Accepts any object, so a builder can itself serve as a part of another body.
 */
export type BodyBuilder = (request: object) => LooseRecord;
type Part = (request: LooseRecord) => LooseRecord;

/**
 * The reference ids are cleaned but not filtered, so each keeps its position: [' a ', ' ', 3]
 * becomes ['a', '', '']. An empty list is omitted. `tempTaskId` is sent only for a team, through
 * the team part.
 */
export const buildVideoSubmitBody = body(
  teamPart({ withTempTaskId: true }),
  texts('jobId', 'sourceAssetId', 'endAssetId'),
  ({ referenceAssetIds: ids }) => (Array.isArray(ids) && ids.length > 0 ? { referenceAssetIds: ids.map(textOf) } : {}),
  texts('referenceVideoAssetId', 'sourceNodeId', 'boardId', 'modelId'),
  objects('options').orEmpty,
  filled('directorBoard', 'promptSummary'),
);

export const buildBgRemoveSubmitBody = body(
  teamPart(),
  texts('jobId', 'tempTaskId', 'sourceAssetId', 'sourceNodeId', 'boardId', 'modelId'),
  objects('dimensions'),
);

export const buildMagicEraseSubmitBody = body(
  teamPart(),
  texts('jobId', 'tempTaskId', 'sourceAssetId', 'preparedSourceAssetId', 'maskAssetId', 'originalSourceAssetId'),
  texts('originalSourceNodeId', 'sourceNodeId', 'boardId', 'modelId', 'sizeMode', 'outputFormat'),
  ({ dilatePixels }) => {
    // Numeric text counts as well: "12.5" is read as 12.5 and sent as 13. The comparison with null
    // keeps a valid 0.
    const pixels = finiteNumberOf(dilatePixels);
    return pixels === null ? {} : { dilatePixels: Math.round(pixels) };
  },
  objects('dimensions', 'maskDimensions', 'originalDimensions', 'providerImageSize'),
  texts('originalSourceMime', 'preparedSourceMime'),
  flag('outputWasDownscaled'),
  lists('regions'),
);

export const buildUpscalerSubmitBody = body(
  teamPart({ withOwnOperationId: true }),
  texts('jobId', 'tempTaskId', 'sourceAssetId', 'sourceNodeId', 'boardId', 'modelId', 'optionId'),
  objects('dimensions'),
);

/** The feature is not in the body, because the route names it. */
export const buildSeamlessTextureSubmitBody = body(
  teamPart({ withOwnOperationId: true }),
  texts('jobId', 'tempTaskId', 'sourceAssetId', 'selectedCropAssetId', 'sourceNodeId', 'boardId', 'modelId'),
  objects('materialAnalysis', 'materialAnalysisMetadata', 'selectedCropMetadata', 'analysisCropMetadata'),
  objects('analysisContextMetadata', 'dimensions'),
);

/**
 * Extends the seamless body, which must therefore be defined above: the parts are evaluated when
 * the module loads. A blank `featureVariant` gives way to `textureFeatureVariant`.
 */
export const buildTextureSubmitBody = body(
  buildSeamlessTextureSubmitBody,
  ({ featureVariant, textureFeatureVariant }) =>
    texts('featureVariant')({ featureVariant: textOf(featureVariant) || textureFeatureVariant }),
  texts('texturePipeline', 'historyType'),
);

export const buildThreeDSubmitBody = body(
  teamPart({ withOwnOperationId: true }),
  texts('jobId', 'tempTaskId', 'sourceAssetId'),
  ({ viewAssetIds }) => withoutGaps({ viewAssetIds: threeDViewAssetIds(viewAssetIds) }),
  texts('sourceNodeId', 'boardId', 'modelId'),
  objects('dimensions', 'sourceDimensions'),
  objects('options').orEmpty,
);

/** The body of both image-edit routes. */
export const buildGeminiImageSubmitBody = body(
  teamPart({ withOwnOperationId: true }),
  texts('jobId', 'tempTaskId', 'feature', 'providerVariant', 'sourceAssetId', 'preparedSourceAssetId'),
  lists('preparedReferenceImages'),
  texts('sourceNodeId', 'boardId', 'model', 'sourceMime', 'preparedSourceMime', 'prompt', 'providerPrompt'),
  texts('resolution', 'quality', 'requestedTier', 'requestedSize', 'engineId', 'engineName'),
  objects('requestPolicy', 'img2imgEdit', 'dimensions', 'providerInput'),
);

/**
 * The two bodies differ in more than the team fields: the personal one trims texts and falls back
 * to `modelId`, while the team one copies values as they are.
 */
export function buildTextToImageSubmitBody(request: object): LooseRecord {
  return recordOf(request).ownerScope === 'organization' ? teamTextToImage(request) : personalTextToImage(request);
}

/**
 * The type demands a builder for each route, so a new `AiRoute` doesn't compile until it has an
 * entry here.
 */
export const SUBMIT_BODIES: Readonly<Record<AiRoute, BodyBuilder>> = {
  'text-to-image': buildTextToImageSubmitBody,
  'gemini-image': buildGeminiImageSubmitBody,
  'gpt-image-2.5': buildGeminiImageSubmitBody,
  'bg-remove': buildBgRemoveSubmitBody,
  'magic-erase': buildMagicEraseSubmitBody,
  upscaler: buildUpscalerSubmitBody,
  texture: buildTextureSubmitBody,
  'seamless-texture': buildSeamlessTextureSubmitBody,
  '3d': buildThreeDSubmitBody,
  video: buildVideoSubmitBody,
};

export const buildGeminiAnalyzeBody = body(
  texts('feature', 'sourceAssetId', 'sourceNodeId', 'scene', 'auditTarget', 'base64', 'mime'),
  objects('opts'),
  flag('includeMetadata'),
);

/**
 * `elements` is always sent, as an empty list if need be. A size that isn't a number is dropped:
 * "2.5" becomes 2.5, and "wide" disappears.
 */
export const buildFalSamBody = body(
  texts('imageDataUrl'),
  ({ elements }) => ({ elements: Array.isArray(elements) ? elements : [] }),
  ({ imgW, imgH }) => withoutGaps({ imgW: finiteNumberOf(imgW) ?? undefined, imgH: finiteNumberOf(imgH) ?? undefined }),
);

export const buildTextureMaterialAnalysisBody = body(
  helperTeamPart,
  texts('feature', 'sourceAssetId', 'sourceNodeId', 'inputAssetId', 'contextAssetId', 'imageBase64', 'mime'),
  texts('sourceRole', 'contextImageBase64', 'contextMime'),
);

export const buildTextureRegionPrepBody = body(
  helperTeamPart,
  texts('feature', 'sourceAssetId', 'sourceNodeId', 'inputAssetId', 'imageBase64', 'mime'),
);

/**
 * A personal conversion sends nothing but the trimmed format. For a team, " OBJ " becomes "obj",
 * and `format` stays in the body even if it is blank.
 */
export const buildThreeDConversionBody = body(({ format, conversionId, teamScope }) => {
  const scope = recordOf(teamScope);
  if (scope.ownerScope !== 'organization') return texts('format')({ format });
  const place = unchanged('ownerScope', 'organizationId', 'projectId', 'boardId')(scope);
  return { ...place, ...unchanged('conversionId')({ conversionId }), format: textOf(format).toLowerCase() };
});

/**
 * Returns the additional views of a multiview model. Returns undefined if there are none, so that the request has no
 * such field and uses a single image.
 */
export function threeDViewAssetIds(value: unknown): Partial<Record<'left' | 'back' | 'right', string>> | undefined {
  // Only these three views pass: { left: ' l ', back: '', top: 't' } gives { left: 'l' }.
  const views = texts('left', 'back', 'right')(recordOf(value));
  return Object.keys(views).length > 0 ? views : undefined;
}

const personalTextToImage = body(
  texts('jobId', 'tempTaskId', 'prompt'),
  ({ model, modelId }) => texts('model')({ model: textOf(model) || modelId }),
  texts('boardId'),
  (request) => {
    // The image options go out only for the models that this check accepts. For other models they
    // are left off even if the request has them.
    if (!isGptImage25(request.model || request.modelId)) return {};
    const { width, height } = recordOf(request.imageSize);
    return {
      ...unchanged('quality', 'size', 'background')(request),
      ...(request.imageSize ? { imageSize: withoutGaps({ width, height }) } : {}),
      ...filled('reasoningEffort')(request),
    };
  },
);

/**
 * Nothing is trimmed here, so the prompt " p " keeps its spaces. `modelId` is not read: a request
 * that names its model only there sends neither a model nor image options.
 */
const teamTextToImage = body(
  unchanged('ownerScope', 'jobId', 'operationId', 'organizationId', 'projectId', 'boardId', 'model', 'prompt'),
  (request) => (isGptImage25(request.model) ? unchanged('quality', 'imageSize', 'size', 'background')(request) : {}),
);

function body(...parts: Part[]): BodyBuilder {
  // Every part reads the same request, and the results are merged in order into a new object. If
  // two parts yield the same key, the later one wins.
  return (request) => Object.assign({}, ...parts.map((part) => part(recordOf(request))));
}

/** Adds the fields of a job on a team board. The operation id allows repeating the request safely. */
function teamPart({ withOwnOperationId = false, withTempTaskId = false } = {}): Part {
  return (request) => {
    if (request.ownerScope !== 'organization') return {};
    // Without an operation id of its own, the job id takes its place. Video doesn't ask for one,
    // so jobId "j" with operationId "other" sends "j".
    const operationId = (withOwnOperationId && textOf(request.operationId)) || request.jobId;
    const keys = ['organizationId', 'projectId', 'operationId', ...(withTempTaskId ? ['tempTaskId'] : [])];
    return { ownerScope: 'organization', ...texts(...keys)({ ...request, operationId }) };
  };
}

/**
 * Unlike the part for jobs, this reads the team from the nested `teamScope`, not from the request
 * itself.
 */
function helperTeamPart({ teamScope }: LooseRecord): LooseRecord {
  const scope = recordOf(teamScope);
  if (scope.ownerScope !== 'organization') return {};
  return { ownerScope: 'organization', ...texts('organizationId', 'projectId', 'boardId')(scope) };
}

/**
 * Trims each text. A blank or non-text value becomes undefined, which removes its key.
 */
function texts(...keys: string[]): Part {
  return picking(keys, (value) => textOf(value) || undefined);
}

/** Also accepts arrays, because the feature and the server validate the content. */
function objects(...keys: string[]): Part & { orEmpty: Part } {
  const pick = picking(keys, (value) => (typeof value === 'object' && value !== null ? value : undefined));
  // Here each key is always present: a missing or invalid value becomes an empty object instead of
  // a gap.
  return Object.assign(pick, {
    orEmpty: picking(keys, (value) => (isRecord(value) || Array.isArray(value) ? value : {})),
  });
}

/**
 * An empty list is still a list and is sent.
 */
function lists(...keys: string[]): Part {
  return picking(keys, (value) => (Array.isArray(value) ? value : undefined));
}

/**
 * Drops every falsy value, including 0 and false, but passes the others untouched.
 */
function filled(...keys: string[]): Part {
  return picking(keys, (value) => value || undefined);
}

/**
 * Null and empty texts stay in the body; only undefined is removed.
 */
function unchanged(...keys: string[]): Part {
  return picking(keys, (value) => value);
}

/**
 * The key is always sent. Only a real true counts, so "true" and 1 become false.
 */
function flag(key: string): Part {
  return (request) => ({ [key]: request[key] === true });
}

/**
 * All the pickers rest on this: `read` cleans one value, and returning undefined means "leave the
 * key out".
 */
function picking(keys: readonly string[], read: (value: unknown) => unknown): Part {
  return (request) => withoutGaps(Object.fromEntries(keys.map((key) => [key, read(request[key])])));
}

/**
 * Removes the key itself, so that checks for its presence, as in `threeDViewAssetIds`, give the
 * right result. Null is kept.
 */
function withoutGaps(record: LooseRecord): LooseRecord {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));
}
