/** Drawing documents as the windows see them, and what the lists of documents show. Users call them slides. */
import type { LooseRecord } from '../records/looseValues.ts';
import type { DrawingBackground } from './drawingDocumentRepository.ts';
import type { DrawingManifest, DrawingMasterSummary, DrawingPageSummary } from './drawingManifest.ts';
import type { DrawingMasterPage, DrawingPage } from './drawingPages.ts';

/** Where a document belongs. Every request names it, so that a team's document never lands in the personal library. */
export type DrawingSpace = { kind: 'personal' } | { kind: 'team'; boardId: string };

export interface PublicDrawingPageSummary extends DrawingPageSummary {
  /** Address of the page's preview picture, which a window can show. */
  thumbnailUrl: string | null;
}

/** The head of a document, its master page, and the one page that was read. */
export interface PublicDrawingDocument extends Omit<DrawingManifest, 'masterPage' | 'pages'> {
  masterPage: DrawingMasterPage;
  masterPageSummary: DrawingMasterSummary;
  pages: PublicDrawingPageSummary[];
  activePageId: string;
  page: DrawingPage;
  pageRevision: number;
  canvasWidth: number;
  canvasHeight: number;
  canvasBackground: DrawingBackground;
  overlayJson: LooseRecord;
  kind: 'blank-canvas';
  sourceFile: null;
  sourceUrl: null;
  previewUrl: string | null;
  thumbnailUrl: string | null;
  /** Part of it was read from a backup or from a save that a crash cut short. */
  recovered: boolean;
  /** The page is saved, but its entry in the list of pages could not be updated. */
  pageSummaryError?: string;
}

export interface DrawingDocumentListEntry {
  id: string;
  title: string;
  boardId: string | null;
  kind: 'blank-canvas';
  canvasWidth?: number;
  canvasHeight?: number;
  pageCount: number;
  updatedAt: string | null;
  createdAt: string | null;
  thumbnailUrl: string | null;
  recovered: boolean;
  unsaved: boolean;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  /** The document is not on this computer yet. Opening it fetches it. */
  serverOnly?: true;
}

export interface DrawingDocumentSummaryRow {
  id: string;
  title: string;
  boardId: string | null;
  updatedAt: string | null;
  pageCount: number;
  thumbnailUrl?: string | null;
  serverOnly?: true;
}

/** A document that exists on the server but not on this computer. */
export interface ServerOnlyDrawingDocument {
  id: string;
  title: string;
  boardId: string | null;
  updatedAt: string | null;
  createdAt: string | null;
  pageCount: number;
  serverOnly: true;
}
