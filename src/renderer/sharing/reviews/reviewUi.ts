/** The thread that is open on the visible board, or the draft of a new one. */
import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardReviewAnchor } from '../../../shared/channels/boardReview.ts';
import { type BoardCanvasCore, SELECT_TOOL } from '../../board/canvas/canvas.ts';
import { showBoardNotice } from '../../board/canvas/notices.ts';
import type { BeginGesture } from '../../board/gestures/gesture.ts';
import { nodeAt } from '../../board/gestures/hitTest.ts';

export interface ReviewUiState {
  threadId: string | null;
  /** The position of the new thread. */
  draft: BoardReviewAnchor | null;
  /** Only the first board of a project has threads at free positions. On the others, a thread needs a node. */
  takesPlaces: boolean;
  /** True if the account may read the review but not write. */
  isReadOnly: boolean;
}

export const COMMENT_TOOL = 'comment';
const EMPTY: ReviewUiState = { threadId: null, draft: null, takesPlaces: true, isReadOnly: false };

export const reviewUi = createStore<ReviewUiState>(() => EMPTY);

export const openThread = (threadId: string | null) => reviewUi.setState({ threadId, draft: null });
export const resetReviewUi = () => reviewUi.setState(EMPTY, true);

export function commentOn(nodeId: string): void {
  beginThread({ kind: 'node', nodeId, x: null, y: null });
}

/** Clicking pins the comment to the node under the pointer, or to the position if there is none. */
export const beginComment: BeginGesture = ({ canvas, point }) => ({
  move() {},
  cancel() {},
  end() {
    canvas.setTool(SELECT_TOOL);
    commentAt(canvas, point);
  },
});

function commentAt(canvas: BoardCanvasCore, point: Point): void {
  const under = nodeAt(canvas.state.getState().scene, point, canvas.viewport.get());
  const [x, y] = [Math.round(point.x), Math.round(point.y)];
  if (under) commentOn(under.id);
  else if (reviewUi.getState().takesPlaces) beginThread({ kind: 'board', x, y, nodeId: null });
  else showBoardNotice('canvas:notices.commentNeedsThing');
}

function beginThread(draft: BoardReviewAnchor): void {
  if (reviewUi.getState().isReadOnly) showBoardNotice('tools:project.review.failure.readOnly');
  else reviewUi.setState({ threadId: null, draft });
}
