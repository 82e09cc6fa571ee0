import { invokeMain } from '../../../bridge/index.ts';
import { useWaitingCards, type WaitingCards } from '../../items/cards/useWaitingCards.ts';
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

export function WaitingNotes() {
  useWaitingCards(NOTES);
  return null;
}
