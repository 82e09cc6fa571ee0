import { useEffect } from 'react';
import { useStore } from 'zustand';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { invokeMain } from '../../../bridge/index.ts';
import type { BoardSession } from '../../../project/session/boardSession.ts';
import { pageIdOf, placeNote, placeWantedNotes } from './noteCards.ts';

const LOOK_AGAIN_MS = 60_000;
/** As many as one answer to the server takes. */
const MOST_AT_ONCE = 20;

/** Notes that were written outside of the program get their cards when the board opens, or its window comes back. */
export function WaitingNotes({ canvas, session }: { canvas: BoardCanvasCore; session: BoardSession }) {
  const isEditable = useStore(canvas.board.store, ({ editable }) => editable);
  useEffect(() => {
    if (!isEditable || session.viewOnly) return;
    let lookedAt = 0;
    let placed: readonly string[] = [];
    const { boardId } = canvas.board;

    async function look(): Promise<void> {
      if (Date.now() - lookedAt < LOOK_AGAIN_MS) return;
      lookedAt = Date.now();
      const answer = await invokeMain('pages:note-card-pending', { boardId }).catch(() => null);
      const notes = answer?.success ? answer.notes.slice(0, MOST_AT_ONCE) : [];
      const standing = new Set(canvas.content().nodes.map(pageIdOf));
      for (const note of notes) if (!standing.has(note.id)) placeNote(canvas, note);
      placed = notes.map(({ id }) => id);
      tellSaved();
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
    placeWantedNotes(canvas);
    void look();
    return () => {
      release();
      removeEventListener('focus', onFocus);
    };
  }, [canvas, session, isEditable]);
  return null;
}
