import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';

/** What the live canvas tells the saving: whose content it holds, and that content. */
export interface BoardRuntimeSnapshot extends Omit<BoardContent, 'planning'> {
  /** The board whose content the store holds. */
  boardId: string | null;
  /** The board that is drawn. */
  renderedBoardId: string | null;
  flowActiveBoardId: string | null;
  auxiliaryBoardId: string | null;
  /** Only while the canvas is on the screen. */
  runtimeAvailable: boolean;
}

/** All layers of a canvas read one open board, so they can never show different ones. */
export function snapshotBoardRuntime(canvas: BoardCanvasCore): BoardRuntimeSnapshot {
  const { planning: _, ...body } = canvas.content();
  const { boardId } = canvas.board;
  const shown = canvas.state.getState().isShown ? boardId : null;
  return {
    ...body,
    boardId,
    renderedBoardId: shown,
    flowActiveBoardId: shown,
    auxiliaryBoardId: shown,
    runtimeAvailable: shown !== null,
  };
}
