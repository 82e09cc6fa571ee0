/** The thread that is open on the visible board, or the draft of a new one. */
import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardReviewAnchor, BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import { type BoardCanvasCore, SELECT_TOOL } from '../../board/canvas/canvas.ts';
import { showBoardNotice } from '../../board/canvas/notices.ts';
import { findItem } from '../../board/canvas/scene.ts';
import type { BeginGesture } from '../../board/gestures/gesture.ts';
import { nodeAt } from '../../board/gestures/hitTest.ts';
import { openPage } from '../../platform/pages/navigation.ts';

interface UnsentThread {
  draft: BoardReviewAnchor;
  draftName: string;
}

export interface ReviewUiState {
  threadId: string | null;
  /** The position of the new thread. */
  draft: BoardReviewAnchor | null;
  /** The name of its text if sending it has failed before. All other new threads of a board share one text. */
  draftName: string | null;
  /** The positions of new threads that the server doesn't have yet. */
  sending: readonly BoardReviewAnchor[];
  /** New threads that could not be sent. Each is opened again as soon as no other text field is open. */
  unsent: readonly UnsentThread[];
  /** True if the account may read the review but not write. */
  isReadOnly: boolean;
}

export const COMMENT_TOOL = 'comment';
const CLOSED = { threadId: null, draft: null, draftName: null };
const EMPTY: ReviewUiState = {
  ...CLOSED,
  sending: [],
  unsent: [],
  isReadOnly: false,
};

export const reviewUi = createStore<ReviewUiState>(() => EMPTY);
reviewUi.subscribe(({ threadId, draft, unsent: [next, ...unsent] }) => {
  if (next && threadId === null && draft === null) reviewUi.setState({ ...next, unsent });
});

/** Opens a thread, or closes the text field. */
export function openThread(threadId: string | null): void {
  reviewUi.setState((state) => ({ ...CLOSED, threadId, ...(threadId && { unsent: withOpenDraft(state) }) }));
}

/** A comment that could not be sent stays at its place if the user goes to another one instead of closing it. */
function withOpenDraft({ draft, draftName, unsent }: ReviewUiState): readonly UnsentThread[] {
  return draft && draftName ? [{ draft, draftName }, ...unsent] : unsent;
}

/** Closes the text fields of new comments that were sent after all. */
export function closeSentDrafts(draftNames: readonly string[]): void {
  if (draftNames.length === 0) return;
  const isSent = (name: string | null) => name !== null && draftNames.includes(name);
  reviewUi.setState(({ draftName, unsent }) => ({
    ...(isSent(draftName) && CLOSED),
    unsent: unsent.filter((thread) => !isSent(thread.draftName)),
  }));
}

/** Shows the thread of a reply that could not be sent, unless the user is reading or writing something else. */
export function showUnsentReply(id: string): void {
  const { threadId, draft } = reviewUi.getState();
  if (threadId === null && draft === null) openThread(id);
}

export const resetReviewUi = () => reviewUi.setState(EMPTY, true);

/**
 * Closes the text field at once, so that the user can comment on the next item. If sending fails, it opens again, as soon
 * as the user is not reading or writing something else. Returns `draftName`, under which its text is kept until then.
 */
export async function sendNewThread(
  draft: BoardReviewAnchor,
  draftName: string,
  send: () => Promise<boolean>,
): Promise<boolean | string> {
  reviewUi.setState(({ sending }) => ({ ...CLOSED, sending: [...sending, draft] }));
  const isSent = await send();
  const { sending, unsent } = reviewUi.getState();
  // After the user has left the board, the position means nothing.
  if (!sending.includes(draft)) return isSent;
  reviewUi.setState({
    sending: sending.filter((other) => other !== draft),
    ...(!isSent && { unsent: [...unsent, { draft, draftName }] }),
  });
  return isSent || draftName;
}

/** The thread to open as soon as its board is shown. */
let requestedId: string | null = null;

export function openThreadOnBoard({ id, boardId }: BoardReviewThread, canvas: string): void {
  requestedId = id;
  openPage('board', { id: boardId, canvas });
}

/** Opens the thread that was requested from another board, once the comments are loaded. */
export function openRequestedThread(canvas: BoardCanvasCore, threads: readonly BoardReviewThread[]): void {
  const thread = threads.find(({ id }) => id === requestedId);
  if (!thread) return;
  requestedId = null;
  revealThread(canvas, thread);
}

export function revealThread(canvas: BoardCanvasCore, { id, anchor }: BoardReviewThread): void {
  openThread(id);
  const { scene } = canvas.state.getState();
  const place =
    anchor.kind === 'node' ? findItem(scene, anchor.nodeId) : { x: anchor.x, y: anchor.y, width: 0, height: 0 };
  if (place) canvas.viewport.reveal(place);
}

export function commentOn(nodeId: string): void {
  beginThread({ kind: 'node', nodeId, x: null, y: null });
}

/**
 * Keeps a new comment in its place if another user deletes the item under it. Otherwise, the text field would close while
 * the user types, and the next letters would act as shortcuts.
 */
export function keepDraftPlace({ state, board }: BoardCanvasCore): () => void {
  return state.subscribe(({ scene }, before) => {
    const { draft } = reviewUi.getState();
    if (scene === before.scene || draft?.kind !== 'node' || findItem(scene, draft.nodeId) || board.isOwnChange())
      return;
    const item = findItem(before.scene, draft.nodeId);
    if (!item) return;
    const [x, y] = [Math.round(item.x + item.width), Math.round(item.y)];
    reviewUi.setState({ draft: { kind: 'board', x, y, nodeId: null } });
  });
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
  else beginThread({ kind: 'board', x, y, nodeId: null });
}

function beginThread(draft: BoardReviewAnchor): void {
  if (reviewUi.getState().isReadOnly) showBoardNotice('tools:project.review.failure.readOnly');
  else reviewUi.setState((state) => ({ ...CLOSED, draft, unsent: withOpenDraft(state) }));
}
