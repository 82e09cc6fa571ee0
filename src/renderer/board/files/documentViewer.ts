/** Stores which document is open over the board. */
import { createStore } from 'zustand/vanilla';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';

export interface OpenDocument {
  canvas: BoardCanvasCore;
  node: BoardNode;
}

export const documentViewer = createStore<{ open: OpenDocument | null }>(() => ({ open: null }));

export function openDocument(canvas: BoardCanvasCore, node: BoardNode): void {
  documentViewer.setState({ open: { canvas, node } });
}

export function closeDocument(): void {
  documentViewer.setState({ open: null });
}
