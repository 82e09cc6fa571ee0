/** The options of each video model. The rules are in `shared/ai/videoPolicy`, because the server uses them as well. */
import {
  ENGINE_TIERS,
  VIDEO_AUDIO_SUPPORT,
  VIDEO_MODEL_ALLOWLIST,
  type VideoEngineTier,
} from '../../../shared/ai/videoPolicyData.ts';

/**
 * The cast assumes that `ENGINE_TIERS` has at least one entry. Both lookups below fall back to
 * this tier, so their callers get a tier even for an unknown id.
 */
const FIRST_TIER = ENGINE_TIERS[0] as VideoEngineTier;
const WIDE = '16:9';

export function videoTier(id: string): VideoEngineTier {
  return ENGINE_TIERS.find((tier) => tier.id === id) ?? FIRST_TIER;
}

export function tierOfModel(modelId: string): VideoEngineTier {
  // If several tiers share a model, the first in the list wins, so going from a tier to its model
  // and back can end at a different tier.
  return ENGINE_TIERS.find((tier) => tier.modelId === modelId) ?? FIRST_TIER;
}

export function tierLabel({ modelId }: VideoEngineTier): string {
  return VIDEO_MODEL_ALLOWLIST[modelId].label;
}

export function videoDurations({ modelId, durationOptions }: VideoEngineTier): readonly string[] {
  // A tier's own list replaces that of the model, even if it is empty, because `??` only skips
  // null and undefined.
  return durationOptions?.map(String) ?? VIDEO_MODEL_ALLOWLIST[modelId].schema.durations;
}

export function videoAspects({ modelId, aspectRatioOptions }: VideoEngineTier): readonly string[] {
  return aspectRatioOptions ?? VIDEO_MODEL_ALLOWLIST[modelId].schema.aspects ?? [];
}

export function hasSoundChoice({ modelId }: VideoEngineTier): boolean {
  return VIDEO_MODEL_ALLOWLIST[modelId].schema.audio?.support === VIDEO_AUDIO_SUPPORT.CONFIGURABLE;
}

interface ResolutionContext {
  duration: string;
  isTeam?: boolean;
  aspect?: string;
  /** If true, options that conflict with other settings are included. */
  all?: boolean;
}

export function videoResolutionOptions(
  tier: Pick<VideoEngineTier, 'modelId' | 'resolutionOptions' | 'teamHiddenResolutions' | 'constraint'>,
  { duration, isTeam = false, aspect = WIDE, all = false }: ResolutionContext,
): readonly string[] {
  const offered = tier.resolutionOptions ?? VIDEO_MODEL_ALLOWLIST[tier.modelId].schema.resolutions ?? [];
  // Resolutions hidden from teams stay hidden even with `all`, which only lifts the exclusion
  // below.
  const allowed = isTeam ? offered.filter((each) => !tier.teamHiddenResolutions?.includes(each)) : offered;
  const seconds = Number.parseFloat(duration);
  // With 'veo', 1080p needs exactly 8 seconds and 16:9, so "8" with 9:16 loses it, and so does "6"
  // with 16:9. With 'seedance25', only 15 seconds rule it out. An omitted aspect counts as 16:9.
  const isExcluded =
    (tier.constraint === 'veo' && (seconds !== 8 || aspect !== WIDE)) ||
    (tier.constraint === 'seedance25' && seconds === 15);
  return all || !isExcluded ? allowed : allowed.filter((each) => each !== '1080p');
}

/** Returns the longest allowed duration up to the wanted one, or else the shortest allowed duration. */
export function snapVideoDuration(allowed: readonly string[], wanted: unknown): string {
  const sorted = allowed
    .map((text) => ({ text, seconds: Number(text.replace(/s$/i, '')) }))
    .filter(({ text, seconds }) => text.trim() !== '' && Number.isFinite(seconds))
    .toSorted((a, b) => a.seconds - b.seconds);
  // Missing or empty input becomes NaN rather than 0. No comparison with NaN is true, so the
  // shortest duration is chosen.
  const seconds = Number(String(wanted ?? '').replace(/s$/i, '') || Number.NaN);
  // With "4", "6" and "8" allowed, "7s" gives "6", and "3" gives "4" because nothing fits.
  const fitting = sorted.findLast((each) => each.seconds <= seconds) ?? sorted[0];
  return fitting?.text ?? String(wanted ?? '');
}
