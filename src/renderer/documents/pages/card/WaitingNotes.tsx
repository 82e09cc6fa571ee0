import { invokeMain } from '../../../bridge/index.ts';
import { type CardTitles, useCardTitles } from '../../items/cards/useCardTitles.ts';
import { useWaitingCards, type WaitingCards } from '../../items/cards/useWaitingCards.ts';
import { pages } from '../state/index.ts';
import { noteCards, pageIdOf } from './noteCards.ts';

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
  documentsOf: (boardId) => pages.store.getState().pagesByBoard[boardId],
  reload: pages.lists.loadPages,
  subscribe: (follow) => pages.store.subscribe(follow),
};

export function WaitingNotes() {
  useWaitingCards(NOTES);
  useCardTitles(TITLES);
  return null;
}
