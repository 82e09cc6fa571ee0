import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';

/** The plan and the board have one history. Here, a step of the board would change what nobody sees, so it is taken back. */
export function travelInPlan(board: OpenBoard, way: 'undo' | 'redo'): void {
  const { planning } = board.store.getState().content;
  const result = board[way]();
  const isOfPlan = !isSameValue(planning, board.store.getState().content.planning);
  if (result?.ok && result.changed && !isOfPlan) board[way === 'undo' ? 'redo' : 'undo']();
}
