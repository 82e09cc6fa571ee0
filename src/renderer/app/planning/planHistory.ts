import type { OpenBoard } from '../../board/store/openBoard.ts';
import { DELETED_TOAST } from '../../documents/planning/deletedToast.ts';
import { dismissToast } from '../../ui/index.ts';

/**
 * Undoes or redoes a step, but only if it changes the schedule. Both share one history, and the user can't see the
 * board here.
 */
export function stepPlanHistory(board: OpenBoard, way: 'undo' | 'redo'): void {
  const { canUndoPlanning, canRedoPlanning } = board.store.getState();
  if (!(way === 'undo' ? canUndoPlanning : canRedoPlanning)) return;
  board[way]();
  // The deletion that it reports may just have been undone.
  dismissToast(DELETED_TOAST);
}
