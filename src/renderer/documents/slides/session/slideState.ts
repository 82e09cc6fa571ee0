/** The state of the open slides for the screen, and the functions of the canvas that the session calls. */
import type { PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import type { DrawingPageMeasure, DrawingViewport } from '../../../../shared/drawing/pageView.ts';
import type { DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';

/** The content of the open page on the canvas. */
export interface PageContent {
  overlayJson: LooseRecord;
  measure: DrawingPageMeasure;
  viewport: DrawingViewport;
}

export interface PageSource {
  /** The value of `SlideState.canvasVersion` for which the canvas was last filled. */
  canvasVersion: () => number | null;
  /**
   * Ends typing in the properties panel. If the user is leaving the page, also ends the open text and the drawing. Otherwise, the
   * next letter must be added to that text, and the next click must continue counting.
   */
  settle: (options: { isLeaving: boolean }) => void;
  /** Resolves when images and copies that are still being loaded are on the page. */
  waitForInserts: () => Promise<unknown>;
  content: () => PageContent;
  /**
   * Returns the objects that are already saved, in the same form as `content`. The stored objects of an imported page lack
   * fields that the canvas adds, so all of them would look edited.
   */
  savedOverlay: () => unknown;
  preview: () => string | null;
}

export type SaveState = 'saved' | 'recovered' | 'unsaved' | 'failed' | 'conflict';

export interface SlideState {
  status: 'loading' | 'failed' | 'ready';
  error: string | null;
  document: PublicDrawingDocument | null;
  isMasterOpen: boolean;
  saveState: SaveState;
  /** True if the page is saved, but its thumbnail is not. */
  hasPreviewFailed: boolean;
  /** "elsewhere" means that another window of this program is editing the document. */
  access: 'editing' | 'elsewhere' | 'locked' | 'readonly';
  server: DrawingServerStatus | null;
  /** True while pages are being changed. The canvas must not accept changes then, because they would be lost. */
  isChanging: boolean;
  /** Incremented whenever the canvas has to show the page again. */
  canvasVersion: number;
  /** The page that was deleted last, until the user changes something else. Undo restores it. */
  deletedPageId: string | null;
}

export const CLOSED_SLIDES: SlideState = {
  status: 'loading',
  error: null,
  document: null,
  isMasterOpen: false,
  saveState: 'saved',
  hasPreviewFailed: false,
  access: 'readonly',
  server: null,
  isChanging: false,
  canvasVersion: 0,
  deletedPageId: null,
};
