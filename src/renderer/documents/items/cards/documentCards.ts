/** Cards on boards that stand for pages and sheets. */
import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import { buildNodeId } from '../../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../../shared/board/nodes/nodeKinds.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { findFreePlace } from '../../../board/gestures/freePlace.ts';
import { addNode } from '../../../board/gestures/placeGesture.ts';
import { openPage } from '../../../platform/pages/navigation.ts';

export interface CardDocument {
  id: string;
  title: string;
  boardId?: string;
}

/** Where the document behind a card may be: in the board's own project, or in the one that the card was copied from. */
export function projectsOfCard({ data }: BoardNode, boardId: string): readonly string[] {
  const named = textOf(data.boardId);
  return named && named !== boardId ? [boardId, named] : [boardId];
}

export function createDocumentCards(kind: { type: 'noteNode' | 'sheetNode'; idField: string; idPrefix: string }) {
  /** Cards that somebody wants on the next board that opens. */
  const wanted = new Map<string, CardDocument[]>();

  function place(canvas: BoardCanvasCore, document: CardDocument, about?: Point): void {
    const { size } = BOARD_NODE_KINDS[kind.type];
    const position = findFreePlace(canvas, size, about);
    const { id, title, boardId = canvas.board.boardId } = document;
    const data = { [kind.idField]: id, boardId, title, label: title, locked: false };
    addNode(canvas, { id: buildNodeId({}, kind.idPrefix), type: kind.type, position, style: { ...size }, data });
  }

  return {
    place,

    placeOnBoard(document: CardDocument & { boardId: string }, canvas: string | null = null): void {
      const { boardId } = document;
      wanted.set(boardId, [...(wanted.get(boardId) ?? []), document]);
      openPage('board', { id: boardId, ...(canvas && { canvas }) });
    },

    placeWanted(canvas: BoardCanvasCore): void {
      const { boardId } = canvas.board;
      for (const document of wanted.get(boardId) ?? []) place(canvas, document);
      wanted.delete(boardId);
    },
  };
}
