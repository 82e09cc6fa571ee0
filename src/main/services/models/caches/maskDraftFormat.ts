/** The format of a stored mask draft: a document ("draft.json") and the selection itself ("alpha.bin"). */
import { promisify } from 'node:util';
import { gunzip, gzip } from 'node:zlib';

import { codedError } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber, numberOf } from '../../../../shared/records/numbers.ts';
import type { MaskDraftHit } from '../../../../shared/vision/caches.ts';
import { SURFACE_TYPES } from '../../../../shared/vision/masks.ts';
import { CAGE_POINT_KEYS, PLANE_IDS } from '../../../../shared/vision/roomCage.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { maskBytesOf, parseJson, parseSavedAt } from './storedFields.ts';

/**
 * Stored in the document and the generation's metadata, and also part of the account's folder
 * path. A new number therefore makes existing drafts unreachable.
 */
export const MASK_DRAFT_CACHE_VERSION = 1;
export const DRAFT_FILE_NAME = 'draft.json';
export const ALPHA_FILE_NAME = 'alpha.bin';
/**
 * A selection has one byte per pixel, so this also limits the area. 16,384x8,192 fits exactly,
 * while 16,384x16,384 is too large although both sides are allowed.
 */
export const MAX_ALPHA_BYTES = 128 * 1024 * 1024;
export const MAX_DRAFT_JSON_BYTES = 256 * 1024;
const MAX_DIMENSION = 16_384;
const MAX_PROMPT_POINTS = 256;

type MissReason = 'version_or_identity_mismatch' | 'invalid_alpha_file' | 'missing_alpha_file';
/**
 * Callers must test `valid` first. A valid result carries the parsed size and checksum, so they
 * needn't be read from the document again.
 */
export type DraftCheck =
  | { valid: false; reason: MissReason }
  | { valid: true; draft: LooseRecord; width: number; height: number; expectedLength: number; sha256: string };

/**
 * The keys are also the last part of the error codes that `failure` builds, so renaming one
 * changes a code that callers may receive.
 */
const MESSAGES = {
  missing_alpha: 'alpha bytes are required.',
  invalid_alpha_size: 'alpha byte length does not match its dimensions.',
  document_too_large: 'document is too large.',
} as const;

export interface BuiltMaskDraft {
  /** Compressed: a selection consists of large areas, and hundreds of them are kept. */
  packedAlpha: Uint8Array;
  draftBuffer: Buffer;
  savedAt: string;
  width: number;
  height: number;
}

/**
 * Clamps numbers that are out of range and removes unknown values. Throws only if the selection itself can't be stored.
 */
export async function buildMaskDraftDocument(payload: LooseRecord, assetKey: string): Promise<BuiltMaskDraft> {
  const size = recordOf(payload.sourceAlignedMaskSize);
  // `||` also passes over 0, so an empty size falls back to the size of the aligned mask.
  const width = readDimension(payload.alphaWidth || size.width, 'width');
  const height = readDimension(payload.alphaHeight || size.height, 'height');
  const alphaBuffer = maskBytesOf(payload.alphaBytes ?? payload.sourceAlignedMaskAlpha);
  if (!alphaBuffer?.length) throw failure('missing_alpha');
  // Every pixel needs its byte: a 640x480 selection must have exactly 307,200.
  if (alphaBuffer.length > MAX_ALPHA_BYTES || alphaBuffer.length !== width * height) {
    throw failure('invalid_alpha_size');
  }
  // A promoted draft keeps the time of its source, so later promotions are compared with that time
  // and not with the moment of copying. Without a usable time, the current one is used.
  const promotedAt = parseSavedAt(payload.promotionSourceSavedAt);
  const savedAt = new Date(promotedAt ?? Date.now()).toISOString();
  // An unknown type becomes undefined. JSON leaves it out, and loading returns null for it.
  const surfaceType = SURFACE_TYPES.find((type) => type === textOf(payload.surfaceType).toLowerCase());
  const activePixels = Math.round(finiteNumber(recordOf(payload.stats).activePixels, 0));
  // `byteLength` and `sha256` describe the selection before compression, although the file holds
  // compressed bytes. `isPacked` tells the reader to unpack before it compares them.
  const draft = {
    version: MASK_DRAFT_CACHE_VERSION,
    assetKey,
    savedAt,
    alpha: {
      byteLength: alphaBuffer.length,
      file: ALPHA_FILE_NAME,
      height,
      isPacked: true,
      sha256: await sha256Of(alphaBuffer),
      width,
    },
    preprocessMeta: readPreprocessMeta(payload.preprocessMeta, width, height),
    prompt: readPrompt(recordOf(payload.prompt)),
    perspective: readPerspective(payload.perspective),
    surfaceType,
    stats: { activePixels: clampNumber(activePixels, 0, alphaBuffer.length) },
  };
  const draftBuffer = Buffer.from(JSON.stringify(draft));
  // Reading applies the same limit, so a larger document would be written but could not be loaded
  // again.
  if (draftBuffer.length > MAX_DRAFT_JSON_BYTES) throw failure('document_too_large');
  return { packedAlpha: await promisify(gzip)(alphaBuffer), draftBuffer, savedAt, width, height };
}

/**
 * The size is checked before parsing. A missing or oversized document becomes null, which
 * `validateMaskDraftMetadata` reports as `version_or_identity_mismatch`.
 */
export function readMaskDraftDocument(bytes: Uint8Array | null | undefined): unknown {
  return bytes && bytes.length <= MAX_DRAFT_JSON_BYTES ? parseJson(bytes) : null;
}

/**
 * Examines the document alone. Whether the selection matches the stated size and checksum is left
 * to `materializeMaskDraft`.
 */
export function validateMaskDraftMetadata(document: unknown, assetKey: string): DraftCheck {
  if (!isRecord(document) || document.version !== MASK_DRAFT_CACHE_VERSION || document.assetKey !== assetKey) {
    return { valid: false, reason: 'version_or_identity_mismatch' };
  }
  const alpha = recordOf(document.alpha);
  const [width, height] = [numberOf(alpha.width), numberOf(alpha.height)];
  const expectedLength = width * height;
  const { sha256 } = alpha;
  // Both sides and their product are limited, because the product later decides how much memory
  // unpacking may use. NaN fails the integer test.
  const isSound =
    alpha.file === ALPHA_FILE_NAME &&
    [width, height].every((side) => Number.isInteger(side) && side >= 1 && side <= MAX_DIMENSION) &&
    expectedLength <= MAX_ALPHA_BYTES &&
    numberOf(alpha.byteLength) === expectedLength;
  // The checksum must be in lower case, since it is later compared as text.
  if (!isSound || typeof sha256 !== 'string' || !/^[a-f0-9]{64}$/.test(sha256)) {
    return { valid: false, reason: 'invalid_alpha_file' };
  }
  return { valid: true, draft: document, width, height, expectedLength, sha256 };
}

/** Returns the loaded draft, or the reason why it can't be used. */
export async function materializeMaskDraft(
  assetKey: string,
  draftBuffer: Uint8Array | undefined,
  storedAlpha: Uint8Array | undefined,
): Promise<MaskDraftHit | MissReason> {
  const check = validateMaskDraftMetadata(readMaskDraftDocument(draftBuffer), assetKey);
  if (!check.valid) return check.reason;
  if (!storedAlpha) return 'missing_alpha_file';
  // Earlier releases didn't compress it.
  const alphaBuffer = recordOf(check.draft.alpha).isPacked
    ? await promisify(gunzip)(storedAlpha, { maxOutputLength: check.expectedLength }).catch(() => null)
    : storedAlpha;
  // Unpacking stops with an error once the output exceeds the expected length, and that error
  // arrives here as null. The length is compared first, so a selection of the wrong size isn't
  // hashed.
  const isWhole = alphaBuffer?.length === check.expectedLength && (await sha256Of(alphaBuffer)) === check.sha256;
  if (!isWhole) return 'invalid_alpha_file';
  const { savedAt, preprocessMeta, prompt, perspective, surfaceType, stats } = check.draft;
  // Undefined fields were left out of the JSON. The three optional ones become null here, so
  // callers see one form of "not set".
  const stored = {
    preprocessMeta,
    prompt,
    perspective: perspective ?? null,
    surfaceType: surfaceType ?? null,
    stats: stats ?? null,
  };
  return {
    ok: true,
    assetKey,
    cacheHit: true,
    savedAt: textOf(savedAt) || null,
    alphaBytes: new Uint8Array(alphaBuffer),
    alphaHeight: check.height,
    alphaWidth: check.width,
    // `buildMaskDraftDocument` wrote these fields, and the checksum in the manifest shows that they have not changed.
    ...(stored as Pick<MaskDraftHit, keyof typeof stored>),
  };
}

/**
 * Rounds before checking: 639.6 becomes 640, while 0.4 becomes 0 and throws. NaN fails both
 * comparisons and throws as well.
 */
function readDimension(value: unknown, label: string): number {
  const side = Math.round(numberOf(value));
  if (side >= 1 && side <= MAX_DIMENSION) return side;
  throw codedError('material_visualizer_mask_draft_invalid_dimensions', {
    message: `Vozizora Vavedevodi mask draft ${label} is invalid.`,
  });
}

function readPreprocessMeta(value: unknown, width: number, height: number) {
  const meta = recordOf(value);
  const naturalWidth = readDimension(meta.naturalWidth || width, 'preprocess naturalWidth');
  const naturalHeight = readDimension(meta.naturalHeight || height, 'preprocess naturalHeight');
  // The default applies to undefined only. A missing `drawRect` is therefore stored with default
  // values, while null leaves the field out.
  const { drawRect = {} } = meta;
  if (!isRecord(drawRect)) return { naturalHeight, naturalWidth };
  // `x` and `y` may be negative because the rectangle can start outside the area. A missing
  // `modelSize` becomes 1024, but a given 0 is raised to 1.
  const read = (name: string, min: number, fallback = 0) => bounded(drawRect[name], min, MAX_DIMENSION, fallback);
  return {
    naturalHeight,
    naturalWidth,
    drawRect: {
      height: read('height', 0),
      modelSize: read('modelSize', 1, 1024),
      scale: read('scale', 0),
      width: read('width', 0),
      x: read('x', -MAX_DIMENSION),
      y: read('y', -MAX_DIMENSION),
    },
  };
}

/**
 * Keeps the last 256 points, so of 300 the first 44 are dropped. A missing box is stored as null.
 */
function readPrompt({ box, points }: LooseRecord) {
  return {
    box: isRecord(box)
      ? {
          kind: box.kind === 'negative' ? 'negative' : 'positive',
          x1Ratio: bounded(box.x1Ratio, 0, 1),
          x2Ratio: bounded(box.x2Ratio, 0, 1),
          y1Ratio: bounded(box.y1Ratio, 0, 1),
          y2Ratio: bounded(box.y2Ratio, 0, 1),
        }
      : null,
    points: listOf(points)
      .slice(-MAX_PROMPT_POINTS)
      .map(recordOf)
      .map(({ kind, label, xRatio, yRatio }) => {
        // Either field can mark a point as negative. Both are then rewritten from this one result,
        // so a stored point can't contradict itself.
        const isNegative = kind === 'negative' || label === 0;
        return {
          kind: isNegative ? 'negative' : 'positive',
          label: isNegative ? 0 : 1,
          xRatio: bounded(xRatio, 0, 1),
          yRatio: bounded(yRatio, 0, 1),
        };
      }),
  };
}

/**
 * Returns undefined if nothing recognizable is left, which keeps the field out of the document and
 * makes loading return null.
 */
function readPerspective(value: unknown) {
  if (!isRecord(value)) return undefined;
  // `flatMap` flattens the empty array away, so unknown IDs vanish without leaving gaps.
  const planes = listOf(value.activePlaneIds).flatMap((id) => PLANE_IDS.find((known) => known === id) ?? []);
  const corners = recordOf(recordOf(value.cage).points);
  // The cage needs every corner. If one is missing, the whole cage is dropped, because `readPoint`
  // would otherwise place that corner at 0,0.
  const hasCage = CAGE_POINT_KEYS.every((key) => corners[key]);
  const planeId = PLANE_IDS.find((known) => known === value.planeId);
  const planePoints = listOf(value.planePoints).slice(0, 4);
  if (!hasCage && !planes.length && !planeId && !planePoints.length) return undefined;
  // Plane points are kept as a complete set of four or not at all. They may lie between -2 and 2,
  // so an x of 1.4 is kept here but would become 1 in the cage.
  return {
    activePlaneIds: planes.length ? planes.slice(0, PLANE_IDS.length) : undefined,
    cage: hasCage
      ? { points: Object.fromEntries(CAGE_POINT_KEYS.map((key) => [key, readPoint(corners[key], 0, 1)])) }
      : undefined,
    cageOrigin: value.cageOrigin ? (value.cageOrigin === 'user' ? 'user' : 'auto') : undefined,
    planeId,
    planePoints: planePoints.length === 4 ? planePoints.map((point) => readPoint(point, -2, 2)) : undefined,
  };
}

function readPoint(value: unknown, min: number, max: number) {
  const { x, y } = recordOf(value);
  return { x: bounded(x, min, max), y: bounded(y, min, max) };
}

/**
 * The fallback replaces unusable numbers first and is then clamped like any other value. With a
 * range of 0 to 1, 1.7 becomes 1.
 */
function bounded(value: unknown, min: number, max: number, fallback = 0): number {
  return clampNumber(finiteNumber(value, fallback), min, max);
}

function failure(code: keyof typeof MESSAGES): Error {
  return codedError(`material_visualizer_mask_draft_${code}`, {
    message: `Vozizora Vavedevodi mask draft ${MESSAGES[code]}`,
  });
}
