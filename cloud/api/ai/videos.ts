/** Video jobs: the allowed options, and the settings that the job and its history entry store. */
import { AI_JOBS } from '../../../src/shared/ai/aiJobTable.ts';
import { getVideoModelLabel } from '../../../src/shared/ai/generationOptionLabelPolicy.ts';
import { ALWAYS_AUDIO_VIDEO_MODELS, normalizeTeamVideoOptions } from '../../../src/shared/ai/teamVideoOptions.ts';
import { teamVideoModelLabel } from '../../../src/shared/ai/teamVideoRecipe.ts';
import { buildVideoRequest } from '../../../src/shared/ai/videoPolicy.ts';
import { isReferenceMode, referenceInputRole } from '../../../src/shared/ai/videoReferenceInputs.ts';
import { messageOf } from '../../../src/shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import { Refusal } from '../refusal.ts';
import type { Feature } from './features.ts';

/**
 * Applies when the job's resolution text has no leading number: in assign, '1080p' parses to 1080,
 * but a text without leading digits parses to NaN and becomes 720.
 */
const DEFAULT_RESOLUTION = 720;

export const videoFeature: Feature = {
  provider: 'stand-in',
  type: AI_JOBS.video.rowType,
  historyType: AI_JOBS.video.historyType,
  label: ({ modelId }) => `${getVideoModelLabel(modelId) || 'Video'} Video`,
  // The names 'source' and 'end' are the keys that assign reads from its pictures. Each reference
  // is named by its role but shares the word 'reference'.
  inputs: (body) => [
    { name: 'source', word: 'source', assetId: textOf(body.sourceAssetId) },
    ...furtherInputs(body).map(({ role, assetId }) => ({
      name: role,
      word: role === 'end' ? role : 'reference',
      assetId,
    })),
  ],
  /** Uses the checks of the shared policy. Their order decides which error the client sees. */
  check(body) {
    try {
      // Only a thrown error matters here, as the built request is dropped. The fixed text 'source'
      // takes the place of the picture's id, and an empty end id is passed as undefined.
      buildVideoRequest(textOf(body.modelId), recordOf(body.options), 'source', textOf(body.endAssetId) || undefined);
    } catch (error) {
      throw new Refusal(422, 'unsupported_option', { message: messageOf(error) });
    }
  },
  summary: (body) => ({
    video: requestOf(body),
    end: textOf(body.endAssetId) ? { assetId: textOf(body.endAssetId) } : null,
    references: listOf(body.referenceAssetIds).map((assetId) => ({ assetId })),
    referenceVideo: textOf(body.referenceVideoAssetId) ? { assetId: textOf(body.referenceVideoAssetId) } : null,
  }),
  option: ({ modelId }) => ({ modelId, modelLabel: getVideoModelLabel(modelId) }),
  historyOptions(body) {
    const options = recordOf(body.options);
    const end = textOf(body.endAssetId) || null;
    // The options are spread first, so the fields below win over options of the same name: an
    // option called feature can't replace 'video'. Reference mode also wins over an end frame when
    // sourceMode is chosen.
    return {
      ...options,
      feature: 'video',
      modelId: textOf(body.modelId),
      sourceMode: isReferenceMode(options) ? 'reference' : end ? 'start-end' : 'start',
      endAssetId: end,
      referenceAssetIds: listOf(body.referenceAssetIds),
      referenceVideoAssetId: textOf(body.referenceVideoAssetId) || null,
      directorBoard: body.directorBoard ?? null,
      promptSummary: body.promptSummary ?? null,
    };
  },
  historyReferences: furtherInputs,
  // Builds the request again from the stored body and reads the settings back from it, so the job
  // gets the values of the policy instead of the raw options. Values in googleConfig come before
  // those in input, which names the same settings differently.
  assign(body, pictures) {
    const options = recordOf(body.options);
    const { input, googleConfig } = buildVideoRequest(textOf(body.modelId), options, 'source');
    const { source } = pictures;
    // The start frame is required, while a missing end frame just becomes null.
    if (!source) throw new Error('The start frame is missing.');
    return {
      kind: 'video',
      start: source,
      end: pictures.end ?? null,
      seconds: Number(googleConfig?.durationSeconds ?? input.duration),
      resolution: Number.parseInt(textOf(googleConfig?.resolution ?? input.resolution), 10) || DEFAULT_RESOLUTION,
      aspect: aspectOf(googleConfig?.aspectRatio ?? input.aspect_ratio),
      prompt: textOf(options.prompt),
    };
  },
};

/** Video jobs on team boards. Clients validate every field of the recipe. */
export const teamVideoFeature = {
  recipe({ modelId, sourceAssetId, endAssetId, options: asked, promptSummary }: LooseRecord) {
    // The raw options are used only here. Prompt, duration, resolution and aspect ratio below come
    // from the normalized ones.
    const options = normalizeTeamVideoOptions(modelId, asked);
    // A video without an end frame is 'start-only' here but 'start' in historyOptions above, so
    // code that compares modes must know which of the two it reads.
    const sourceMode = textOf(endAssetId) ? 'start-end' : 'start-only';
    // The prompt summary is cut to 180 characters before it is trimmed, so a cut just after a
    // space leaves no space at the end. A summary of spaces alone becomes null.
    return {
      feature: 'video',
      model: modelId,
      sourceAssetId,
      endAssetId: textOf(endAssetId) || null,
      sourceMode,
      prompt: options.prompt,
      promptSummary: textOf(promptSummary).slice(0, 180).trim() || null,
      directorBoard: {
        mode: sourceMode,
        duration: Number(options.duration),
        resolution: options.resolution ?? null,
        aspectRatio: options.aspect_ratio ?? null,
      },
      options,
      resultLabel: `${teamVideoModelLabel(modelId)} Video`,
      generateAudioEffective: ALWAYS_AUDIO_VIDEO_MODELS.includes(modelId),
    };
  },
  // Takes an object with the fields that recipe returns, and renames model back to modelId.
  status: ({ model, endAssetId, prompt, promptSummary, directorBoard, options, resultLabel }: LooseRecord) => ({
    endAssetId,
    video: {
      modelId: model,
      modelLabel: teamVideoModelLabel(model),
      resultLabel,
      prompt,
      promptSummary,
      directorBoard,
      options,
    },
  }),
};

/**
 * Lifts the prompt out of the options to the top level. The options stay whole, so they still
 * contain it too.
 */
function requestOf({ modelId, options, directorBoard, promptSummary }: LooseRecord): LooseRecord {
  return { modelId, options, prompt: recordOf(options).prompt, directorBoard, promptSummary };
}

/** Returns all inputs besides the start frame, with their role in the history. */
function furtherInputs({ endAssetId, referenceAssetIds, referenceVideoAssetId }: LooseRecord) {
  // Blank ids are dropped before numbering, so they leave no gaps, and the reference video takes
  // the last number: pictures 'a', '' and 'b' with video 'v' get the roles for 1, 2 and 3.
  const references = [...listOf(referenceAssetIds), referenceVideoAssetId].map(textOf).filter(Boolean);
  return [
    ...(textOf(endAssetId) ? [{ role: 'end', assetId: textOf(endAssetId) }] : []),
    ...references.map((assetId, index) => ({ role: referenceInputRole(index + 1), assetId })),
  ];
}

/**
 * Returns width divided by height: '16:9' gives about 1.78. A text of another form, such as
 * 'auto', gives null.
 */
function aspectOf(value: unknown): number | null {
  const [, width, height] = /^(\d+):(\d+)$/.exec(textOf(value)) ?? [];
  return width && height ? Number(width) / Number(height) : null;
}
