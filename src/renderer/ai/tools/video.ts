/** Creates a video from a start frame and an optional end frame, or from reference pictures. */
import {
  isReferenceVideoLength,
  maxReferenceImages,
  referenceVideoLimits,
  supportsReferenceInputs,
} from '../../../shared/ai/videoReferenceInputs.ts';
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import { finiteNumberOf, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { cutText, toSingleLine } from '../../../shared/records/texts.ts';
import { type Restore, refusalOf, requireSource, type SubmitTool } from './tool.ts';
import {
  type ButtonSelection,
  buildVideoButtonPrompt,
  NO_BUTTONS,
  readButtonPrompt,
  readButtons,
  type VideoDomain,
} from './videoButtons.ts';
import {
  hasSoundChoice,
  snapVideoDuration,
  tierOfModel,
  videoAspects,
  videoDurations,
  videoResolutionOptions,
  videoTier,
} from './videoOptions.ts';

export type VideoSettings = {
  /** The tier of the video model. */
  tier: string;
  duration: string;
  /** Empty for models without this option, like `aspect`. */
  resolution: string;
  aspect: string;
  hasSound: boolean;
  domain: VideoDomain;
  buttons: ButtonSelection;
  /** The user's own text, in addition to the selected buttons. */
  wishes: string;
  mode: 'frames' | 'references';
  endAssetId: string | null;
  /**
   * Additional reference pictures. The source is the first reference. The field name marks them as assets of the board.
   */
  referenceAssetIds: string[];
  referenceVideo: ReferenceVideo | null;
};

/** The name and the size are unknown if the video comes from the history. */
type ReferenceVideo = { assetId: string; name: string; seconds: number; sizeBytes: number | null };

const LONGEST_SUMMARY = 180;
const FIRST_BUTTONS: ButtonSelection = { ...NO_BUTTONS, cameraId: 'i-pushIn' };

/**
 * Returns a combination of options that the model accepts. Until the user chooses an aspect ratio, it follows the start
 * frame: a wide video would cut off most of a portrait photo.
 */
export function readVideoSettings(
  saved: PlainRecord,
  { isTeam = false, startFrame }: { isTeam?: boolean; startFrame?: Size | undefined } = {},
): VideoSettings {
  const tier = videoTier(textOf(saved.tier));
  const domain = saved.domain === 'architecture' ? 'architecture' : 'interior';
  const duration = snapVideoDuration(videoDurations(tier), saved.duration);
  const aspects = videoAspects(tier);
  const aspect = aspects.find((each) => each === saved.aspect) ?? usualAspect(aspects, startFrame);
  const resolutions = videoResolutionOptions(tier, { duration, isTeam, aspect: aspect || undefined });
  const resolution = resolutions.find((each) => each === saved.resolution) ?? usualOf(resolutions);
  const takesReferences = !isTeam && supportsReferenceInputs(tier.modelId);
  const { assetId, name, seconds, sizeBytes } = recordOf(saved.referenceVideo);
  const referenceVideo = textOf(assetId)
    ? {
        assetId: textOf(assetId),
        name: textOf(name),
        seconds: finiteNumberOf(seconds) ?? 0,
        sizeBytes: finiteNumberOf(sizeBytes),
      }
    : null;
  const mode = takesReferences && saved.mode === 'references' ? 'references' : 'frames';
  const endAssetId = textOf(saved.endAssetId) || null;
  const buttons = readButtons(saved.buttons ?? FIRST_BUTTONS, domain);
  const hasEnd = mode === 'frames' && endAssetId !== null;
  return {
    tier: tier.id,
    duration,
    resolution,
    aspect,
    hasSound: !isTeam && hasSoundChoice(tier) && saved.hasSound === true,
    domain,
    buttons: hasEnd ? buttons : { ...buttons, transitionId: null },
    wishes: typeof saved.wishes === 'string' ? saved.wishes : '',
    mode,
    endAssetId,
    // Older boards have the same ids in another field.
    referenceAssetIds: listOf(saved.referenceAssetIds ?? saved.references)
      .map(textOf)
      .filter(Boolean)
      .slice(0, mostAddedReferences({ tier: tier.id, referenceVideo })),
    referenceVideo,
  };
}

/** Returns how many pictures can be added to the source, which is the first reference. */
export function mostAddedReferences({ tier, referenceVideo }: Pick<VideoSettings, 'tier' | 'referenceVideo'>): number {
  return maxReferenceImages(videoTier(tier).modelId, referenceVideo !== null) - 1;
}

function usualAspect(aspects: readonly string[], startFrame: Size | undefined): string {
  const isPortrait = startFrame !== undefined && startFrame.height > startFrame.width;
  const usual = aspects[0] ?? '';
  return isPortrait && usual === '16:9' && aspects.includes('9:16') ? '9:16' : usual;
}

function usualOf(resolutions: readonly string[]): string {
  return resolutions.find((each) => each === '720p') ?? resolutions[0] ?? '';
}

/** The video may have been chosen for a model with other limits, and the server would refuse it. */
export function referenceVideoProblem({ mode, tier, referenceVideo }: VideoSettings): 'length' | 'size' | null {
  if (mode !== 'references' || !referenceVideo) return null;
  const { modelId } = videoTier(tier);
  if (!isReferenceVideoLength(modelId, referenceVideo.seconds)) return 'length';
  return (referenceVideo.sizeBytes ?? 0) > referenceVideoLimits(modelId).maxBytes ? 'size' : null;
}

export function videoPrompt({ buttons, domain, wishes }: VideoSettings): string {
  return [buildVideoButtonPrompt(buttons, domain), wishes.trim()].filter(Boolean).join(' ');
}

export const submitVideo: SubmitTool = ({ request, settings: saved, source, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const settings = readVideoSettings(saved, { isTeam: request.teamScope !== undefined });
  const { tier, duration, resolution, aspect, hasSound, mode, referenceAssetIds, referenceVideo } = settings;
  const { domain, buttons, wishes } = settings;
  const engine = videoTier(tier);
  const isOfReferences = mode === 'references';
  const endAssetId = isOfReferences ? null : settings.endAssetId;
  const asked = {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    ...(endAssetId && { endAssetId }),
    ...(isOfReferences && { referenceAssetIds }),
    ...(isOfReferences && referenceVideo && { referenceVideoAssetId: referenceVideo.assetId }),
    modelId: engine.submitModelId,
    options: {
      prompt: videoPrompt(settings),
      duration,
      ...(resolution && { resolution }),
      ...(aspect && { aspect_ratio: aspect }),
      ...(hasSoundChoice(engine) && { generate_audio: hasSound }),
      ...(isOfReferences && {
        input_mode: 'reference',
        reference_image_count: referenceAssetIds.length + 1,
        ...(referenceVideo && { reference_video_seconds: referenceVideo.seconds }),
      }),
    },
    // The history restores the selected buttons from this field.
    directorBoard: { mode, duration, resolution, aspectRatio: aspect, domain, buttons, wishes },
    // Shown in the history. The text is saved, so that a repeated request is identical even if the language of the
    // window has changed.
    promptSummary: summaryOf(wishes.trim() || videoPrompt(settings)),
  };
  return invoke('video:submit', asked).catch(refusalOf);
};

/** The server refuses summaries of team videos that contain line breaks or other control characters. */
function summaryOf(prompt: string): string {
  return cutText(toSingleLine(prompt.replace(/\p{Cc}/gu, ' ')), LONGEST_SUMMARY).trim();
}

export const restoreVideo: Restore = ({ engineId, options: saved }) => {
  // Entries of teams store the options of the model in a nested record.
  const options = { ...saved, ...recordOf(saved.options) };
  const board = recordOf(options.directorBoard);
  // Entries of teams only contain the whole prompt.
  const motion = board.buttons === undefined ? readButtonPrompt(textOf(options.prompt)) : board;
  return readVideoSettings({
    tier: tierOfModel(textOf(options.modelId) || textOf(engineId)).id,
    duration: textOf(options.duration),
    resolution: textOf(options.resolution),
    aspect: textOf(options.aspect_ratio),
    hasSound: options.generate_audio === true,
    domain: textOf(motion.domain),
    buttons: motion.buttons as PlainRecord,
    wishes: textOf(motion.wishes),
    mode: options.sourceMode === 'reference' ? 'references' : 'frames',
    endAssetId: textOf(options.endAssetId),
    referenceAssetIds: listOf(options.referenceAssetIds).map(textOf),
    referenceVideo: textOf(options.referenceVideoAssetId)
      ? {
          assetId: textOf(options.referenceVideoAssetId),
          name: '',
          seconds: finiteNumberOf(options.reference_video_seconds) ?? 0,
        }
      : null,
  });
};
