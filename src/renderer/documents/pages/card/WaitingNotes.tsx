import { useEffect } from 'react';
import { useStore } from 'zustand';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { useBoardSession } from '../../../project/session/BoardSessionContext.ts';
import { type CardTitles, useCardTitles } from '../../items/cards/useCardTitles.ts';
import { useWaitingCards, type WaitingCards } from '../../items/cards/useWaitingCards.ts';
import { pages } from '../state/index.ts';
import { noteCards, pageIdOf, storeWaitingNotes } from './noteCards.ts';

const NOTES: WaitingCards = {
  async list(boardId) {
    const answer = await invokeMain('pages:note-card-pending', { boardId });
    return answer.success ? answer.notes : [];
  },
  markPlaced: (boardId, pageIds, cardRemoved) =>
    invokeMain('pages:note-card-mark-placed', { boardId, pageIds, cardRemoved }),
  idOf: pageIdOf,
  ...noteCards,
};

const TITLES: CardTitles = {
  type: 'noteNode',
  idField: 'pageId',
  documentsOf: (boardId) => memberOf(pages.store.getState().pagesByBoard, boardId),
  reload: pages.lists.loadPages,
  subscribe: (follow) => pages.store.subscribe(follow),
};

/** The board is saved when the connection is back, and only then the page of a card can be created. */
function useWaitingPages(): void {
  const canvas = useCanvas();
  const isSaved = useStore(useBoardSession().saving, ({ status }) => status === 'saved');
  useEffect(() => {
    if (isSaved && canvas.isEditable()) storeWaitingNotes(canvas);
  }, [canvas, isSaved]);
}

export function WaitingNotes() {
  useWaitingPages();
  useWaitingCards(NOTES);
  useCardTitles(TITLES);
  return null;
}
