import { changesPlanning } from '../../../shared/board/editing/history.ts';
import { showBoardNotice } from '../../board/canvas/notices.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { DELETED_TOAST } from '../../documents/planning/deletedToast.ts';
import { dismissToast } from '../../ui/index.ts';

/**
 * Undoes or redoes the latest change of the schedule. The board shares its history, but the user can't see it here, and
 * AI results can be added to it at any time.
 */
export function stepPlanHistory(board: OpenBoard, way: 'undo' | 'redo'): void {
  const result = board[way](changesPlanning);
  if (!result?.ok) return;
  // Without a message, the user would press undo again and lose earlier work.
  if (way === 'undo' && !result.changed && result.skipped?.length) showBoardNotice('canvas:notices.changedSince');
  // The deletion that it reports may just have been undone.
  dismissToast(DELETED_TOAST);
}
