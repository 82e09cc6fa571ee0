/** The video models and the tiers of the video tool. */

export const VIDEO_MODEL_IDS = Object.freeze({
  KLING_25_TURBO_PRO: 'kling-2.5-turbo-pro',
  KLING_30_PRO: 'kling-3.0-pro',
  SEEDANCE_20_MINI: 'seedance-2.0-mini',
  SEEDANCE_20_FAST: 'seedance-2.0-fast',
  SEEDANCE_20_STANDARD: 'seedance-2.0-standard',
  SEEDANCE_25: 'seedance-2.5',
  VEO_31_LITE: 'veo-3.1-lite',
  VERTEX_VEO_31: 'vertex-veo-3.1',
  GEMINI_OMNI_11: 'gemini-omni-1.1',
} as const);

/**
 * Derived from the values above, so a new id is a type error in VIDEO_MODEL_ALLOWLIST until it has
 * an entry there. COERCED_DURATIONS gives no such error: a model without a table there refuses
 * unknown durations instead of changing them.
 */
export type VideoModelId = (typeof VIDEO_MODEL_IDS)[keyof typeof VIDEO_MODEL_IDS];

export const VIDEO_AUDIO_SUPPORT = Object.freeze({
  ALWAYS_ON: 'always_on',
  CONFIGURABLE: 'configurable',
  UNSUPPORTED: 'unsupported',
} as const);

/**
 * The keys are the versions that seedanceModel takes; the values end up in providerModel and in
 * the endpoint.
 */
export const BYTEPLUS_SEEDANCE_MODELS = Object.freeze({
  fast: 'dreamina-seedance-2-0-fast-260128',
  standard: 'dreamina-seedance-2-0-260128',
  mini: 'dreamina-seedance-2-0-mini-260615',
  v25: 'dreamina-seedance-2-5-260628',
});

/**
 * Also steers the request: 'google' and 'vertex' lead to the Veo builder, except for Gemini Omni,
 * and the others to the image-to-video builder.
 */
export type VideoProvider = 'google' | 'vertex' | 'fal' | 'byteplus';

/**
 * Describes what a model accepts and how its fields are named. For the image-to-video builder, a
 * missing optional list or key means that the field isn't sent.
 */
export interface VideoModelSchema {
  /**
   * Falls back to 'image_url'. The Veo and Omni builders ignore both image keys and use fixed
   * names.
   */
  startImageKey?: string;
  endImageKey?: string;
  /** The first one is the default. */
  durations: readonly [string, ...string[]];
  resolutions?: readonly string[];
  /** Resolutions that the provider supports but the program doesn't offer yet. */
  laterResolutions?: readonly string[];
  aspects?: readonly string[];
  /**
   * Has to be one of the resolutions, because the default goes through the same check as a chosen
   * value. Without it, '720p' is used.
   */
  defaultResolution?: string;
  /**
   * Falls back to 'auto' and has to be one of the aspects for the same reason.
   */
  defaultAspect?: string;
  /**
   * Makes the image-to-video builder send the text. Whether the option is accepted at all depends
   * on allowedOptions.
   */
  negativePrompt?: boolean;
  /**
   * The request builder looks at field alone: without it, no sound setting is sent, whatever
   * support says.
   */
  audio?: { support: (typeof VIDEO_AUDIO_SUPPORT)[keyof typeof VIDEO_AUDIO_SUPPORT]; field?: string };
  /**
   * An option that isn't listed makes the whole request fail instead of being ignored.
   */
  allowedOptions: readonly string[];
}

/**
 * The id must equal the model's key in VIDEO_MODEL_ALLOWLIST: requests find a model by its id,
 * tiers by the key.
 */
export interface VideoModel {
  id: VideoModelId;
  label: string;
  publicTier: string;
  /**
   * BytePlus and Vertex endpoints start with 'byteplus:' or 'vertex-ai:'; those of Google and fal
   * have no such prefix.
   */
  endpoint: string;
  provider: VideoProvider;
  /** The provider's id of the model, for BytePlus. */
  providerModel?: string;
  schema: VideoModelSchema;
}

/**
 * Listing these for a model isn't enough. It also needs an entry in REFERENCE_MODELS, or reference
 * mode fails with reference_mode_unsupported_model.
 */
export const REFERENCE_OPTIONS = Object.freeze(['input_mode', 'reference_image_count', 'reference_video_seconds']);

export const SEEDANCE_ALLOWED_OPTIONS = Object.freeze([
  'prompt',
  'duration',
  'resolution',
  'aspect_ratio',
  'negative_prompt',
  'generate_audio',
  ...REFERENCE_OPTIONS,
]);

export const SEEDANCE_20_ASPECTS = Object.freeze(['auto', '16:9', '9:16', '1:1', '4:3', '3:4', '21:9']);

/**
 * Has no generate_audio, so the Google models refuse that option even when it is null.
 */
const GOOGLE_ALLOWED_OPTIONS = ['prompt', 'duration', 'resolution', 'aspect_ratio', 'negative_prompt'];
const ALWAYS_SOUNDS = { support: VIDEO_AUDIO_SUPPORT.ALWAYS_ON };
const SOUND_BY_REQUEST = { support: VIDEO_AUDIO_SUPPORT.CONFIGURABLE, field: 'generate_audio' };

/**
 * The shortest duration comes first and is therefore the default and the fallback. Seedance 2.5
 * spreads the result and replaces the durations and aspects, so a change here reaches that model
 * too, apart from those two.
 */
export function seedance20Schema({
  resolutions = ['480p', '720p'],
  laterResolutions,
}: {
  resolutions?: readonly string[];
  laterResolutions?: readonly string[];
} = {}): VideoModelSchema {
  return {
    startImageKey: 'image_url',
    endImageKey: 'end_image_url',
    durations: ['4', '8', '15'],
    resolutions,
    ...(laterResolutions && { laterResolutions }),
    aspects: SEEDANCE_20_ASPECTS,
    defaultResolution: '720p',
    defaultAspect: 'auto',
    audio: SOUND_BY_REQUEST,
    allowedOptions: SEEDANCE_ALLOWED_OPTIONS,
  };
}

/**
 * Takes the durations because the two Veo models spell them differently: '4s' and '8s' or '4' and
 * '8'. The default is 4 seconds, so 1080p needs an explicit longer duration.
 */
function veoSchema(durations: VideoModelSchema['durations']): VideoModelSchema {
  return {
    durations,
    resolutions: ['720p', '1080p'],
    aspects: ['16:9', '9:16'],
    defaultResolution: '720p',
    defaultAspect: '16:9',
    audio: ALWAYS_SOUNDS,
    allowedOptions: GOOGLE_ALLOWED_OPTIONS,
  };
}

/**
 * Derives the endpoint from the provider's id, so that the two can't differ. The caller passes the
 * id and the version separately and has to keep them matching.
 */
function seedanceModel(
  id: VideoModelId,
  label: string,
  version: keyof typeof BYTEPLUS_SEEDANCE_MODELS,
  schema: VideoModelSchema,
): VideoModel {
  const providerModel = BYTEPLUS_SEEDANCE_MODELS[version];
  return {
    id,
    label,
    publicTier: 'Performance / Cinematic',
    provider: 'byteplus',
    providerModel,
    endpoint: `byteplus:${providerModel}`,
    schema,
  };
}

/** In the order in which the tool lists them. */
export const VIDEO_MODEL_ALLOWLIST: Readonly<Record<VideoModelId, VideoModel>> = Object.freeze({
  'veo-3.1-lite': {
    id: 'veo-3.1-lite',
    label: 'Veo 3.1 Lite',
    publicTier: 'Cheap / Preview',
    provider: 'google',
    endpoint: 'veo-3.1-lite-generate-preview',
    schema: veoSchema(['4s', '8s']),
  },
  'kling-3.0-pro': {
    id: 'kling-3.0-pro',
    label: 'Kling 3.0 Pro',
    publicTier: 'Balanced / Studio',
    provider: 'fal',
    endpoint: 'fal-ai/kling-video/v3/pro/image-to-video',
    schema: {
      startImageKey: 'start_image_url',
      endImageKey: 'end_image_url',
      durations: ['5', '10', '15'],
      negativePrompt: true,
      audio: SOUND_BY_REQUEST,
      allowedOptions: ['prompt', 'duration', 'negative_prompt', 'cfg_scale', 'generate_audio', ...REFERENCE_OPTIONS],
    },
  },
  'seedance-2.0-mini': seedanceModel('seedance-2.0-mini', 'Seedance 2.0 Mini', 'mini', seedance20Schema()),
  'seedance-2.0-fast': seedanceModel('seedance-2.0-fast', 'Seedance 2.0 Fast', 'fast', seedance20Schema()),
  'seedance-2.0-standard': seedanceModel(
    'seedance-2.0-standard',
    'Seedance 2.0 Standard',
    'standard',
    seedance20Schema({ resolutions: ['480p', '720p', '1080p'], laterResolutions: ['4k'] }),
  ),
  'seedance-2.5': seedanceModel('seedance-2.5', 'Seedance 2.5', 'v25', {
    ...seedance20Schema({ laterResolutions: ['1080p'] }),
    durations: ['5', '10', '15'],
    aspects: ['auto'],
  }),
  'kling-2.5-turbo-pro': {
    id: 'kling-2.5-turbo-pro',
    label: 'Kling 2.5 Turbo Pro',
    publicTier: 'Deprecated / Compatibility',
    provider: 'fal',
    endpoint: 'fal-ai/kling-video/v2.5-turbo/pro/image-to-video',
    schema: {
      startImageKey: 'image_url',
      endImageKey: 'tail_image_url',
      durations: ['5', '10'],
      negativePrompt: true,
      allowedOptions: ['prompt', 'duration', 'negative_prompt', 'cfg_scale'],
    },
  },
  'vertex-veo-3.1': {
    id: 'vertex-veo-3.1',
    label: 'Veo 3.1 Lite',
    publicTier: 'Cheap / Preview',
    provider: 'vertex',
    endpoint: 'vertex-ai:veo-3.1-lite-generate-001',
    schema: veoSchema(['4', '8']),
  },
  'gemini-omni-1.1': {
    id: 'gemini-omni-1.1',
    label: 'Gemini Omni 1.1 Flash',
    publicTier: 'Gemini Omni',
    provider: 'vertex',
    endpoint: 'vertex-ai:gemini-omni-1.1-flash-preview',
    schema: {
      durations: ['5', '8', '10'],
      resolutions: ['720p', '1080p'],
      aspects: ['auto', '16:9', '9:16'],
      defaultResolution: '720p',
      defaultAspect: 'auto',
      negativePrompt: true,
      audio: ALWAYS_SOUNDS,
      allowedOptions: [...GOOGLE_ALLOWED_OPTIONS, ...REFERENCE_OPTIONS],
    },
  },
});

/**
 * A flat copy for lists, in the order of the allowlist. Missing lists become empty ones, so
 * readers needn't check for undefined; laterResolutions and allowedOptions are left out.
 */
export const VIDEO_MODEL_OPTIONS = Object.freeze(
  Object.values(VIDEO_MODEL_ALLOWLIST).map(({ id, label, publicTier, provider, endpoint, schema }) => ({
    id,
    label,
    publicTier,
    provider,
    endpoint,
    durations: schema.durations,
    resolutions: schema.resolutions ?? [],
    aspects: schema.aspects ?? [],
  })),
);

export interface VideoEngineTier {
  /** Ids must never change, because saved history entries contain them. */
  id: string;
  publicLabel: string;
  label?: string;
  modelId: VideoModelId;
  /**
   * Equals modelId unless a tier overrides it. The resolution list is looked up with modelId.
   */
  submitModelId: VideoModelId;
  provider: VideoProvider;
  endpoint: string;
  teamAvailable: true;
  /**
   * Numbers, unlike the text durations in the model's schema.
   */
  durationOptions?: readonly number[];
  /**
   * Replaces the model's own resolutions in videoResolutionOptions; without it, the schema
   * decides.
   */
  resolutionOptions?: readonly string[];
  aspectRatioOptions?: readonly string[];
  /**
   * Removed from the list when the board belongs to a team, whatever the duration.
   */
  teamHiddenResolutions?: readonly string[];
  /** Durations without 1080p: "veo" has it only at 8 seconds, "seedance25" has it except at 15 seconds. */
  constraint?: 'veo' | 'seedance25';
}

/**
 * Copies label, provider and endpoint from the model, so a tier follows changes to it. The further
 * values are spread last and can replace each of these.
 */
function engineTier(id: string, modelId: VideoModelId, further: Partial<VideoEngineTier> = {}): VideoEngineTier {
  const { publicTier, provider, endpoint } = VIDEO_MODEL_ALLOWLIST[modelId];
  return {
    id,
    publicLabel: publicTier,
    modelId,
    submitModelId: modelId,
    provider,
    endpoint,
    teamAvailable: true,
    ...further,
  };
}

/**
 * Built when the module loads, so it has to stay below VIDEO_MODEL_ALLOWLIST. The tier 'cheap'
 * uses the Vertex variant of Veo. The models veo-3.1-lite and kling-2.5-turbo-pro have no tier,
 * but requests can still name them.
 */
export const ENGINE_TIERS: readonly VideoEngineTier[] = Object.freeze([
  engineTier('cheap', VIDEO_MODEL_IDS.VERTEX_VEO_31, {
    durationOptions: [4, 8],
    resolutionOptions: ['720p', '1080p'],
    aspectRatioOptions: ['16:9', '9:16'],
    constraint: 'veo',
  }),
  engineTier('balanced', VIDEO_MODEL_IDS.KLING_30_PRO),
  engineTier('seedance-mini', VIDEO_MODEL_IDS.SEEDANCE_20_MINI),
  engineTier('performance', VIDEO_MODEL_IDS.SEEDANCE_20_FAST),
  engineTier('seedance-standard', VIDEO_MODEL_IDS.SEEDANCE_20_STANDARD, { teamHiddenResolutions: ['1080p'] }),
  engineTier('seedance-25', VIDEO_MODEL_IDS.SEEDANCE_25, { constraint: 'seedance25' }),
  engineTier('omni', VIDEO_MODEL_IDS.GEMINI_OMNI_11, { label: 'Gemini Omni 1.1 Flash' }),
]);
