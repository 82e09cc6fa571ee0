/** Validates text-to-image requests, and builds what is sent to the server. */

import { normalizeGeminiAspectRatioLabel } from '../../../../shared/ai/geminiImageModelPolicy.ts';
import { GPT_IMAGE_25_MODELS, isGptImage25 } from '../../../../shared/ai/gptImage25Options.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import {
  filledTextsOf,
  firstPresent,
  type LooseRecord,
  listOf,
  recordOf,
  textOf,
} from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { JobPayload } from './jobSubmit.ts';
import type { RequestAccount } from './requestAccount.ts';
import type { TeamFields } from './teamRequest.ts';

/**
 * Turns a loosely typed request into a payload, or throws a coded error. The prompt, the model and
 * the references are checked first; then the payload is put together from the options of the
 * chosen model, the team fields and the optional ids. The helpers for options and team fields
 * throw as well, so a payload is returned only if their checks pass too. Owner and account scope
 * come from the `account` argument, whatever the request says about them.
 */
export const NANO_TEXT_TO_IMAGE_MODEL = 'nano-banana-2';

export interface TextToImagePayload extends JobPayload {
  prompt: string;
  model: string;
  quality?: unknown;
  size?: unknown;
  imageSize?: unknown;
  background?: unknown;
  reasoningEffort?: unknown;
  /** This field and the next are only for "nano-banana-2", which runs in the image-edit pipeline. */
  requestedAspectRatio?: string;
  providerPrompt?: string;
}

const FLUX_TEXT_TO_IMAGE_MODELS = ['flux-schnell', 'flux-2-dev'];
const MODELS: readonly string[] = [...FLUX_TEXT_TO_IMAGE_MODELS, ...GPT_IMAGE_25_MODELS, NANO_TEXT_TO_IMAGE_MODEL];
const DEFAULT_NANO_ASPECT_RATIO = '1:1';
/**
 * Accepts only versions 1 to 5 and the variant digits 8, 9, a and b. A version 7 id, whose third
 * group starts with 7, does not match and so can't name a team job.
 */
const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
const TEAM_FIELDS = ['organizationId', 'projectId', 'operationId'];

/** Throws if the request can't be fulfilled. */
export function buildTextToImageSubmitPayload(request: object, account: RequestAccount): TextToImagePayload {
  const given = recordOf(request);
  const prompt = textOf(given.prompt);
  if (!prompt) throw codedError('missing_prompt', { message: 'A text prompt is required.' });
  const model = textOf(given.model) || textOf(given.modelId);
  if (!MODELS.includes(model)) {
    const message = 'Unsupported text-to-image model.';
    // The spread adds `model` to the error only when one was named, because spreading an empty
    // string adds no keys.
    throw codedError('unsupported_text_to_image_model', { message, ...(model && { model }) });
  }
  if (isGptImage25(model) && referencesOf(given).length > 0) {
    const message = 'GPT reference generation is not enabled yet.';
    throw codedError('gpt_image_25_references_not_enabled', { message });
  }
  // Later keys win, so the checked prompt, the model and the account's ids must stay below the
  // spreads.
  return {
    ...modelOptions(given, model),
    ...teamFields(given, model),
    ...filledTextsOf(given, 'jobId', 'tempTaskId', 'boardId'),
    prompt,
    model,
    ownerUserId: account.userId,
    expectedAccountScope: account.scope,
  };
}

/** Windows use three different names for the list. The first one that exists is used, even if it is empty. */
export function referencesOf({ normalizedRefImages, refImages, referenceImages }: LooseRecord): readonly unknown[] {
  return listOf([normalizedRefImages, refImages, referenceImages].find(Array.isArray));
}

/**
 * A Flux model gets no options, so a `quality` in such a request is dropped. For the GPT models
 * all five keys are set, with undefined for those that the request lacks.
 */
function modelOptions(given: LooseRecord, model: string): Partial<TextToImagePayload> {
  if (isGptImage25(model)) {
    const { quality, size, imageSize, background, reasoningEffort } = given;
    return { quality, size, imageSize, background, reasoningEffort };
  }
  if (model !== NANO_TEXT_TO_IMAGE_MODEL) return {};
  // A request without a ratio gets 1:1, while one with an unknown ratio is refused below and not
  // replaced by the default.
  const asked = firstPresent(given.aspectRatio, given.requestedAspectRatio, DEFAULT_NANO_ASPECT_RATIO);
  const requestedAspectRatio = normalizeGeminiAspectRatioLabel(asked);
  if (!requestedAspectRatio) {
    throw codedError('invalid_text_to_image_aspect_ratio', { message: 'Unsupported Nano Banana 2 aspect ratio.' });
  }
  return { requestedAspectRatio, ...filledTextsOf(given, 'providerPrompt') };
}

function teamFields(given: LooseRecord, model: string): Partial<TeamFields> {
  if (given.ownerScope !== 'organization') {
    const isPersonal = !given.ownerScope || given.ownerScope === 'user';
    // Only undefined counts as absent: `organizationId: null` without an `ownerScope` still names
    // a team and is refused. This stops a half-filled team request from running as a personal one.
    const namesTeam = TEAM_FIELDS.some((field) => given[field] !== undefined) || namesTeamBoard(given.boardId);
    if (isPersonal && !namesTeam) return {};
    throw codedError('team_ai_scope_invalid', { message: 'Team generation scope is invalid.' });
  }
  const [jobId, organizationId, projectId] = [given.jobId, given.organizationId, given.projectId].map(textOf);
  const isExact = jobId && UUID.test(jobId) && organizationId && projectId && textOf(given.boardId);
  // The operation id may be left out, but if given it must equal the job id, which is then sent as
  // `operationId`.
  const isOwnOperation = !given.operationId || textOf(given.operationId) === jobId;
  if (!isExact || !isOwnOperation || model === NANO_TEXT_TO_IMAGE_MODEL || referencesOf(given).length > 0) {
    const message = 'Team generation requires a supported model and an exact board scope.';
    throw codedError('team_ai_request_invalid', { message });
  }
  return { ownerScope: 'organization', organizationId, projectId, operationId: jobId };
}
