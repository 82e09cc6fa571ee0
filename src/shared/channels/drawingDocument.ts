/** Multi-page drawing documents (slides): one window edits a document at a time, and every save names its revision. */

import type {
  DrawingDocumentListEntry,
  DrawingDocumentSummaryRow,
  DrawingSpace,
  PublicDrawingDocument,
} from '../drawing/drawingDocument.ts';
import type { DrawingBackground, DrawingEditorState } from '../drawing/drawingDocumentRepository.ts';
import type { DrawingOverlayMediaEntry } from '../drawing/overlayMedia.ts';
import type { DrawingChromeOverrides, DrawingPageChrome } from '../drawing/pageChrome.ts';
import type { DrawingPageSetup, NamedPagePreset } from '../drawing/pageSetup.ts';
import type { DrawingPageMeasure, DrawingViewport } from '../drawing/pageView.ts';
import type { DrawingServerStatus } from '../drawing/serverStatus.ts';
import type { MarkupAiDraftSummary } from '../drawing/slideDraft/draftSummary.ts';
import type { DrawingTextLayer } from '../drawing/textLayer.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import type { Call, Refusal } from './form.ts';

/** `error` is a snake_case code, or the message of the file system where a file failed. */
export type DrawingDocumentReply<Fields = unknown> = ({ ok: true } & Fields) | Refusal;

export interface DrawingRequest {
  documentSpace: DrawingSpace;
  /** The user whom the window believes signed in. Another one is refused with "drawing_document_account_changed". */
  expectedAccountUserId?: string | null;
}

interface OfDocument extends DrawingRequest {
  id: string;
}

/** An absent or null field keeps the stored value. */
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
}

interface Previewed {
  /** The rendered active page as a PNG, JPEG or WebP data URL. */
  previewDataUrl?: string | null;
}

export interface CreateDrawingDocument extends DrawingRequest, DocumentFields, CanvasFields, Previewed {
  /** The board that the document is made on. Only such documents get a server copy in the personal space. */
  boardId?: string | null;
  pageSetup?: Partial<DrawingPageSetup>;
  canvasWidth?: number;
  canvasHeight?: number;
  pageTitle?: string;
  documentBackground?: DrawingBackground;
  measure?: DrawingPageMeasure;
  /** "image-overlay" puts the picture of `sourceDataUrl` under the marks. */
  kind?: 'blank-canvas' | 'image-overlay';
  sourceDataUrl?: string;
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
  sourceLabel?: string | null;
  sourceMime?: string | null;
  /** The document whose pictures `overlayJson` names. */
  cloneOverlayMediaFromDocumentId?: string;
  /** Copies a whole document. Of the other fields only `title`, `boardId` and the active page count then. */
  cloneDocumentFromId?: string;
  /** The page of the original that the answer shows. */
  activePageId?: string;
  /** The user has not saved the document yet: it stays out of the library. */
  unsaved?: boolean;
  /** With `unsaved`: a hidden document that an import is filling. It is removed when the import never ends. */
  fileImportPending?: boolean;
}

/** Reads the change apart by `operation`. Revisions are those that the window holds. */
export type SaveDrawingDocument = OfDocument & Previewed & DrawingChange;

export type DrawingChange =
  | ({
      /** One page together with the head. */
      operation?: undefined;
      pageId?: string;
      expectedRevision: number;
      expectedPageRevision: number;
    } & DocumentFields &
      PageFields)
  | ({ operation: 'save-page'; pageId: string; expectedPageRevision: number } & PageFields)
  | {
      /** Only the preview of a page, which is no edit: the page keeps its revision and date. */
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
      /** False ends the state of a document that was never saved. */
      unsaved?: false;
    } & DocumentFields)
  | ({ operation: 'change-document-background'; documentBackground: DrawingBackground } & OnActivePage)
  | ({ operation: 'change-page-setup'; pageSetup: { preset: NamedPagePreset } } & OnActivePage)
  | ({
      operation: 'create-page';
      title?: string;
      /** Groups the pages of one import, which "rollback-pdf-import" can delete together. */
      importBatchId?: string;
    } & CanvasFields &
      OnActivePage)
  | ({ operation: 'duplicate-page'; pageId: string; title?: string } & OnActivePage)
  | ({ operation: 'reorder-pages'; pageIds: string[] } & OnActivePage)
  | ({ operation: 'delete-page' | 'restore-page'; pageId: string } & OnActivePage)
  | ({
      /** Appends one rendered page of an imported file. */
      operation: 'import-pdf-page';
      sourceBuffer: Uint8Array;
      /** The same for all pages of a file: "pdfbatch_" and 16 to 64 lower-case letters or digits. */
      importBatchId: string;
      textLayer?: DrawingTextLayer | null;
      title?: string;
    } & OnActivePage)
  | ({
      /** Removes all pages of an import for good. */
      operation: 'rollback-pdf-import';
      importBatchId: string;
      /** Pictures that the import added to the document by themselves. */
      uploadedMediaIds?: string[];
    } & OnActivePage);

interface OnActivePage {
  /** The page that the window shows. */
  activePageId?: string;
  expectedRevision: number;
}

export interface DrawingDocumentAnswer {
  document: PublicDrawingDocument;
  /** The document was written, but its preview was not. */
  previewError: string | null;
}

export interface DrawingDocumentSaved extends DrawingDocumentAnswer {
  /** The page was saved, but not its entry in the list of pages. */
  metadataError?: string;
  /** Of "delete-page". */
  deletedPageId?: string;
  /** Of "rollback-pdf-import". */
  rolledBackPageIds?: string[];
  cleanupError?: string | null;
}

export interface DrawingMediaAnswer {
  media: DrawingOverlayMediaEntry;
  buffer: Uint8Array;
}

interface ListDrawingDocuments extends DrawingRequest {
  /** The board open in the window: its documents on the server are listed, too. */
  boardId?: string | null;
}

interface OfScreen {
  /** Tells the screens of one window apart. */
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
    OfDocument & { pageId?: string | null },
    DrawingDocumentReply<{ document: PublicDrawingDocument }>
  >;
  'drawing-document:list': Call<ListDrawingDocuments, DrawingDocumentReply<{ documents: DrawingDocumentListEntry[] }>>;
  'drawing-document:list-summaries': Call<
    ListDrawingDocuments,
    DrawingDocumentReply<{ documents: DrawingDocumentSummaryRow[] }>
  >;
  'drawing-document:delete': Call<
    /** `trash`: only if the project trash can give the document back. */
    OfDocument & { trash?: boolean },
    DrawingDocumentReply<{ id: string; deleted: boolean; trashed: boolean }>
  >;
  'drawing-document:claim-edit': Call<
    /** `keep`: the screen goes on editing the documents that it has claimed before. */
    OfDocument & OfScreen & { keep?: boolean; onlyIfFree?: boolean },
    DrawingDocumentReply
  >;
  /** Without an id the screen gives back everything that it has claimed. */
  'drawing-document:release-edit': Call<Partial<OfDocument> & OfScreen, DrawingDocumentReply>;
  /** Without a buffer the user is asked for a picture. */
  'drawing-document:import-overlay-media': Call<
    OfDocument & { pageId?: string; expectedRevision: number; buffer?: Uint8Array },
    DrawingDocumentReply<({ document: PublicDrawingDocument } & DrawingMediaAnswer) | { canceled: true }>
  >;
  'drawing-document:read-overlay-media': Call<
    OfDocument & { pageId?: string; mediaId: string },
    DrawingDocumentReply<DrawingMediaAnswer>
  >;
  'drawing-document:server-status': Call<OfDocument, DrawingDocumentReply<{ status: DrawingServerStatus }>>;
  /** Gives a document that is only on this computer a server copy. */
  'drawing-document:server-link': Call<OfDocument, DrawingDocumentReply<{ status: DrawingServerStatus }>>;
  'drawing-document:ai-draft-list': Call<
    { expectedAccountUserId: string; boardId: string },
    DrawingDocumentReply<{ drafts: MarkupAiDraftSummary[] }>
  >;
  'drawing-document:ai-draft-claim': Call<
    OfAiDraft,
    DrawingDocumentReply<
      { draftId: string; boardId: string; title: string; draft: unknown } & Pick<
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
