/** What the screen knows of the open slides, and what the session asks of the canvas. */
import type { PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import type { DrawingPageMeasure, DrawingViewport } from '../../../../shared/drawing/pageView.ts';
import type { DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';

/** What the canvas holds of the open page. */
export interface PageContent {
  overlayJson: LooseRecord;
  measure: DrawingPageMeasure;
  viewport: DrawingViewport;
}

export interface PageSource {
  /** The value of `SlideState.shown` for which the canvas was last filled. */
  shown: () => number | null;
  /** Takes over what is still being written. */
  settle: () => void;
  content: () => PageContent;
  preview: () => string | null;
}

export type SaveState = 'saved' | 'recovered' | 'unsaved' | 'failed' | 'conflict';

export interface SlideState {
  status: 'loading' | 'failed' | 'ready';
  error: string | null;
  document: PublicDrawingDocument | null;
  isMasterOpen: boolean;
  saveState: SaveState;
  /** The page is saved, but its small picture is not. */
  hasPreviewFailed: boolean;
  /** "elsewhere": another window of this program edits the document. */
  access: 'editing' | 'elsewhere' | 'locked' | 'readonly';
  server: DrawingServerStatus | null;
  /** Pages are being changed. What is drawn now would be lost. */
  isChanging: boolean;
  /** Rises whenever the canvas has to show the page anew. */
  shown: number;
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
  shown: 0,
};
