import { useEffect } from 'react';
import { useStore } from 'zustand';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { isConflict } from '../saving/privateBody.ts';
import { useBoardSession } from './BoardSessionContext.ts';
import type { BoardSession } from './boardSession.ts';

const LOOK_AGAIN_MS = 60_000;
/** A board first restores its last view. Wait for that, because new cards are placed where the user is looking. */
const VIEW_SETTLES_MS = 600;

export interface WaitingItems<Item extends { id: string }> {
  /** Returns the items of the board that have no card yet. */
  list: (board: Pick<BoardSession, 'boardId' | 'canvasId'>) => Promise<readonly Item[]>;
  /** `cardRemoved` is true if the user deleted the cards before the board was saved with them. */
  markPlaced: (boardId: ProjectId, ids: readonly string[], cardRemoved: boolean) => Promise<unknown>;
  /** The maximum number of ids that `markPlaced` accepts. */
  most: number;
  idOf: (node: BoardNode) => string | null;
  place: (canvas: BoardCanvasCore, items: readonly Item[]) => void;
  /** Runs once, before the first items are placed. */
  onOpen?: (canvas: BoardCanvasCore) => void;
  /**
   * How often a visible board checks for new items. Only for items that the server gives to one program at a time:
   * otherwise, every computer that shows the board would add a card.
   */
  checkMs?: number;
  /** Calls `look` when this window has created new items for the board. */
  subscribe?: (boardId: ProjectId, look: () => void) => () => void;
}

/**
 * Creates cards for items from outside the program when the board opens, when its window gets the focus, and every
 * `checkMs`. Pass a constant, because a new object would restart the effect.
 */
export function useWaitingItems<Item extends { id: string }>(waiting: WaitingItems<Item>): void {
  const canvas = useCanvas();
  const session = useBoardSession();
  const isEditable = useStore(canvas.board.store, ({ editable }) => editable);
  const isShown = useStore(canvas.state, ({ isShown: shown }) => shown);
  useEffect(() => {
    if (!isEditable || !isShown || session.viewOnly) return;
    let lookedAt = 0;
    let isOver = false;
    let placed: readonly string[] = [];
    /**
     * Whether each item was reported with a deleted card. If the report is lost, the server lists the item again, but the
     * user may have deleted its card by then.
     */
    const reported = new Map<string, boolean>();
    let hasMore = false;
    let hadConflict = false;
    const { boardId } = canvas.board;
    const idsOnBoard = () => new Set(canvas.content().nodes.map(waiting.idOf));

    async function look(): Promise<void> {
      // Otherwise, a card that the user deletes before the board is saved would be added again.
      if (placed.length > 0) {
        // There may be new items, so list them after the report.
        hasMore = true;
        return reportSaved();
      }
      if (Math.abs(Date.now() - lookedAt) < LOOK_AGAIN_MS) return;
      lookedAt = Date.now();
      const listed = await waiting.list(session).catch(() => []);
      const items = listed.slice(0, waiting.most);
      hasMore = listed.length > items.length;
      const existing = idsOnBoard();
      const missing = items.filter(({ id }) => !existing.has(id) && !reported.has(id));
      if (isOver) return;
      if (missing.length) waiting.place(canvas, missing);
      // A board can refuse new cards. Their items must stay on the server.
      const onBoard = idsOnBoard();
      placed = items.map(({ id }) => id).filter((id) => onBoard.has(id) || reported.has(id));
      // New cards are reported with the save that they cause.
      if (missing.length === 0) reportSaved();
    }

    /** Items are marked as placed only after the board was saved with their cards. */
    function reportSaved(): void {
      const saving = session.saving.getState();
      if (isConflict(saving)) hadConflict = true;
      if (saving.status !== 'saved') return;
      if (hadConflict) {
        // If the user has chosen the version of another computer, it has no cards for the new items. They must not count as
        // deleted by the user: the server would delete photos that are nowhere else.
        hadConflict = false;
        placed = [];
        reported.clear();
        lookAgain();
        return;
      }
      if (placed.length === 0) return;
      const existing = idsOnBoard();
      // Undo may have restored the card since the last report. The server would delete the photo that it shows.
      for (const id of placed) reported.set(id, reported.get(id) !== false && !existing.has(id));
      const groups = Map.groupBy(placed, (id) => reported.get(id) === true);
      placed = [];
      const reports = [...groups].map(([cardRemoved, ids]) => waiting.markPlaced(boardId, ids, cardRemoved));
      Promise.all(reports).then(
        (answers) => {
          // If nothing was marked, the same items would be listed in an endless loop.
          if (!isOver && hasMore && answers.every((answer) => recordOf(answer).success === true)) lookAgain();
        },
        () => {
          // The next check lists them again, and they are reported again.
        },
      );
    }

    function lookAgain(): void {
      lookedAt = 0;
      void look();
    }

    const onFocus = () => void look();
    const releases = [session.saving.subscribe(reportSaved), waiting.subscribe?.(boardId, lookAgain)];
    addEventListener('focus', onFocus);
    const check = () => {
      if (!document.hidden) lookAgain();
    };
    const timer = waiting.checkMs ? setInterval(check, waiting.checkMs) : undefined;
    const settled = setTimeout(() => {
      waiting.onOpen?.(canvas);
      void look();
    }, VIEW_SETTLES_MS);
    return () => {
      isOver = true;
      clearTimeout(settled);
      clearInterval(timer);
      for (const release of releases) release?.();
      removeEventListener('focus', onFocus);
    };
  }, [canvas, session, isEditable, isShown, waiting]);
}
