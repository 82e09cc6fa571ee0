import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';

/**
 * Undoes or redoes a step, but only if it changes the schedule. Both share one history, and the user can't see the
 * board here.
 */
export function stepPlanHistory(board: OpenBoard, way: 'undo' | 'redo'): void {
  const { planning } = board.store.getState().content;
  const result = board[way]();
  const isOfPlan = !isSameValue(planning, board.store.getState().content.planning);
  if (result?.ok && result.changed && !isOfPlan) board[way === 'undo' ? 'redo' : 'undo']();
}
