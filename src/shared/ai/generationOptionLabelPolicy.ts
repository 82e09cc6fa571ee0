/**
 * Builds the short texts next to a product name: the options of a generation and the model that was used. Unknown
 * models get no engine name, because a guessed one could be wrong.
 */
import { textOf } from '../records/looseValues.ts';

/**
 * Keys are lower case, as lookups lowercase the tier first. They also define which tiers
 * normalizeGenerationTier accepts.
 */
const GENERIC_TIER_LABELS = new Map([
  ['cheap', 'Cheap'],
  ['balanced', 'Balanced'],
  ['performance', 'Performance'],
]);

/** For Gemini, the upper two tiers are shown as the names of their models. */
const GEMINI_TIER_LABELS = new Map([
  ['cheap', 'Cheap'],
  ['balanced', 'NanoBanana2'],
  ['performance', 'NanoBanana Pro'],
]);

/** These model ids are also used as tiers. */
const GPT_IMAGE_TIER_LABELS = {
  'gpt-image-2.5-flare': 'GPT Image 2.5 Flare',
  'gpt-image-2.5-sunburst': 'GPT Image 2.5 Sunburst',
};

const GENERATION_SIZES = ['1K', '2K', '4K'];
const GPT_IMAGE_QUALITIES = ['low', 'medium', 'high', 'xhigh', 'max'];

/**
 * Keys must be lower case, because getImageModelLabel lowercases the id before the lookup. The GPT
 * Image entries are spread in, so a model added to that table gets its tier label, its engine
 * label and the display of its quality together.
 */
export const IMAGE_MODEL_LABELS: Readonly<Record<string, string>> = Object.freeze({
  'gemini-3.1-flash-image': 'Nano Banana 2',
  'nano-banana-2': 'Nano Banana 2',
  'gemini-3-pro-image': 'Nano Banana Pro',
  ...GPT_IMAGE_TIER_LABELS,
  'flux-schnell': 'Flux Schnell',
  'flux-2-dev': 'Flux.2 Dev',
});

export const TXT2IMG_MODEL_LABELS: Readonly<Record<string, string>> = Object.freeze({
  'flux-schnell': 'Flux Schnell',
  'flux-2-dev': 'Flux.2 Dev',
  'nano-banana-2': 'Nano Banana 2',
});

const VIDEO_TIERS = new Map([
  ['cheap', { label: 'Cheap', sublabel: 'Preview' }],
  ['balanced', { label: 'Balanced', sublabel: 'Studio' }],
  ['performance', { label: 'Performance', sublabel: 'Cinematic' }],
]);

/**
 * Several ids share the label "Veo 3.1 Lite", so a label can't be traced back to one id.
 */
const VIDEO_MODEL_LABELS = {
  'kling-2.5-turbo-pro': 'Kling 2.5 Turbo Pro',
  'kling-3.0-pro': 'Kling 3.0 Pro',
  'seedance-2.0-mini': 'Seedance 2.0 Mini',
  'seedance-2.0-fast': 'Seedance 2.0 Fast',
  'seedance-2.0-standard': 'Seedance 2.0 Standard',
  'seedance-2.5': 'Seedance 2.5',
  'veo-3.1-lite': 'Veo 3.1 Lite',
  'veo-3.1-lite-generate-preview': 'Veo 3.1 Lite',
  'vertex-veo-3.1': 'Veo 3.1 Lite',
  'gemini-omni-1.1': 'Gemini Omni 1.1 Flash',
};

type Fallback = string | null;

export function normalizeGenerationTier(value: unknown, fallback: Fallback = 'balanced'): Fallback {
  const tier = textOf(value).toLowerCase();
  // GPT Image ids aren't in this map and give the fallback, although getGenerationTierLabel has
  // names for them.
  return GENERIC_TIER_LABELS.has(tier) ? tier : fallback;
}

export function normalizeGenerationSize(value: unknown, fallback: Fallback = '1K'): Fallback {
  const size = textOf(value).toUpperCase();
  // With the default fallback "8K" becomes "1K". Callers that would rather show nothing pass null,
  // as formatImageEngineLabel does.
  return GENERATION_SIZES.includes(size) ? size : fallback;
}

export interface GenerationOptions {
  provider?: unknown;
  tier?: unknown;
  size?: unknown;
  fallback?: Fallback;
}

/** Returns tier and size, such as "NanoBanana Pro 2K". */
export function formatGenerationOptionLabel(options: GenerationOptions): Fallback {
  const { provider = 'gemini', tier, size, fallback = null } = options;
  // The tier gets a null fallback, so that the fallback of the options is used only if both tier
  // and size are empty. With it, { fallback: 'Render' } gives "Render", while an added size "2K"
  // gives just "2K".
  return joined(' ', getGenerationTierLabel(tier, null, provider), getGenerationSizeLabel(size)) || fallback;
}

export function getGenerationTierLabel(
  value: unknown,
  fallback: Fallback = null,
  provider: unknown = 'gemini',
): string {
  const tier = textOf(value).toLowerCase();
  const labels = isGemini(provider) ? GEMINI_TIER_LABELS : GENERIC_TIER_LABELS;
  // An unknown tier is shown in title case, "turbo" as "Turbo"; the fallback serves only an empty
  // tier.
  return labels.get(tier) ?? labelIn(GPT_IMAGE_TIER_LABELS, tier) ?? titleCase(value, fallback) ?? '';
}

export function getGenerationSizeLabel(value: unknown, fallback: Fallback = null): string {
  const size = textOf(value).toUpperCase();
  // An unknown size yields to the fallback; without one it is shown in upper case, so "8k" gives
  // "8K".
  return GENERATION_SIZES.includes(size) ? size : textOf(fallback) || size;
}

/** Replaces the tier in saved labels of Gemini results with the name of the model. */
export function normalizeGenerationOptionLabelText(
  value: unknown,
  fallback: Fallback = null,
  provider: unknown = 'gemini',
): string {
  const label = textOf(value) || textOf(fallback);
  if (!isGemini(provider)) return label;
  // The word boundaries protect words such as "outperformance". The inserted names contain neither
  // tier word, so a second run changes nothing.
  return label.replace(/\bperformance\b/gi, 'NanoBanana Pro').replace(/\bbalanced\b/gi, 'NanoBanana2');
}

export interface ImageEngine {
  modelId?: unknown;
  quality?: unknown;
  size?: unknown;
}

/** Returns model, quality and size, such as "GPT Image 2.5 Sunburst · low · 1K". */
export function formatImageEngineLabel({ modelId, quality, size }: ImageEngine): string | null {
  const engineName = getImageModelLabel(modelId);
  // Without a known model, quality and size are dropped too, since they would say nothing about
  // the engine.
  if (!engineName) return null;
  const takesQuality = labelIn(GPT_IMAGE_TIER_LABELS, textOf(modelId).toLowerCase()) !== undefined;
  // For models outside the GPT Image table the search finds nothing, and joined() leaves the gap
  // out: Nano Banana 2 with quality "high" and size "2K" gives "Nano Banana 2 · 2K".
  const knownQuality = GPT_IMAGE_QUALITIES.find((known) => takesQuality && known === textOf(quality).toLowerCase());
  return joined(' · ', engineName, knownQuality, normalizeGenerationSize(size, null));
}

export function getImageModelLabel(modelId: unknown): string | null {
  return labelIn(IMAGE_MODEL_LABELS, textOf(modelId).toLowerCase()) ?? null;
}

/** Ids of text-to-image and video models are case-sensitive, unlike those of image engines. */
export function getTxt2ImgModelLabel(value: unknown, fallback: Fallback = null): string {
  const modelId = textOf(value);
  // The order is known label, then fallback, then the id itself, so an unknown id remains visible
  // if there is no fallback.
  return labelIn(TXT2IMG_MODEL_LABELS, modelId) ?? (textOf(fallback) || modelId);
}

export function getVideoModelLabel(value: unknown, fallback: Fallback = null): string {
  const modelId = textOf(value);
  // The result is normalized even if it comes from the fallback: "Vertex Veo 3.1 Lite" becomes
  // "Veo 3.1 Lite".
  return normalizeVideoPublicLabel(labelIn(VIDEO_MODEL_LABELS, modelId) ?? (textOf(fallback) || modelId));
}

export function normalizeVideoPublicLabel(value: unknown, fallback: Fallback = null): string {
  // The repeated group removes several prefixes in one match; with a single one, "Vertex vertex
  // Veo" would keep its first word. Whitespace is required, so the id "VERTEX-VEO-3.1" stays as it
  // is.
  return (textOf(value) || textOf(fallback)).replace(/\b(?:Vertex\s+)+Veo\b/gi, 'Veo');
}

export function getVideoEngineTierLabel(value: unknown, fallback: Fallback = null): Fallback {
  return VIDEO_TIERS.get(textOf(value).toLowerCase())?.label ?? titleCase(value, fallback);
}

export function getVideoEngineSublabel(value: unknown, fallback: Fallback = null): Fallback {
  // An unknown tier gives its own name in title case, the same text that getVideoEngineTierLabel
  // returns.
  return VIDEO_TIERS.get(textOf(value).toLowerCase())?.sublabel ?? titleCase(value, fallback);
}

export interface VideoOptions {
  modelId?: unknown;
  resolution?: unknown;
  duration?: unknown;
  generateAudio?: unknown;
  fallback?: Fallback;
}

/** Returns model, resolution, duration and sound, such as "Seedance 2.5 1080p 5s audio". */
export function formatVideoOptionLabel(options: VideoOptions): string {
  const { modelId, resolution, duration, generateAudio, fallback = null } = options;
  const sound = generateAudio === true ? 'audio' : '';
  const label = joined(' ', getVideoModelLabel(modelId), textOf(resolution), formatVideoDurationLabel(duration), sound);
  // The fallback is used only if all four parts are empty; sound alone already gives "audio".
  return label || textOf(fallback);
}

export function formatVideoDurationLabel(value: unknown, fallback: Fallback = null): string {
  const duration = textOf(value);
  if (!duration) return textOf(fallback);
  // Adds the unit only if it is absent: "5" becomes "5s", and "5s" stays.
  return /s$/i.test(duration) ? duration : `${duration}s`;
}

export function formatVideoResultLabel(video: { modelId?: unknown; fallback?: Fallback }): string {
  const modelLabel = getVideoModelLabel(video.modelId);
  // An unknown id still counts as a model label, so the fallback applies only without an id.
  return modelLabel ? `${modelLabel} Video` : textOf(video.fallback) || 'Video';
}

function isGemini(provider: unknown): boolean {
  return textOf(provider).toLowerCase() === 'gemini';
}

function titleCase(value: unknown, fallback: Fallback): Fallback {
  const text = textOf(value).toLowerCase();
  // Only the first letter of the whole text becomes a capital; the rest is lower case.
  return text ? text.charAt(0).toUpperCase() + text.slice(1) : fallback;
}

function labelIn(labels: Readonly<Record<string, string>>, id: string): string | undefined {
  // Plain objects inherit names such as "constructor". The own-property check keeps an id like
  // that from returning a function instead of a label.
  return Object.hasOwn(labels, id) ? labels[id] : undefined;
}

function joined(separator: string, ...parts: readonly (string | null | undefined)[]): string {
  // Dropping empty parts before joining prevents doubled or trailing separators.
  return parts.filter(Boolean).join(separator);
}
