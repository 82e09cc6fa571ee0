/**
 * The reference mode of video generation: it uses reference images and up to one reference video instead of a start and
 * an end frame. The first image is sent as the start frame, so there is always at least one.
 */
import { type CodedError, codedError } from '../errors/codedError.ts';

export const VIDEO_INPUT_MODES = Object.freeze({ FRAMES: 'frames', REFERENCE: 'reference' } as const);

export const MAX_REFERENCE_IMAGES = 4;
export const REFERENCE_VIDEO_MIN_SECONDS = 2;
export const REFERENCE_VIDEO_MAX_SECONDS = 15;
export const REFERENCE_VIDEO_MAX_BYTES = 20 * 1024 * 1024;
export const REFERENCE_VIDEO_MIME_TYPES: readonly string[] = Object.freeze(['video/mp4', 'video/quicktime']);

/** Cameras round the length of a clip to whole frames. */
const SECONDS_TOLERANCE = 0.05;

export interface ReferenceVideoLimits {
  minSeconds: number;
  maxSeconds: number;
  maxBytes: number;
}

interface ReferenceModel extends Partial<ReferenceVideoLimits> {
  maxImagesWithVideo?: number;
}

export const REFERENCE_MODELS: ReadonlyMap<unknown, Readonly<ReferenceModel>> = new Map<unknown, ReferenceModel>([
  ['seedance-2.0-fast', {}],
  ['seedance-2.0-standard', {}],
  ['seedance-2.0-mini', {}],
  ['seedance-2.5', {}],
  ['gemini-omni-1.1', { maxSeconds: 10, maxBytes: 20 * 1000 * 1000 }],
  ['kling-3.0-pro', { minSeconds: 3, maxSeconds: 10, maxImagesWithVideo: 3 }],
]);

export type ReferenceCode =
  | 'reference_options_without_reference_mode'
  | 'unsupported_input_mode'
  | 'reference_mode_unsupported_model'
  | 'reference_image_count_invalid'
  | 'reference_video_length_invalid';

export interface ReferenceOptions {
  input_mode?: 'reference';
  reference_image_count?: number;
  reference_video_seconds?: number;
}

export function supportsReferenceInputs(modelId: unknown): boolean {
  return REFERENCE_MODELS.has(modelId);
}

export function isReferenceMode(options: Readonly<Record<string, unknown>> | null | undefined): boolean {
  return options?.input_mode === VIDEO_INPUT_MODES.REFERENCE;
}

/** Returns the limits of the model. Unknown models get the widest limits. */
export function referenceVideoLimits(modelId?: unknown): ReferenceVideoLimits {
  const model = REFERENCE_MODELS.get(modelId);
  return {
    minSeconds: model?.minSeconds ?? REFERENCE_VIDEO_MIN_SECONDS,
    maxSeconds: model?.maxSeconds ?? REFERENCE_VIDEO_MAX_SECONDS,
    maxBytes: model?.maxBytes ?? REFERENCE_VIDEO_MAX_BYTES,
  };
}

export function maxReferenceImages(modelId: unknown, withVideo: boolean): number {
  return (withVideo && REFERENCE_MODELS.get(modelId)?.maxImagesWithVideo) || MAX_REFERENCE_IMAGES;
}

/** Returns the role of an additional input. The second image has the ordinal 1, and the video comes last. */
export function referenceInputRole(ordinal: number): string {
  return `prepared_reference_${ordinal}`;
}

/**
 * Returns the reference fields for a provider request, or none if the mode is frames. Throws for invalid combinations.
 */
export function normalizeReferenceOptions(
  modelId: unknown,
  options: Readonly<Record<string, unknown>>,
): ReferenceOptions {
  const { input_mode: mode, reference_image_count: count, reference_video_seconds: seconds } = options;
  if ((mode ?? VIDEO_INPUT_MODES.FRAMES) === VIDEO_INPUT_MODES.FRAMES) {
    if (count !== undefined || seconds !== undefined) {
      throw referenceOptionsError('reference_options_without_reference_mode');
    }
    return {};
  }
  if (mode !== VIDEO_INPUT_MODES.REFERENCE) throw referenceOptionsError('unsupported_input_mode');
  if (!supportsReferenceInputs(modelId)) throw referenceOptionsError('reference_mode_unsupported_model');

  const hasVideo = seconds !== undefined && seconds !== null;
  const imageCount = Number(count);
  if (!Number.isInteger(imageCount) || imageCount < 1 || imageCount > maxReferenceImages(modelId, hasVideo)) {
    throw referenceOptionsError('reference_image_count_invalid');
  }
  const reference: ReferenceOptions = { input_mode: mode, reference_image_count: imageCount };
  return hasVideo ? { ...reference, reference_video_seconds: normalizeVideoSeconds(modelId, seconds) } : reference;
}

function referenceOptionsError(referenceCode: ReferenceCode): CodedError {
  return codedError('unsupported_option', { message: referenceCode, referenceCode });
}

export function isReferenceVideoLength(modelId: unknown, seconds: number): boolean {
  const { minSeconds, maxSeconds } = referenceVideoLimits(modelId);
  return seconds >= minSeconds - SECONDS_TOLERANCE && seconds <= maxSeconds + SECONDS_TOLERANCE;
}

function normalizeVideoSeconds(modelId: unknown, value: unknown): number {
  const seconds = Number(value);
  if (!isReferenceVideoLength(modelId, seconds)) throw referenceOptionsError('reference_video_length_invalid');
  return Math.round(seconds * 1000) / 1000;
}

/** Reads the duration from the header of a QuickTime or MP4 file. Returns null if there is no valid header. */
export function readMp4DurationSeconds(bytes: Uint8Array | null | undefined): number | null {
  if (!bytes?.length) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const movie = findBox(view, 'moov', { start: 0, end: view.byteLength });
  const header = movie && findBox(view, 'mvhd', movie);
  if (!header || header.start >= header.end) return null;

  const hasLongTimes = view.getUint8(header.start) === 1;
  const timeScaleAt = header.start + (hasLongTimes ? 20 : 12);
  const durationAt = timeScaleAt + 4;
  if (durationAt + (hasLongTimes ? 8 : 4) > header.end) return null;
  const timeScale = view.getUint32(timeScaleAt);
  const duration = hasLongTimes ? readUint64(view, durationAt) : view.getUint32(durationAt);
  return timeScale === 0 ? null : duration / timeScale;
}

interface ByteRange {
  start: number;
  end: number;
}

/** Returns the content of the first box with this type in the range, or null. */
function findBox(view: DataView, type: string, { start, end }: ByteRange): ByteRange | null {
  let at = start;
  while (at + 8 <= end) {
    const shortSize = view.getUint32(at);
    const hasLongSize = shortSize === 1;
    const bodyAt = at + (hasLongSize ? 16 : 8);
    if (bodyAt > end) return null;
    const size = hasLongSize ? readUint64(view, at + 8) : shortSize || end - at;
    const boxEnd = at + size;
    if (boxEnd < bodyAt || boxEnd > end) return null;
    if (readType(view, at + 4) === type) return { start: bodyAt, end: boxEnd };
    at = boxEnd;
  }
  return null;
}

function readType(view: DataView, at: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((offset) => view.getUint8(at + offset)));
}

function readUint64(view: DataView, at: number): number {
  return Number(view.getBigUint64(at));
}
