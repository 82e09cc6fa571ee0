/** The pages of a drawing document, and its master page, whose objects are shown on every page. */

import { codedError } from '../errors/codedError.ts';
import { type LooseRecord, recordOf } from '../records/looseValues.ts';
import { type DrawingBackground, normalizeBackground, normalizeOverlayJson } from './drawingDocumentRepository.ts';
import { assertDrawingDocumentId, assertDrawingPageId, normalizeImportBatchId } from './drawingIds.ts';
import { cleanText } from './drawingValues.ts';
import { type DrawingChromeOverrides, normalizeChromeOverrides } from './pageChrome.ts';
import { normalizePageSetup } from './pageSetup.ts';
import { type DrawingPageMeasure, type DrawingViewport, normalizePageMeasure, normalizeViewport } from './pageView.ts';
import {
  assertSchemaVersion,
  type NormalizeOptions,
  nextRecordVersion,
  type RecordVersion,
  withPreviousFields,
} from './recordVersion.ts';

/**
 * Written into every normalized page. A stored value is compared with it only when
 * `requireSchemaVersion` is set.
 */
export const DRAWING_PAGE_SCHEMA_VERSION = 1;
export const DRAWING_MASTER_PAGE_SCHEMA_VERSION = 1;
export const DRAWING_MASTER_PAGE_ID = 'master';

/**
 * Everything that ordinary pages and the master page have in common. Both normalizers build it the
 * same way.
 */
interface DrawingCanvas extends RecordVersion {
  documentId: string;
  canvasBackground: DrawingBackground;
  overlayJson: LooseRecord;
  /** Always equal to the page size of the document. */
  canvasWidth: number;
  canvasHeight: number;
}

export interface DrawingPage extends DrawingCanvas {
  schemaVersion: typeof DRAWING_PAGE_SCHEMA_VERSION;
  id: string;
  title: string;
  chromeOverrides: DrawingChromeOverrides;
  viewport: DrawingViewport;
  measure: DrawingPageMeasure;
  importBatchId: string | null;
  /** The page is left out of presentations and PDF files. */
  hidden?: true;
}

export interface DrawingMasterPage extends DrawingCanvas {
  schemaVersion: typeof DRAWING_MASTER_PAGE_SCHEMA_VERSION;
  id: typeof DRAWING_MASTER_PAGE_ID;
}

export interface PageOptions<Stored extends RecordVersion> extends NormalizeOptions<Stored> {
  /**
   * When this is left out, the canvas gets the default page size, which is 1684 by 1190.
   */
  pageSetup?: unknown;
}

/**
 * Fills the gaps in `value` from `options.previous`, then normalizes each field. An invalid page
 * or document id throws, while a bad title or background falls back. A `canvasWidth` in `value` is
 * ignored, because the size comes from `options.pageSetup`.
 */
export function normalizePage(value: unknown, options: PageOptions<DrawingPage> = {}): DrawingPage {
  const given = recordOf(value);
  if (options.requireSchemaVersion) {
    assertSchemaVersion(given, DRAWING_PAGE_SCHEMA_VERSION, 'drawing_document_page_schema_unsupported');
  }
  // `given` stays separate from the merged fields, because `nextRecordVersion` needs to see what
  // the caller sent apart from the previous record. Revision 2 on top of a previous 7 becomes 8
  // when the revision is incremented.
  const fields = withPreviousFields(given, options.previous);
  return {
    schemaVersion: DRAWING_PAGE_SCHEMA_VERSION,
    id: assertDrawingPageId(fields.id),
    documentId: assertDrawingDocumentId(fields.documentId),
    title: cleanText(fields.title, 'Page', 120),
    canvasBackground: normalizeBackground(fields.canvasBackground),
    overlayJson: normalizeOverlayJson(fields.overlayJson),
    chromeOverrides: normalizeChromeOverrides(fields.chromeOverrides),
    viewport: normalizeViewport(fields.viewport),
    measure: normalizePageMeasure(fields.measure),
    importBatchId: normalizeImportBatchId(fields.importBatchId),
    ...(fields.hidden === true && { hidden: true }),
    ...nextRecordVersion(given, options),
    ...canvasSize(options.pageSetup),
  };
}

/**
 * Works like `normalizePage`, but accepts just one id. The background falls back to the preset
 * `none` when it is missing, instead of the default of ordinary pages.
 */
export function normalizeMasterPage(value: unknown, options: PageOptions<DrawingMasterPage> = {}): DrawingMasterPage {
  const given = recordOf(value);
  if (options.requireSchemaVersion) {
    assertSchemaVersion(given, DRAWING_MASTER_PAGE_SCHEMA_VERSION, 'drawing_document_master_schema_unsupported');
  }
  const fields = withPreviousFields(given, options.previous);
  // A missing id is accepted, because the result sets it anyway. Any other id throws, so that an
  // ordinary page can't be turned into the master page by mistake.
  if ((fields.id ?? DRAWING_MASTER_PAGE_ID) !== DRAWING_MASTER_PAGE_ID) {
    throw codedError('drawing_document_master_id_invalid');
  }
  return {
    schemaVersion: DRAWING_MASTER_PAGE_SCHEMA_VERSION,
    id: DRAWING_MASTER_PAGE_ID,
    documentId: assertDrawingDocumentId(fields.documentId),
    canvasBackground: normalizeBackground(fields.canvasBackground ?? { preset: 'none' }),
    overlayJson: normalizeOverlayJson(fields.overlayJson),
    ...nextRecordVersion(given, options),
    ...canvasSize(options.pageSetup),
  };
}

/**
 * Reads the size from the document's page setup, so that callers can't give a page a size of its
 * own. The setup is passed both as the new value and as the previous one.
 */
function canvasSize(pageSetup: unknown): Pick<DrawingCanvas, 'canvasWidth' | 'canvasHeight'> {
  const { width, height } = normalizePageSetup(pageSetup, pageSetup);
  return { canvasWidth: width, canvasHeight: height };
}
