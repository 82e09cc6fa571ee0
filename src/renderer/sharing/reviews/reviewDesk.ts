/** What of the review is being read or written on the board that the window shows. */
import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardReviewAnchor } from '../../../shared/channels/boardReview.ts';
import { type BoardCanvasCore, SELECT_TOOL } from '../../board/canvas/canvas.ts';
import { tellBoard } from '../../board/canvas/notices.ts';
import type { BeginGesture } from '../../board/gestures/gesture.ts';
import { nodeAt } from '../../board/gestures/hitTest.ts';

export interface ReviewDesk {
  threadId: string | null;
  /** Where a new thread will be pinned. */
  draft: BoardReviewAnchor | null;
  /** Places belong to a project's first board; on the others a comment needs a thing to hold on to. */
  takesPlaces: boolean;
  /** The server has said that this account only reads the review. */
  isReadOnly: boolean;
}

export const COMMENT_TOOL = 'comment';
const EMPTY: ReviewDesk = { threadId: null, draft: null, takesPlaces: true, isReadOnly: false };

export const reviewDesk = createStore<ReviewDesk>(() => EMPTY);

export const openThread = (threadId: string | null) => reviewDesk.setState({ threadId, draft: null });
export const clearDesk = () => reviewDesk.setState(EMPTY, true);

export function commentOn(nodeId: string): void {
  beginThread({ kind: 'node', nodeId, x: null, y: null });
}

/** A press pins the comment to the thing under it, or to the place itself. */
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
  else if (reviewDesk.getState().takesPlaces) beginThread({ kind: 'board', x, y, nodeId: null });
  else tellBoard('canvas:notices.commentNeedsThing');
}

function beginThread(draft: BoardReviewAnchor): void {
  if (reviewDesk.getState().isReadOnly) tellBoard('tools:project.review.failure.readOnly');
  else reviewDesk.setState({ threadId: null, draft });
}
