import { useEffect } from 'react';
import { useStore } from 'zustand';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { useBoardSession } from '../../../project/session/BoardSessionContext.ts';
import { pageIdOf, placeNote, placeWantedNotes } from './noteCards.ts';

const LOOK_AGAIN_MS = 60_000;
/** A board that opens first goes back to where it was left; cards are put where somebody looks. */
const VIEW_SETTLES_MS = 600;
/** As many as one answer to the server takes. */
const MOST_AT_ONCE = 20;

/** Notes that were written outside of the program get their cards when the board opens, or its window comes back. */
export function WaitingNotes() {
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
      const answer = await invokeMain('pages:note-card-pending', { boardId }).catch(() => null);
      const notes = answer?.success ? answer.notes.slice(0, MOST_AT_ONCE) : [];
      const standing = new Set(canvas.content().nodes.map(pageIdOf));
      const missing = notes.filter(({ id }) => !standing.has(id));
      if (isOver) return;
      for (const note of missing) placeNote(canvas, note);
      placed = notes.map(({ id }) => id);
      // New cards are told of with the save that they cause.
      if (missing.length === 0) tellSaved();
    }

    /** Only a card on a saved board is sure to stay. */
    function tellSaved(): void {
      if (placed.length === 0 || session.saving.getState().status !== 'saved') return;
      const pageIds = placed;
      placed = [];
      invokeMain('pages:note-card-mark-placed', { boardId, pageIds }).catch(() => {
        // They are listed again, and found to have their cards.
      });
    }

    const onFocus = () => void look();
    const release = session.saving.subscribe(tellSaved);
    addEventListener('focus', onFocus);
    const settled = setTimeout(() => {
      placeWantedNotes(canvas);
      void look();
    }, VIEW_SETTLES_MS);
    return () => {
      isOver = true;
      clearTimeout(settled);
      release();
      removeEventListener('focus', onFocus);
    };
  }, [canvas, session, isEditable, isShown]);
  return null;
}
