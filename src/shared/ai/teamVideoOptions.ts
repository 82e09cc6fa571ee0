/** The video options for team boards. Models that don't generate sound themselves have none there. */
import { codedError } from '../errors/codedError.ts';
import { filledTextsOf, isRecord, textOf } from '../records/looseValues.ts';
import { buildVideoRequest } from './videoPolicy.ts';

/**
 * Typed as unknown values so that `includes` accepts an id that hasn't been checked yet.
 */
const TEAM_VIDEO_MODELS: readonly unknown[] = [
  ...['kling-3.0-pro', 'seedance-2.0-fast', 'seedance-2.0-mini', 'seedance-2.0-standard', 'seedance-2.5'],
  ...['vertex-veo-3.1', 'gemini-omni-1.1'],
];
/** Results of these models always have sound. */
export const ALWAYS_AUDIO_VIDEO_MODELS: readonly unknown[] = ['vertex-veo-3.1', 'gemini-omni-1.1'];

export interface TeamVideoOptions {
  prompt: string;
  duration: string;
  resolution?: string;
  aspect_ratio?: string;
  generate_audio?: false;
  negative_prompt?: string;
  cfg_scale?: number;
}

/** Throws if the options aren't available on team boards. */
export function normalizeTeamVideoOptions(modelId: unknown, options: unknown): TeamVideoOptions {
  // Checked before the request is built, so an unlisted model or options that aren't a record fail
  // with this code.
  if (typeof modelId !== 'string' || !TEAM_VIDEO_MODELS.includes(modelId) || !isRecord(options)) {
    throw codedError('team_video_options_invalid');
  }
  const { input, googleConfig } = buildVideoRequest(modelId, options, 'team-video-input');
  const hasSound = ALWAYS_AUDIO_VIDEO_MODELS.includes(modelId);
  // Only a truthy value is refused. If the field is missing or false, the result states `false`
  // explicitly.
  if (!hasSound && options.generate_audio) throw codedError('team_video_audio_invalid');
  // If the request has a `googleConfig`, the resolution and aspect ratio come from there,
  // otherwise from `input`. The duration prefers it in the same way.
  const requested = googleConfig ?? { resolution: input.resolution, aspectRatio: input.aspect_ratio };
  // Keys that don't apply are left out rather than set to undefined. The check of the receipt
  // counts the keys, so an additional one would make it fail.
  return {
    prompt: textOf(options.prompt),
    duration: String(googleConfig?.durationSeconds ?? input.duration),
    ...(!hasSound && { generate_audio: false }),
    ...filledTextsOf(
      {
        resolution: requested.resolution,
        aspect_ratio: requested.aspectRatio,
        negative_prompt: options.negative_prompt,
      },
      'resolution',
      'aspect_ratio',
      'negative_prompt',
    ),
    ...(typeof input.cfg_scale === 'number' && { cfg_scale: input.cfg_scale }),
  };
}
