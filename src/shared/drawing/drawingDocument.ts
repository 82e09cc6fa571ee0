/** Drawing documents as the windows receive them. In the user interface, they are called slides. */
import type { ProjectId } from '../ids.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import type { DrawingBackground } from './drawingDocumentRepository.ts';
import type { DrawingManifest, DrawingMasterSummary, DrawingPageSummary } from './drawingManifest.ts';
import type { DrawingMasterPage, DrawingPage } from './drawingPages.ts';

/**
 * The space that contains the document. Every request must specify it, so that a team's document is never saved in the
 * personal library.
 */
export type DrawingSpace = { kind: 'personal' } | { kind: 'team'; boardId: ProjectId };

export interface UnsentDrawingDocument {
  id: string;
  title: string;
  boardId: ProjectId;
  documentSpace: DrawingSpace;
}

export interface PublicDrawingPageSummary extends DrawingPageSummary {
  /** The address of the page's preview image. */
  thumbnailUrl: string | null;
}

/** What is needed to draw a page. */
export interface DrawnPage extends Pick<DrawingManifest, 'title' | 'pageSetup'> {
  /** The other pages of the document, too, for the page numbers. */
  pages: readonly Pick<DrawingPageSummary, 'id' | 'title' | 'hidden'>[];
  page: Pick<DrawingPage, 'id' | 'canvasBackground' | 'overlayJson' | 'chromeOverrides'>;
  masterPage: Pick<DrawingMasterPage, 'overlayJson'>;
}

/** A document with its master page and the one page that was requested. */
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
  /** True if a part was restored from a backup or an interrupted save. */
  recovered: boolean;
  /** Set if the page was saved but the list of pages couldn't be updated. */
  pageSummaryError?: string;
}

export interface DrawingDocumentListEntry {
  id: string;
  title: string;
  boardId: ProjectId | null;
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
  /** The document isn't on this computer yet and is downloaded when it is opened. */
  serverOnly?: true;
}

export interface DrawingDocumentSummaryRow {
  id: string;
  title: string;
  boardId: ProjectId | null;
  updatedAt: string | null;
  pageCount: number;
  thumbnailUrl?: string | null;
  serverOnly?: true;
}

/** A document that exists on the server but not on this computer. */
export interface ServerOnlyDrawingDocument {
  id: string;
  title: string;
  boardId: ProjectId | null;
  updatedAt: string | null;
  createdAt: string | null;
  pageCount: number;
  /** Null if the server is older and doesn't know the image from which the document was created. */
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  serverOnly: true;
}
