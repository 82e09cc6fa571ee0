import { useStore } from 'zustand';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import type { BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { useBoardSession } from '../../project/session/BoardSessionContext.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';

/** Returns the other board of the project that has the thread. Null if it is on this board, or on a deleted one. */
export function useOtherBoard({ canvasId }: BoardReviewThread): BoardCanvasEntry | null {
  const session = useBoardSession();
  const board = useStore(canvasLists, (lists) => memberOf(lists, session.boardId)?.find(({ id }) => id === canvasId));
  return board && board.id !== session.canvasId ? board : null;
}
