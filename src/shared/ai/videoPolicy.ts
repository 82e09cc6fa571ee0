/**
 * The rules for video generation: the models and the options that each accepts, the tiers in the video tool, and how
 * options are converted into a provider request.
 */

import { isRecord, textOf } from '../records/looseValues.ts';
import { summarizeDataUrl } from './dataUrlSummary.ts';
import {
  VIDEO_MODEL_ALLOWLIST,
  VIDEO_MODEL_IDS,
  type VideoEngineTier,
  type VideoModel,
  type VideoModelId,
} from './videoPolicyData.ts';
import { normalizeReferenceOptions } from './videoReferenceInputs.ts';

export * from './videoPolicyData.ts';
export * as VIDEO_REFERENCE from './videoReferenceInputs.ts';
export { summarizeDataUrl };

/** The options of a request. Each model accepts only some of them. */
export type VideoRequestOptions = Readonly<Record<string, unknown>>;

/**
 * Built by buildVeoRequest. The duration is a number here, while the other request shapes send it
 * as text, and lastFrame is absent unless there is an end frame.
 */
export interface GoogleVideoConfig {
  numberOfVideos: 1;
  durationSeconds: number;
  resolution: string;
  aspectRatio: string;
  lastFrame?: string;
}

export interface VideoProviderRequest {
  endpoint: string;
  input: Record<string, unknown>;
  /** Only for Google's own video models. Contains the same object as `config` in the input. */
  googleConfig?: GoogleVideoConfig;
}

/**
 * Checks the model and the option names first, then hands over to one of three builders, which
 * check the values. Each failure is thrown as an error, so a returned request has passed the
 * checks of its builder.
 */
export function buildVideoRequest(
  modelId: string,
  options: VideoRequestOptions = {},
  startUrl?: string | null,
  endUrl?: string | null,
): VideoProviderRequest {
  const model = requireModel(modelId);
  assertNoUnsupportedOptions(model, options);
  const wish = { model, options, startUrl, endUrl };
  // Must come before the provider check: Gemini Omni has the provider vertex and would otherwise
  // get the nested config of a Veo request instead of flat fields.
  if (model.id === VIDEO_MODEL_IDS.GEMINI_OMNI_11) return buildOmniRequest(wish);
  return requiresPaidAiVideoServer(model.id) ? buildVeoRequest(wish) : buildImageToVideoRequest(wish);
}

/**
 * Gives false for an unknown id instead of throwing. It is true for Gemini Omni as well as for the
 * Veo models.
 */
export function requiresPaidAiVideoServer(modelId: unknown): boolean {
  const provider = findModel(modelId)?.provider;
  return provider === 'google' || provider === 'vertex';
}

/**
 * Returns the prompt untrimmed; trimming just decides whether it is blank.
 */
export function requirePrompt(prompt: unknown): string {
  if (typeof prompt !== 'string' || !prompt.trim()) throw new Error('[video] prompt is required');
  return prompt;
}

/** Returns the resolutions of a tier for a duration and a kind of board. `all` ignores the duration. */
export function videoResolutionOptions(
  tier: Partial<VideoEngineTier>,
  choice: { duration?: unknown; isTeam?: boolean; all?: boolean } = {},
): string[] {
  // The tier's own list wins over the model's, even if it is empty. Without either, as for Kling,
  // the result is an empty list.
  const offered = tier.resolutionOptions ?? findModel(tier.modelId)?.schema.resolutions ?? [];
  const hidden = choice.isTeam ? (tier.teamHiddenResolutions ?? []) : [];
  // Accepts 8, '8' and '8s'. A missing duration becomes NaN, which differs from 8 and so blocks
  // 1080p for "veo", but doesn't equal 15 and so leaves it for "seedance25".
  const seconds = Number.parseFloat(String(choice.duration));
  const isFullHdBlocked =
    (tier.constraint === 'veo' && seconds !== 8) || (tier.constraint === 'seedance25' && seconds === 15);
  // Resolutions hidden from teams stay hidden even with all, which lifts nothing but the duration
  // rule.
  return offered.filter(
    (resolution) => !hidden.includes(resolution) && (choice.all || resolution !== '1080p' || !isFullHdBlocked),
  );
}

/** Returns the request with shortened data URLs, for display and logs. */
export function sanitizeVideoRequestPreview(value: unknown): unknown {
  // Builds new arrays and objects at each level, so the request itself keeps its complete URLs and
  // can still be sent.
  if (Array.isArray(value)) return value.map(sanitizeVideoRequestPreview);
  if (!isRecord(value)) return summarizeDataUrl(value);
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, sanitizeVideoRequestPreview(entry)]));
}

export const summarizeVideoRequest = sanitizeVideoRequestPreview;

/**
 * The input of the three builders. The model is known and the option names are allowed, but the
 * option values, the prompt and the URLs are still unchecked.
 */
interface VideoWish {
  model: VideoModel;
  options: VideoRequestOptions;
  startUrl: string | null | undefined;
  endUrl: string | null | undefined;
}

/**
 * Builds the flat request of the Kling and Seedance models. The schema decides the names of the
 * image fields and which optional fields are sent at all.
 */
function buildImageToVideoRequest({ model, options, startUrl, endUrl }: VideoWish): VideoProviderRequest {
  const { schema } = model;
  const duration = durationOf(model, options);
  const input: Record<string, unknown> = {
    [schema.startImageKey ?? 'image_url']: requireSourceUrl(startUrl),
    prompt: requirePrompt(options.prompt),
    duration,
  };
  // An empty end URL counts as no end frame.
  if (endUrl && schema.endImageKey) input[schema.endImageKey] = endUrl;
  const negativePrompt = textOf(options.negative_prompt);
  // Being allowed isn't enough: Seedance accepts the option, but its schema lacks negativePrompt,
  // so the text is dropped here.
  if (negativePrompt && schema.negativePrompt) input.negative_prompt = negativePrompt;
  const guidance = finiteNumberOf(model, 'cfg_scale', options.cfg_scale);
  // Compares with undefined because 0 is a valid number that must be sent.
  if (guidance !== undefined) input.cfg_scale = guidance;
  if (schema.resolutions) input.resolution = resolutionOf(model, options);
  if (schema.aspects) input.aspect_ratio = aspectOf(model, options);
  // Needs the coerced duration and the resolution set above. For Kling the resolution is
  // undefined, which passes.
  requireSupportedSeedanceCombo(model, input.resolution, duration);
  // Null and undefined both leave the field out, so the provider's default applies; false is sent.
  const wantsSound = options.generate_audio ?? null;
  if (schema.audio?.field && wantsSound !== null) input[schema.audio.field] = Boolean(wantsSound);
  // In frames mode the spread adds nothing. In reference mode it adds the mode, the image count
  // and possibly the video length, or throws.
  return { endpoint: model.endpoint, input: { ...input, ...normalizeReferenceOptions(model.id, options) } };
}

function buildVeoRequest({ model, options, startUrl, endUrl }: VideoWish): VideoProviderRequest {
  const duration = durationOf(model, options);
  const resolution = resolutionOf(model, options);
  const aspectRatio = aspectOf(model, options);
  // The two Veo models write the duration differently; parseInt turns both '8s' and '8' into 8.
  const durationSeconds = Number.parseInt(duration, 10);
  // Runs after coercion, so a wanted duration of 10 seconds has already become 8 and is accepted
  // with 1080p.
  requireSupportedGoogleCombo(model, resolution, durationSeconds, aspectRatio);
  const config: GoogleVideoConfig = {
    numberOfVideos: 1,
    durationSeconds,
    resolution,
    aspectRatio,
    ...(endUrl && { lastFrame: endUrl }),
  };
  // The properties are evaluated in order, so a missing prompt is reported before a missing start
  // frame. The other two builders check the start frame first.
  const input = { prompt: requirePrompt(options.prompt), image: requireSourceUrl(startUrl), config };
  return { endpoint: model.endpoint, input, googleConfig: config };
}

/**
 * Sends flat fields like Kling and Seedance, but with the fixed names image and lastFrame.
 * Spreading an empty string, null or undefined adds no key, so absent values leave no trace.
 */
function buildOmniRequest({ model, options, startUrl, endUrl }: VideoWish): VideoProviderRequest {
  const negativePrompt = textOf(options.negative_prompt);
  const input = {
    image: requireSourceUrl(startUrl),
    prompt: requirePrompt(options.prompt),
    duration: durationOf(model, options),
    resolution: resolutionOf(model, options),
    aspect_ratio: aspectOf(model, options),
    ...(endUrl && { lastFrame: endUrl }),
    ...(negativePrompt && { negative_prompt: negativePrompt }),
    ...normalizeReferenceOptions(model.id, options),
  };
  return { endpoint: model.endpoint, input };
}

/**
 * Compares ids instead of indexing the object, because a lookup by key would also find inherited
 * names such as 'toString'.
 */
function findModel(modelId: unknown): VideoModel | undefined {
  return Object.values(VIDEO_MODEL_ALLOWLIST).find(({ id }) => id === modelId);
}

function requireModel(modelId: unknown): VideoModel {
  const model = findModel(modelId);
  if (!model) throw new Error(`[video] unsupported model: ${modelId}`);
  return model;
}

function requireSourceUrl(startUrl: unknown): string {
  if (typeof startUrl !== 'string' || !startUrl.trim()) throw new Error('[video] startUrl is required');
  return startUrl;
}

/** Throws if the model doesn't support an option, even if the option is null. */
function assertNoUnsupportedOptions(model: VideoModel, options: VideoRequestOptions): void {
  // Looks at names, not values, and reports the first name that isn't allowed.
  const unsupported = Object.keys(options).find((key) => !model.schema.allowedOptions.includes(key));
  if (unsupported !== undefined) throw new Error(`[video] unsupported option for ${model.id}: ${unsupported}`);
}

/**
 * The tool has the same durations for every model. Each is changed to a similar duration that the model supports;
 * unknown values become the model's shortest.
 */
const COERCED_DURATIONS = new Map<VideoModelId, Readonly<Record<string, string>>>([
  ['veo-3.1-lite', { '8': '8s', '8s': '8s', '10': '8s', '15': '8s' }],
  ['vertex-veo-3.1', { '8': '8', '8s': '8', '10': '8', '15': '8' }],
  ['kling-3.0-pro', { '8': '10', '10': '10', '15': '15' }],
  ['kling-2.5-turbo-pro', { '8': '10', '10': '10', '15': '10' }],
  ['seedance-2.0-mini', { '8': '8', '10': '8', '15': '15' }],
  ['seedance-2.0-fast', { '8': '8', '10': '8', '15': '15' }],
  ['seedance-2.0-standard', { '8': '8', '10': '8', '15': '15' }],
  ['seedance-2.5', { '8': '10', '10': '10', '15': '15' }],
]);

/**
 * Models with a table never throw here, since an unknown value gives their shortest duration:
 * Seedance 2.0 turns '10' into '8' and '7' into '4'. Gemini Omni has no table and is strict: '8s'
 * becomes '8', an empty value '5', and '7' throws.
 */
function durationOf({ id, schema }: VideoModel, options: VideoRequestOptions): string {
  const [shortest] = schema.durations;
  const wanted = String(options.duration ?? '');
  const coerced = COERCED_DURATIONS.get(id);
  // hasOwn keeps a value such as 'constructor' from finding an inherited property of the table.
  if (coerced) return (Object.hasOwn(coerced, wanted) && coerced[wanted]) || shortest;

  const seconds = wanted.replace(/s$/i, '') || shortest;
  if (!schema.durations.includes(seconds)) throw unsupportedValue(id, 'duration', wanted);
  return seconds;
}

/**
 * Null and undefined get the default; an empty string doesn't and throws. A model without
 * resolutions would refuse each value, so buildImageToVideoRequest checks the schema before it
 * calls this.
 */
function resolutionOf(model: VideoModel, options: VideoRequestOptions): string {
  const { resolutions = [], defaultResolution = '720p' } = model.schema;
  return oneOf(model, 'resolution', resolutions, options.resolution ?? defaultResolution);
}

function aspectOf(model: VideoModel, options: VideoRequestOptions): string {
  const { aspects = [], defaultAspect = 'auto' } = model.schema;
  return oneOf(model, 'aspect_ratio', aspects, options.aspect_ratio ?? defaultAspect);
}

/**
 * Compares as text and with exact case, and returns the text, so the request contains a string
 * even if the option was another type.
 */
function oneOf(model: VideoModel, field: string, allowed: readonly string[], value: unknown): string {
  const text = String(value);
  if (!allowed.includes(text)) throw unsupportedValue(model.id, field, value);
  return text;
}

/**
 * Undefined, null and an empty string mean "not set". '0.5' becomes 0.5, and 'abc' throws because
 * it becomes NaN. The range isn't checked.
 */
function finiteNumberOf(model: VideoModel, field: string, value: unknown): number | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  const number = Number(value);
  if (!Number.isFinite(number)) throw unsupportedValue(model.id, field, value);
  return number;
}

/**
 * Returns the error instead of throwing it, so that the throw stands in the caller and TypeScript
 * sees that the path ends there.
 */
function unsupportedValue(modelId: VideoModelId, field: string, value: unknown): Error {
  return new Error(`[video] unsupported ${field} for ${modelId}: ${value}`);
}

/**
 * With 1080p the duration is checked before the aspect ratio, so that message wins if both are
 * wrong. Other resolutions have no such limits.
 */
function requireSupportedGoogleCombo(
  model: VideoModel,
  resolution: string,
  durationSeconds: number,
  aspectRatio: string,
): void {
  if (resolution !== '1080p') return;
  if (durationSeconds !== 8) throw new Error(`[video] ${model.id} requires 8s duration for 1080p`);
  if (aspectRatio !== '16:9') throw new Error(`[video] ${model.id} requires 16:9 aspect_ratio for 1080p`);
}

function requireSupportedSeedanceCombo(model: VideoModel, resolution: unknown, duration: string): void {
  if (model.id === VIDEO_MODEL_IDS.SEEDANCE_25 && resolution === '1080p' && duration === '15') {
    throw new Error(`[video] ${model.id} offers 1080p up to 10s`);
  }
}
