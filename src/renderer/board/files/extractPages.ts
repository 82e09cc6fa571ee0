/** Adds every page of a document to the board. Only one extraction per document runs at a time. */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode } from '../../../shared/board/model.ts';
import { finishOnBoard } from '../assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { addPicturesBeside } from '../clipboard/addPicturesBeside.ts';
import { startAddition } from '../clipboard/pendingAdditions.ts';
import { drawPage } from './documentActions.ts';
import { keepOpenDuring } from './documentPages.ts';
import type { PdfPages } from './pdfRenderer.ts';

/** The ids of the nodes whose pages are being extracted. */
const extractions = createStore<{ running: readonly string[] }>(() => ({ running: [] }));

export const useIsExtracting = (nodeId: string) => useStore(extractions, ({ running }) => running.includes(nodeId));

/** Adds all pages as one block and one undo step. Undo also stops an extraction that is still running. */
export async function putAllPagesOnBoard(canvas: BoardCanvasCore, node: BoardNode, pages: PdfPages): Promise<void> {
  if (extractions.getState().running.includes(node.id)) return;
  extractions.setState(({ running }) => ({ running: [...running, node.id] }));
  const addition = startAddition(canvas.board);
  const putAll = async () => {
    const pictures: File[] = [];
    for (let number = 1; number <= pages.numPages; number += 1) {
      const picture = await drawPage(node, pages, number);
      if (!canvas.isEditable() || addition.isCanceled()) return;
      if (picture) pictures.push(picture);
    }
    await addPicturesBeside(canvas, node.id, pictures, { merge: addition.merge });
  };
  try {
    // The user can open another board meanwhile, which would close this one.
    await keepOpenDuring(pages, finishOnBoard(canvas, putAll));
  } finally {
    addition.finish();
    extractions.setState(({ running }) => ({ running: running.filter((id) => id !== node.id) }));
  }
}
