import { useEffect } from 'react';
import { useStore } from 'zustand';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { useBoardSession } from '../../../project/session/BoardSessionContext.ts';
import type { CardDocument } from './documentCards.ts';

const LOOK_AGAIN_MS = 60_000;
/** A board that opens first goes back to where it was left; cards are put where somebody looks. */
const VIEW_SETTLES_MS = 600;
/** As many as one answer to the server takes. */
const MOST_AT_ONCE = 20;

export interface WaitingCards<Document extends CardDocument = CardDocument> {
  /** Documents of the board that have no card yet. */
  list: (boardId: string) => Promise<readonly Document[]>;
  markPlaced: (boardId: string, ids: readonly string[]) => Promise<unknown>;
  idOf: (node: BoardNode) => string | null;
  place: (canvas: BoardCanvasCore, document: Document) => void;
  /** Cards that the user has asked for on another screen. */
  placeWanted: (canvas: BoardCanvasCore) => void;
}

/**
 * Documents that were made outside of the program get their cards when the board opens, or its window comes back. The
 * cards must be a constant.
 */
export function useWaitingCards<Document extends CardDocument>(cards: WaitingCards<Document>): void {
  const canvas = useCanvas();
  const session = useBoardSession();
  const isEditable = useStore(canvas.board.store, ({ editable }) => editable);
  const isShown = useStore(canvas.state, ({ isShown: shown }) => shown);
  useEffect(() => {
    if (!isEditable || !isShown || session.viewOnly) return;
    let lookedAt = 0;
    let isOver = false;
    let placed: readonly string[] = [];
    const { boardId } = canvas.board;

    async function look(): Promise<void> {
      if (Date.now() - lookedAt < LOOK_AGAIN_MS) return;
      lookedAt = Date.now();
      const waiting = (await cards.list(boardId).catch(() => [])).slice(0, MOST_AT_ONCE);
      const existing = new Set(canvas.content().nodes.map(cards.idOf));
      const missing = waiting.filter(({ id }) => !existing.has(id));
      if (isOver) return;
      for (const document of missing) cards.place(canvas, document);
      placed = waiting.map(({ id }) => id);
      // New cards are reported with the save that they cause.
      if (missing.length === 0) reportSaved();
    }

    /** Only a card on a saved board is sure to stay. */
    function reportSaved(): void {
      if (placed.length === 0 || session.saving.getState().status !== 'saved') return;
      const ids = placed;
      placed = [];
      cards.markPlaced(boardId, ids).catch(() => {
        // The next check lists them again and finds their cards.
      });
    }

    const onFocus = () => void look();
    const release = session.saving.subscribe(reportSaved);
    addEventListener('focus', onFocus);
    const settled = setTimeout(() => {
      cards.placeWanted(canvas);
      void look();
    }, VIEW_SETTLES_MS);
    return () => {
      isOver = true;
      clearTimeout(settled);
      release();
      removeEventListener('focus', onFocus);
    };
  }, [canvas, session, isEditable, isShown, cards]);
}
