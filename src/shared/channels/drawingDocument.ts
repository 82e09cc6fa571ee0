/** Slide documents. Only one window can edit a document at a time, and every save must contain the current revision. */

import type {
  DrawingDocumentListEntry,
  DrawingDocumentSummaryRow,
  DrawingSpace,
  PublicDrawingDocument,
  UnsentDrawingDocument,
} from '../drawing/drawingDocument.ts';
import type { DrawingBackground, DrawingEditorState } from '../drawing/drawingDocumentRepository.ts';
import type { DrawingOverlayMediaEntry } from '../drawing/overlayMedia.ts';
import type { DrawingChromeOverrides, DrawingPageChrome } from '../drawing/pageChrome.ts';
import type { DrawingPageSetup, PagePreset } from '../drawing/pageSetup.ts';
import type { DrawingPageMeasure, DrawingViewport } from '../drawing/pageView.ts';
import type { DrawingServerStatus } from '../drawing/serverStatus.ts';
import type { MarkupAiDraftSummary } from '../drawing/slideDraft/draftSummary.ts';
import type { DrawingTextLayer } from '../drawing/textLayer.ts';
import type { ProjectId } from '../ids.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import type { Call, Refusal } from './form.ts';

/** `error` is a code, or the message of the file system. */
export type DrawingDocumentReply<Fields = unknown> = ({ ok: true } & Fields) | Refusal;

export interface DrawingRequest {
  documentSpace: DrawingSpace;
  /**
   * The user for whom the window was opened. If another user is signed in, the request fails with
   * "drawing_document_account_changed".
   */
  expectedAccountUserId?: string | null;
}

interface OfDocument extends DrawingRequest {
  id: string;
}

/** Fields that are missing or null keep the stored value. */
interface DocumentFields {
  title?: string | null;
  pageChrome?: DrawingPageChrome | null;
  editorState?: DrawingEditorState | null;
}

interface CanvasFields {
  canvasBackground?: DrawingBackground | null;
  overlayJson?: LooseRecord | null;
}

interface PageFields extends CanvasFields {
  pageTitle?: string | null;
  chromeOverrides?: DrawingChromeOverrides | null;
  viewport?: DrawingViewport | null;
  measure?: DrawingPageMeasure | null;
  hidden?: boolean;
}

interface Previewed {
  /** An image of the active page, as a PNG, JPEG or WebP data URL. */
  previewDataUrl?: string | null;
}

export interface CreateDrawingDocument extends DrawingRequest, DocumentFields, CanvasFields, Previewed {
  /** The board on which the document is created. Personal documents without a board are not copied to the server. */
  boardId?: ProjectId | null;
  pageSetup?: Partial<DrawingPageSetup>;
  canvasWidth?: number;
  canvasHeight?: number;
  pageTitle?: string;
  documentBackground?: DrawingBackground;
  measure?: DrawingPageMeasure;
  /** "image-overlay" shows the image of `sourceDataUrl` below the drawing. */
  kind?: 'blank-canvas' | 'image-overlay';
  sourceDataUrl?: string;
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
  sourceLabel?: string | null;
  sourceMime?: string | null;
  /** The document that contains the images used in `overlayJson`. */
  cloneOverlayMediaFromDocumentId?: string;
  /**
   * Copies a whole document. The only other fields that are used in this case are `title`, `boardId` and the active
   * page.
   */
  cloneDocumentFromId?: string;
  /** The page of the original that is returned. */
  activePageId?: string;
  /** The user hasn't saved the document yet, so it isn't listed in the library. */
  unsaved?: boolean;
  /**
   * Together with `unsaved`: the document is hidden while a file is imported, and deleted if the import is never
   * completed.
   */
  fileImportPending?: boolean;
}

/** `operation` determines the kind of change. Revisions are those that the window knows. */
export type SaveDrawingDocument = OfDocument & Previewed & DrawingChange;

export type DrawingChange =
  | ({
      /** Saves one page and the properties of the document. */
      operation?: undefined;
      pageId?: string;
      expectedRevision: number;
      expectedPageRevision: number;
    } & DocumentFields &
      PageFields)
  | ({ operation: 'save-page'; pageId: string; expectedPageRevision: number } & PageFields)
  | {
      /** Saves only the preview image. The revision and date of the page don't change. */
      operation: 'save-preview';
      pageId: string;
      expectedPageRevision: number;
    }
  | ({
      operation: 'save-master';
      activePageId?: string;
      expectedRevision: number;
      expectedMasterRevision: number;
    } & DocumentFields &
      CanvasFields)
  | ({
      operation: 'update-document';
      pageId?: string;
      expectedRevision: number;
      /** Set to false when the user saves the document for the first time. */
      unsaved?: false;
    } & DocumentFields)
  | ({ operation: 'change-document-background'; documentBackground: DrawingBackground } & OnActivePage)
  | ({ operation: 'change-page-setup'; pageSetup: { preset: PagePreset } } & OnActivePage)
  | ({
      operation: 'create-page';
      /** Set by imports, whose pages link to each other before all of them exist. */
      newPageId?: string;
      title?: string;
      measure?: DrawingPageMeasure | null;
      hidden?: boolean;
      /** Identifies the pages of one import, so that "rollback-pdf-import" can delete them together. */
      importBatchId?: string;
    } & CanvasFields &
      OnActivePage)
  | ({ operation: 'duplicate-page'; pageId: string; title?: string } & OnActivePage)
  | ({ operation: 'reorder-pages'; pageIds: string[] } & OnActivePage)
  | ({ operation: 'delete-page' | 'restore-page'; pageId: string } & OnActivePage)
  | ({
      /** Adds one rendered page of an imported file. */
      operation: 'import-pdf-page';
      sourceBuffer: Uint8Array;
      /** The same id for all pages of a file: "pdfbatch_" and 16 to 64 lower-case letters or digits. */
      importBatchId: string;
      textLayer?: DrawingTextLayer | null;
      title?: string;
    } & OnActivePage)
  | ({
      /** Permanently deletes all pages of an import. */
      operation: 'rollback-pdf-import';
      importBatchId: string;
      /** Images that the import has uploaded separately. */
      uploadedMediaIds?: string[];
    } & OnActivePage);

interface OnActivePage {
  /** The page that is open in the window. */
  activePageId?: string;
  expectedRevision: number;
}

export interface DrawingDocumentAnswer {
  document: PublicDrawingDocument;
  /** Set if the document was saved but its preview wasn't. */
  previewError: string | null;
}

export interface DrawingDocumentSaved extends DrawingDocumentAnswer {
  /** Set if the page was saved but the list of pages wasn't. */
  metadataError?: string;
  /** Only returned by "delete-page". */
  deletedPageId?: string;
  /** Only returned by "rollback-pdf-import". */
  rolledBackPageIds?: string[];
  cleanupError?: string | null;
}

export interface DeletedDrawingPage {
  id: string;
  title: string;
  deletedAt: string;
  previewDataUrl: string | null;
}

export interface DrawingMediaAnswer {
  media: DrawingOverlayMediaEntry;
  buffer: Uint8Array;
}

interface ListDrawingDocuments extends DrawingRequest {
  /** The board that is open in the window. Its documents on the server are listed as well. */
  boardId?: ProjectId | null;
}

interface OfScreen {
  /** Distinguishes several editors in the same window. */
  editToken?: string;
}

interface OfAiDraft {
  expectedAccountUserId: string;
  draftId: string;
}

export interface DrawingDocumentCalls {
  'drawing-document:create': Call<CreateDrawingDocument, DrawingDocumentReply<DrawingDocumentAnswer>>;
  'drawing-document:save': Call<SaveDrawingDocument, DrawingDocumentReply<DrawingDocumentSaved>>;
  'drawing-document:load': Call<
    /**
     * The screen that edits the document sends its `editToken` if it will show the answer. Only then may a newer version
     * from the server replace the local one.
     */
    OfDocument & { pageId?: string | null; editToken?: string },
    DrawingDocumentReply<{ document: PublicDrawingDocument }>
  >;
  'drawing-document:list': Call<
    ListDrawingDocuments,
    /** The list is incomplete if the server couldn't be reached. */
    DrawingDocumentReply<{ documents: DrawingDocumentListEntry[]; isComplete: boolean }>
  >;
  'drawing-document:list-summaries': Call<
    ListDrawingDocuments,
    /** The list is incomplete if the server couldn't be reached. */
    DrawingDocumentReply<{ documents: DrawingDocumentSummaryRow[]; isComplete: boolean }>
  >;
  /** The deleted pages that can be restored with the operation "restore-page". They are only on this computer. */
  'drawing-document:list-deleted-pages': Call<OfDocument, DrawingDocumentReply<{ pages: DeletedDrawingPage[] }>>;
  'drawing-document:delete': Call<
    /** With `trash`, the document is deleted only if it can be restored from the project trash. */
    OfDocument & { trash?: boolean },
    DrawingDocumentReply<{ id: string; deleted: boolean; trashed: boolean }>
  >;
  'drawing-document:claim-edit': Call<
    /** With `keep`, the editor also keeps the documents that it has claimed before. */
    OfDocument & OfScreen & { keep?: boolean; onlyIfFree?: boolean },
    DrawingDocumentReply
  >;
  /** Without an id, releases all documents that the editor has claimed. */
  'drawing-document:release-edit': Call<Partial<OfDocument> & OfScreen, DrawingDocumentReply>;
  /** Without a buffer, the user is asked to choose an image. */
  'drawing-document:import-overlay-media': Call<
    OfDocument & { pageId?: string; expectedRevision: number; buffer?: Uint8Array },
    DrawingDocumentReply<({ document: PublicDrawingDocument } & DrawingMediaAnswer) | { canceled: true }>
  >;
  'drawing-document:read-overlay-media': Call<
    OfDocument & { pageId?: string; mediaId: string },
    DrawingDocumentReply<DrawingMediaAnswer>
  >;
  /** Lists the documents with edits that the server lacks, also those of boards that the account can't open any more. */
  'drawing-document:list-unsent': Call<
    Pick<DrawingRequest, 'expectedAccountUserId'>,
    DrawingDocumentReply<{ documents: UnsentDrawingDocument[] }>
  >;
  /** Removes such a document from this computer. With `targetBoardId`, a copy is first added to that project. */
  'drawing-document:remove-unsent': Call<
    OfDocument & { targetBoardId?: ProjectId },
    DrawingDocumentReply<{ copyId: string | null }>
  >;
  'drawing-document:server-status': Call<OfDocument, DrawingDocumentReply<{ status: DrawingServerStatus }>>;
  /** Uploads a document that exists only on this computer. */
  'drawing-document:server-link': Call<OfDocument, DrawingDocumentReply<{ status: DrawingServerStatus }>>;
  'drawing-document:ai-draft-list': Call<
    { expectedAccountUserId: string; boardId: ProjectId },
    DrawingDocumentReply<{ drafts: MarkupAiDraftSummary[] }>
  >;
  'drawing-document:ai-draft-claim': Call<
    OfAiDraft,
    DrawingDocumentReply<
      { draftId: string; boardId: ProjectId; title: string; draft: unknown } & Pick<
        MarkupAiDraftSummary,
        'documentId' | 'afterPageId'
      >
    >
  >;
  'drawing-document:ai-draft-release': Call<OfAiDraft, DrawingDocumentReply>;
  'drawing-document:ai-draft-finish': Call<
    OfAiDraft & { documentId: string },
    DrawingDocumentReply<{ draftId: string; documentId: string }>
  >;
  'drawing-document:ai-draft-discard': Call<OfAiDraft, DrawingDocumentReply<{ draftId: string }>>;
}
