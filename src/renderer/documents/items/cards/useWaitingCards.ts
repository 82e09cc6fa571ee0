import { useMemo } from 'react';
import type { BoardNode } from '../../../../shared/board/model.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { useWaitingItems } from '../../../project/session/useWaitingItems.ts';
import type { CardDocument } from './documentCards.ts';

/** The server accepts this many ids per request. */
const MOST_AT_ONCE = 20;

export interface WaitingCards<Document extends CardDocument = CardDocument> {
  /** Documents of the board that have no card yet. */
  list: (boardId: ProjectId) => Promise<readonly Document[]>;
  markPlaced: (boardId: ProjectId, ids: readonly string[], cardRemoved: boolean) => Promise<unknown>;
  idOf: (node: BoardNode) => string | null;
  place: (canvas: BoardCanvasCore, document: Document) => void;
  /** Adds the cards that the user requested on another screen. */
  placeWanted: (canvas: BoardCanvasCore) => void;
}

/** Adds a card for each document that was created outside of the program. `cards` must be a constant. */
export function useWaitingCards<Document extends CardDocument>(cards: WaitingCards<Document>): void {
  const waiting = useMemo(
    () => ({
      list: ({ boardId }: { boardId: ProjectId }) => cards.list(boardId),
      markPlaced: cards.markPlaced,
      most: MOST_AT_ONCE,
      idOf: cards.idOf,
      place: (canvas: BoardCanvasCore, documents: readonly Document[]) => {
        for (const document of documents) cards.place(canvas, document);
      },
      onOpen: cards.placeWanted,
    }),
    [cards],
  );
  useWaitingItems(waiting);
}
