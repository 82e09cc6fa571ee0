/** Adds every page of a document to the board. Only one extraction per document runs at a time. */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { putPageOnBoard } from './documentActions.ts';
import type { PdfPages } from './pdfRenderer.ts';

/** The ids of the nodes whose pages are being extracted. */
const extractions = createStore<{ running: readonly string[] }>(() => ({ running: [] }));

export const useIsExtracting = (nodeId: string) => useStore(extractions, ({ running }) => running.includes(nodeId));

export async function putAllPagesOnBoard(canvas: BoardCanvasCore, node: BoardNode, pages: PdfPages): Promise<void> {
  if (extractions.getState().running.includes(node.id)) return;
  extractions.setState(({ running }) => ({ running: [...running, node.id] }));
  try {
    for (let number = 1; number <= pages.numPages && canvas.isEditable(); number += 1) {
      // Stop if the viewer was closed, because that also closes the document.
      if (pages.loadingTask.destroyed) return;
      await putPageOnBoard(canvas, { node, pages, number });
    }
  } finally {
    extractions.setState(({ running }) => ({ running: running.filter((id) => id !== node.id) }));
  }
}
