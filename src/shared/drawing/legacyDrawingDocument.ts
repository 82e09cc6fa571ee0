/**
 * Reads the single-page documents of older versions and converts them to the current format. They are never written in
 * the old format.
 */

import { codedError } from '../errors/codedError.ts';
import { finiteNumberOf, type LooseRecord, recordOf } from '../records/looseValues.ts';
import { UNTITLED_SLIDES } from '../records/untitled.ts';
import {
  assertOverlayMediaReferences,
  type DrawingBackground,
  type DrawingEditorState,
  normalizeBackground,
  normalizeEditorState,
  normalizeOverlayJson,
} from './drawingDocumentRepository.ts';
import { assertDrawingDocumentId } from './drawingIds.ts';
import {
  cleanText,
  cleanTextOrNull,
  normalizeIso,
  normalizePositiveInteger,
  normalizeRevision,
} from './drawingValues.ts';
import { type DrawingOverlayMediaEntry, normalizeMultiPageMedia } from './overlayMedia.ts';
import { DEFAULT_PAGE_HEIGHT, DEFAULT_PAGE_WIDTH } from './pageSetup.ts';

export const DRAWING_DOCUMENT_SCHEMA_VERSION = 2;
/**
 * Passed to normalizeMultiPageMedia in place of its default limit, MAX_SLIDES_IMAGES.
 */
export const MAX_OVERLAY_MEDIA_ITEMS = 64;

const KINDS = ['blank-canvas', 'image-overlay'] as const;
/**
 * Anchored at both ends, so a name with a folder part such as "../source.png" fails. Upper case is
 * accepted.
 */
const SOURCE_FILE = /^source\.(png|jpg|webp)$/i;

export interface LegacyDrawingDocument {
  /**
   * Set from the constant. A version stored in the input is not read.
   */
  schemaVersion: typeof DRAWING_DOCUMENT_SCHEMA_VERSION;
  id: string;
  title: string;
  kind: (typeof KINDS)[number];
  /** The image below the drawing, in the document's folder. */
  sourceFile: string | null;
  sourceMime: string | null;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  sourceLabel: string | null;
  canvasWidth: number;
  canvasHeight: number;
  canvasBackground: DrawingBackground;
  overlayJson: LooseRecord;
  overlayMedia: DrawingOverlayMediaEntry[];
  editorState: DrawingEditorState;
  revision: number;
  createdAt: string;
  updatedAt: string;
  lastOpenedAt: string;
}

/** Throws if the document is invalid. The caller then tries an older backup. */
export function normalizeLegacyDocument(value: unknown): LegacyDrawingDocument {
  const given = recordOf(value);
  // The comparison is exact, so a kind in other letter case counts as unknown.
  const kind = KINDS.find((known) => known === given.kind);
  const sourceFile = cleanTextOrNull(given.sourceFile, 80);
  // An image-overlay must name its source file, while a blank-canvas may leave it out. A name that
  // is present has to match the pattern for both kinds.
  if (!kind || (sourceFile ? !SOURCE_FILE.test(sourceFile) : kind === 'image-overlay')) throw unreadable();
  // Determined before the rest because createdAt and lastOpenedAt fall back to it. Without a
  // usable value, the current time stands in for all three.
  const updatedAt = normalizeIso(given.updatedAt, new Date().toISOString());
  const document = {
    schemaVersion: DRAWING_DOCUMENT_SCHEMA_VERSION,
    id: assertDrawingDocumentId(given.id),
    title: cleanText(given.title, UNTITLED_SLIDES, 120),
    kind,
    sourceFile,
    sourceMime: cleanTextOrNull(given.sourceMime, 80),
    sourceAssetId: cleanTextOrNull(given.sourceAssetId, 256),
    sourceNodeId: cleanTextOrNull(given.sourceNodeId, 256),
    sourceLabel: cleanTextOrNull(given.sourceLabel, 256),
    canvasWidth: requiredSize(given.canvasWidth, DEFAULT_PAGE_WIDTH),
    canvasHeight: requiredSize(given.canvasHeight, DEFAULT_PAGE_HEIGHT),
    canvasBackground: normalizeBackground(given.canvasBackground),
    overlayJson: normalizeOverlayJson(given.overlayJson),
    overlayMedia: normalizeOverlayMedia(given.overlayMedia ?? []),
    editorState: normalizeEditorState(given.editorState),
    revision: normalizeRevision(given.revision),
    createdAt: normalizeIso(given.createdAt, updatedAt),
    updatedAt,
    lastOpenedAt: normalizeIso(given.lastOpenedAt, updatedAt),
  } as const;
  // Has to run after both values are normalized, because it compares the ids used by the objects
  // with the ids in the list. An object that refers to an unlisted image makes the whole document
  // invalid.
  assertOverlayMediaReferences(document.overlayJson, document.overlayMedia);
  return document;
}

/**
 * Throws for anything but an array. normalizeLegacyDocument therefore passes an empty list when
 * the document has none.
 */
export function normalizeOverlayMedia(media: unknown): DrawingOverlayMediaEntry[] {
  return normalizeMultiPageMedia(media, MAX_OVERLAY_MEDIA_ITEMS);
}

/** Uses the standard size if the value is invalid. Throws if it is missing. */
function requiredSize(value: unknown, standard: number): number {
  // Zero, null and undefined are falsy, so they don't count as damaged and end in the error below.
  // A width of -3 is truthy but not positive, so it becomes the standard width of 1684.
  const isDamaged = value && !((finiteNumberOf(value) ?? 0) > 0);
  const size = isDamaged ? standard : normalizePositiveInteger(value, null);
  // Null is the fallback passed above, so it marks a value from which no size could be read.
  if (size === null) throw unreadable();
  return size;
}

/**
 * Returns the error instead of throwing it. The `throw` at the call site lets TypeScript narrow
 * `kind` and `size` afterwards.
 */
function unreadable(): Error {
  return codedError('drawing_document_legacy_invalid');
}
