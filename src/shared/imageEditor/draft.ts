/** The format of stored working copies. Invalid copies are ignored. */
import type { ProjectId } from '../ids.ts';
import { isRecord, recordOf } from '../records/looseValues.ts';
import { IMAGE_DOC_MAX_SIDE, type ImageDocument } from './imageDocument.ts';

export const DRAFT_FORMAT = 'tarvexbrd-image-editor-draft';
/**
 * `validateDraft` accepts exactly this number, so raising it makes every draft stored with the old
 * number invalid.
 */
export const DRAFT_VERSION = 1;
export const MAX_JSON_BYTES = 262_144;
/** Enough for a PNG of 16384 x 16384 pixels that can hardly be compressed. */
export const MAX_FILE_BYTES = 1_153_433_600;
/**
 * Limits the entries of `surfaces` and `originals` together. The preview isn't counted.
 */
export const MAX_DRAFT_FILES = 260;
const MAX_FILE_NAME_LENGTH = 255;

/**
 * Must accept the same ids as `imageDocId`, or a valid document could have an id that no draft can
 * use.
 */
const DOC_ID = /^[A-Za-z0-9_-]{1,64}$/;
/**
 * The part before the extension can't contain dots or slashes, so "../a.png" doesn't match and a
 * name can't lead to another folder.
 */
const FILE_NAME = /^[A-Za-z0-9_-]{1,120}\.(?:png|bin)$/;
const SURFACE_KEY = /^[A-Za-z0-9_-]{1,64}:(?:canvas|mask)$/;
const ASSET_ID = /^[0-9a-f]{64}$/;

export interface ImageEditorDraft {
  format: typeof DRAFT_FORMAT;
  version: typeof DRAFT_VERSION;
  docId: string;
  /** Increases with every write. */
  draftSeq: number;
  savedAt: string;
  boardId: ProjectId | null;
  nodeId: string | null;
  /** Additional data of the editor. */
  base: Record<string, unknown> | null;
  fileName: string;
  doc: ImageDocument;
  /** Maps "<layer id>:canvas" and "<layer id>:mask" to file names. */
  surfaces: Readonly<Record<string, string>>;
  /** Images that haven't been uploaded yet. Maps asset ids to file names. */
  originals: Readonly<Record<string, string>>;
  preview?: string;
}

export interface ImageEditorDraftSummary {
  docId: string;
  draftSeq: number;
  savedAt: string;
  boardId: ProjectId | null;
  nodeId: string | null;
  fileName: string;
  width: number;
  height: number;
  bytes: number;
  /** The name of the preview file. */
  preview: string | null;
}

export function isImageDocId(value: unknown): value is string {
  return typeof value === 'string' && DOC_ID.test(value);
}

export function isDraftFileName(value: unknown): value is string {
  return typeof value === 'string' && FILE_NAME.test(value);
}

/**
 * Strings such as "5" fail, because `isSafeInteger` doesn't convert its argument. `Number` is only
 * there for the type checker.
 */
export function isDraftSeq(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}

/**
 * `docId` is the id that the caller expects. Both the draft and the document inside it must have
 * it, so a copy of one document can't be restored as another.
 */
export function validateDraft(value: unknown, docId: string): ImageEditorDraft | null {
  const draft = recordOf(value);
  const isValid =
    draft.format === DRAFT_FORMAT &&
    draft.version === DRAFT_VERSION &&
    draft.docId === docId &&
    isDraftSeq(draft.draftSeq) &&
    typeof draft.savedAt === 'string' &&
    isPlaceId(draft.boardId) &&
    isPlaceId(draft.nodeId) &&
    typeof draft.fileName === 'string' &&
    draft.fileName.length <= MAX_FILE_NAME_LENGTH &&
    (isNothing(draft.base) || isRecord(draft.base)) &&
    isDraftDocument(draft.doc, docId) &&
    areDraftFiles(draft.surfaces, draft.originals) &&
    (isNothing(draft.preview) || isDraftFileName(draft.preview));
  // This is the object that was passed in, not a copy, so additional fields remain in it.
  return isValid ? (value as ImageEditorDraft) : null;
}

/**
 * Format, version, id, sequence number and time never come from the payload, and unknown fields
 * are dropped. A file name that is too long is cut and a preview that isn't a string is left out,
 * but other invalid values, such as a malformed preview name, make the result null.
 */
export function draftFromWrite(payload: unknown, docId: string, draftSeq: number, now = new Date()) {
  const { boardId, nodeId, base, fileName, doc, surfaces, originals, preview } = recordOf(payload);
  return validateDraft(
    {
      format: DRAFT_FORMAT,
      version: DRAFT_VERSION,
      docId,
      draftSeq,
      savedAt: now.toISOString(),
      boardId: boardId ?? null,
      nodeId: nodeId ?? null,
      base: base ?? null,
      fileName: (typeof fileName === 'string' ? fileName : '').slice(0, MAX_FILE_NAME_LENGTH),
      doc,
      surfaces: surfaces ?? {},
      originals: originals ?? {},
      ...(typeof preview === 'string' && { preview }),
    },
    docId,
  );
}

/**
 * Expects a validated draft. A file that is used under several keys is returned once.
 */
export function referencedFiles({ surfaces, originals, preview }: ImageEditorDraft): Set<string> {
  return new Set([...Object.values(surfaces), ...Object.values(originals), ...(preview ? [preview] : [])]);
}

/**
 * Empty strings, 0 and false are values, so an empty `boardId` is invalid while a missing one is
 * fine.
 */
function isNothing(value: unknown): boolean {
  return value === undefined || value === null;
}

function isPlaceId(value: unknown): boolean {
  return isNothing(value) || (typeof value === 'string' && value.length >= 1 && value.length <= 128);
}

/**
 * Checks only the id, the size and that there is a list of layers. `isImageDocument` examines the
 * layers themselves.
 */
function isDraftDocument(value: unknown, docId: string): boolean {
  const { docId: own, layers, width, height } = recordOf(value);
  return own === docId && Array.isArray(layers) && isSide(width) && isSide(height);
}

function isSide(value: unknown): boolean {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= IMAGE_DOC_MAX_SIDE;
}

function areDraftFiles(surfaces: unknown, originals: unknown): boolean {
  if (!isRecord(surfaces) || !isRecord(originals)) return false;
  const [drawn, placed] = [Object.entries(surfaces), Object.entries(originals)];
  // For example, 200 surfaces and 61 originals are 261 entries and fail, although each record
  // alone would fit. Two empty records pass.
  return (
    drawn.length + placed.length <= MAX_DRAFT_FILES &&
    drawn.every(([key, name]) => SURFACE_KEY.test(key) && isDraftFileName(name)) &&
    placed.every(([key, name]) => ASSET_ID.test(key) && isDraftFileName(name))
  );
}
