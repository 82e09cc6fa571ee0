/** The manifest of a drawing document: its properties, the page size and the list of pages. */

import { codedError } from '../errors/codedError.ts';
import type { ProjectId } from '../ids.ts';
import { MAX_SLIDES, MAX_SLIDES_TITLE_LENGTH } from '../limits.ts';
import { finiteNumberOf, type LooseRecord, recordOf, textOf } from '../records/looseValues.ts';
import { UNTITLED_SLIDES } from '../records/untitled.ts';
import {
  type DrawingBackground,
  type DrawingEditorState,
  normalizeBackground,
  normalizeEditorState,
} from './drawingDocumentRepository.ts';
import { assertDrawingDocumentId, assertDrawingPageId, normalizeImportBatchId } from './drawingIds.ts';
import type { DrawingMasterPage, DrawingPage } from './drawingPages.ts';
import { cleanText, cleanTextOrNull, normalizeIso, normalizeRevision } from './drawingValues.ts';
import { type DrawingOverlayMediaEntry, normalizeMultiPageMedia } from './overlayMedia.ts';
import { type DrawingPageChrome, normalizePageChrome } from './pageChrome.ts';
import { type DrawingPageSetup, normalizePageSetup } from './pageSetup.ts';
import {
  assertSchemaVersion,
  type NormalizeOptions,
  nextRecordVersion,
  type RecordVersion,
  withPreviousFields,
} from './recordVersion.ts';
import {
  applyDrawingDocumentReviewBudget,
  type DrawingPageReviews,
  normalizeDrawingPageReviewFields,
  summarizeDrawingPageReviews,
} from './reviewSummary.ts';

export const DRAWING_MULTI_PAGE_SCHEMA_VERSION = 4;

const MAX_NAME_LENGTH = 256;
/** Older than any saved page. */
const EPOCH = new Date(0).toISOString();

/**
 * Page entries that are already valid, so that saving one page of a long document doesn't check all the others. They must
 * not be modified.
 */
const validSummaries = new WeakMap<object, DrawingPageSummary>();

export interface DrawingManifest extends RecordVersion {
  schemaVersion: typeof DRAWING_MULTI_PAGE_SCHEMA_VERSION;
  id: string;
  /**
   * The board on which the document was created. Null for documents of a team board, which are stored in that board's
   * folder.
   */
  boardId: ProjectId | null;
  title: string;
  documentBackground: DrawingBackground;
  pageSetup: DrawingPageSetup;
  pageChrome: DrawingPageChrome;
  masterPage: DrawingMasterSummary;
  pages: DrawingPageSummary[];
  overlayMedia: DrawingOverlayMediaEntry[];
  editorState: DrawingEditorState;
  /** The image on the board from which the document was created, and its node. */
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  sourceLabel: string | null;
  sourceMime: string;
  lastOpenedAt: string;
  /** True until the user saves the document for the first time. */
  unsaved?: true;
  /** True while a file is being imported into the document. It is hidden until then. */
  fileImportPending?: true;
}

/** The version of the master page that belongs to this manifest. */
export interface DrawingMasterSummary {
  revision: number;
  updatedAt: string;
}

export interface DrawingPageSummary extends DrawingPageReviews {
  id: string;
  title: string;
  order: number;
  revision: number;
  updatedAt: string;
  importBatchId: string | null;
  /** The page is left out of presentations and PDF files. */
  hidden?: true;
}

export function normalizeManifest(value: unknown, options: NormalizeOptions<DrawingManifest> = {}): DrawingManifest {
  const { previous, requireSchemaVersion, now = new Date().toISOString() } = options;
  const given = recordOf(value);
  if (requireSchemaVersion) {
    assertSchemaVersion(given, DRAWING_MULTI_PAGE_SCHEMA_VERSION, 'drawing_document_schema_unsupported');
  }
  const fields = withPreviousFields(given, previous);
  const isUnsaved = fields.unsaved === true;
  return {
    schemaVersion: DRAWING_MULTI_PAGE_SCHEMA_VERSION,
    id: assertDrawingDocumentId(fields.id),
    boardId: normalizeBoardId(previous ? previous.boardId : given.boardId),
    title: cleanText(fields.title, UNTITLED_SLIDES, MAX_SLIDES_TITLE_LENGTH),
    documentBackground: normalizeBackground(fields.documentBackground),
    pageSetup: normalizePageSetup(given.pageSetup, previous?.pageSetup),
    pageChrome: normalizePageChrome(fields.pageChrome, previous?.pageChrome),
    masterPage: normalizeMasterSummary(withPreviousFields(recordOf(given.masterPage), previous?.masterPage), now),
    pages: normalizePageList(fields.pages),
    overlayMedia: normalizeMultiPageMedia(fields.overlayMedia ?? []),
    editorState: normalizeEditorState(fields.editorState),
    sourceAssetId: cleanTextOrNull(fields.sourceAssetId, MAX_NAME_LENGTH),
    sourceNodeId: cleanTextOrNull(fields.sourceNodeId, MAX_NAME_LENGTH),
    sourceLabel: cleanTextOrNull(fields.sourceLabel, MAX_NAME_LENGTH),
    sourceMime: cleanText(fields.sourceMime, 'image/png', 80),
    ...nextRecordVersion(given, { ...options, now }),
    lastOpenedAt: normalizeIso(fields.lastOpenedAt, now),
    ...(isUnsaved && { unsaved: true }),
    ...(isUnsaved && fields.fileImportPending === true && { fileImportPending: true }),
  };
}

/**
 * Creates the entry for a page. Its review fields are calculated from the page's own objects. Pass the page's previous
 * entry, or a new review mark could get the number of a deleted one.
 */
export function pageSummary(
  page: DrawingPage,
  position: number,
  previous?: Pick<DrawingPageSummary, 'reviewMaxNumber'>,
): DrawingPageSummary {
  const summary = summarizeDrawingPageReviews(page.overlayJson);
  const reviewMaxNumber = Math.max(summary.reviewMaxNumber, previous?.reviewMaxNumber ?? 0);
  return normalizePageSummary({ ...page, ...summary, reviewMaxNumber }, position);
}

export function masterSummary(master: DrawingMasterPage): DrawingMasterSummary {
  return normalizeMasterSummary({ ...master }, master.updatedAt);
}

function normalizePageList(pages: unknown): DrawingPageSummary[] {
  if (!Array.isArray(pages) || pages.length === 0 || pages.length > MAX_SLIDES) {
    throw codedError('drawing_document_pages_invalid');
  }
  const summaries = pages
    .map(recordOf)
    .sort((first, second) => orderOf(first) - orderOf(second))
    .map(normalizePageSummary);
  // On some computers, file names are not case-sensitive, so these pages would share one file.
  if (new Set(summaries.map(({ id }) => id.toLowerCase())).size < summaries.length) {
    throw codedError('drawing_document_page_duplicate');
  }
  return applyDrawingDocumentReviewBudget(summaries);
}

function normalizePageSummary(value: LooseRecord, position: number): DrawingPageSummary {
  const known = validSummaries.get(value);
  if (known?.order === position) return known;
  const summary: DrawingPageSummary = {
    id: assertDrawingPageId(value.id),
    title: cleanText(value.title, `Page ${position + 1}`, MAX_SLIDES_TITLE_LENGTH),
    order: position,
    revision: normalizeRevision(value.revision),
    updatedAt: normalizeIso(value.updatedAt, EPOCH),
    importBatchId: normalizeImportBatchId(value.importBatchId),
    ...(value.hidden === true && { hidden: true }),
    ...normalizeDrawingPageReviewFields(value),
  };
  validSummaries.set(summary, summary);
  return summary;
}

function normalizeMasterSummary({ revision, updatedAt }: LooseRecord, now: string): DrawingMasterSummary {
  return { revision: normalizeRevision(revision), updatedAt: normalizeIso(updatedAt, now) };
}

function normalizeBoardId(value: unknown): string | null {
  const id = textOf(value);
  return id && id.length <= MAX_NAME_LENGTH ? id : null;
}

function orderOf(summary: LooseRecord): number {
  return finiteNumberOf(summary.order) ?? 0;
}
