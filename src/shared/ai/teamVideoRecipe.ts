/**
 * Checks the server's receipt for a team's video job, and builds the recipe that is stored in the history and on the
 * board.
 */
import { z } from 'zod';
import { codedError } from '../errors/codedError.ts';
import { type LooseRecord, recordOf, textOf } from '../records/looseValues.ts';
import { ALWAYS_AUDIO_VIDEO_MODELS, normalizeTeamVideoOptions, type TeamVideoOptions } from './teamVideoOptions.ts';
import { VIDEO_MODEL_ALLOWLIST } from './videoPolicyData.ts';

/**
 * Strict, unlike the receipt around it: an additional field in the board makes the whole receipt
 * invalid.
 */
const directorBoard = z.strictObject({
  mode: z.string(),
  duration: z.number(),
  resolution: z.string().nullable(),
  aspectRatio: z.string().nullable(),
});
/** Unknown fields are allowed, because the server may add some. */
const receiptShape = z.object({
  modelId: z.string(),
  modelLabel: z.string(),
  resultLabel: z.string(),
  prompt: z.string(),
  promptSummary: z
    .string()
    .min(1)
    .max(180)
    .refine((text) => text === text.trim())
    .nullable(),
  directorBoard,
  options: z.record(z.string(), z.unknown()),
});

export interface TeamVideoContext {
  video: unknown;
  sourceAssetId: string | null;
  endAssetId: string | null;
  sourceNodeId: string | null;
}

export interface TeamVideoRecipe extends Omit<TeamVideoContext, 'video'> {
  historyId: string | null;
  resultAssetId: string | null;
  prompt: string;
  engineId: string;
  engineName: string;
  options: LooseRecord;
}

/** Returns the name that receipts use for a model. */
export function teamVideoModelLabel(modelId: unknown): string {
  // This label is fixed here and takes precedence over the allowlist. An id found in neither place
  // gives an empty label.
  if (modelId === 'vertex-veo-3.1') return 'Vertex Veo 3.1 Lite';
  return Object.values(VIDEO_MODEL_ALLOWLIST).find(({ id }) => id === modelId)?.label ?? '';
}

/** Builds the recipe. Throws unless the receipt belongs to the job and all its fields match the request. */
export function buildTeamVideoRecipe(context: TeamVideoContext, status: LooseRecord): TeamVideoRecipe {
  const { video, sourceAssetId, endAssetId, sourceNodeId } = context;
  const requested = recordOf(video);
  // Throws its own error codes for a model or options that team boards don't allow, before the
  // receipt's shape is checked.
  const options = normalizeTeamVideoOptions(requested.modelId, requested.options);
  // `data` is undefined if parsing fails, so a malformed receipt ends in the same error as one
  // that doesn't match.
  const receipt = receiptShape.safeParse(video).data;
  if (!receipt || !isOfItsOptions(receipt, options, endAssetId)) throw codedError('team_video_receipt_invalid');
  const { modelId, resultLabel, promptSummary, directorBoard: board } = receipt;
  // The result's ids come from the job status and become null if they are empty. The other ids
  // come from the context.
  return {
    historyId: textOf(status.historyId) || null,
    resultAssetId: textOf(status.resultAssetId) || null,
    sourceAssetId,
    endAssetId,
    sourceNodeId,
    prompt: receipt.prompt,
    engineId: modelId,
    engineName: resultLabel,
    options: {
      ...options,
      sourceMode: board.mode,
      endAssetId,
      directorBoard: board,
      promptSummary,
      generateAudioEffective: ALWAYS_AUDIO_VIDEO_MODELS.includes(modelId),
    },
  };
}

/**
 * The receipt's own options were normalized to get `normal`, so this accepts only options that
 * were already in normal form. Equal key counts together with equal values rule out both missing
 * and additional keys. The board must repeat the same values: a duration of `'5'` has to appear
 * there as the number 5, an absent resolution or aspect ratio as null, and the mode has to be
 * `start-end` exactly when there is an end image.
 */
function isOfItsOptions(
  { modelId, modelLabel, resultLabel, prompt, directorBoard: board, options }: z.output<typeof receiptShape>,
  normal: TeamVideoOptions,
  endAssetId: string | null,
): boolean {
  const fields = Object.entries(normal);
  return (
    modelLabel === teamVideoModelLabel(modelId) &&
    resultLabel === `${modelLabel} Video` &&
    prompt === normal.prompt &&
    Object.keys(options).length === fields.length &&
    fields.every(([key, value]) => options[key] === value) &&
    board.mode === (endAssetId ? 'start-end' : 'start-only') &&
    board.duration === Number(normal.duration) &&
    board.resolution === (normal.resolution ?? null) &&
    board.aspectRatio === (normal.aspect_ratio ?? null)
  );
}
