/** Pages on a board: each is a card that opens it. */
import type { BoardNode } from '../../../../shared/board/model.ts';
import { buildNodeId } from '../../../../shared/board/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../../shared/board/nodeKinds.ts';
import { findFreeNodePosition } from '../../../../shared/board/placement.ts';
import { openPage, openPageFromHere } from '../../../app/pages/navigation.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { addNode } from '../../../board/gestures/placeGesture.ts';
import { attempt } from '../pageCommands.ts';
import { pages } from '../state/index.ts';

const GAP = 24;

export interface NoteOfCard {
  pageId: string;
  boardId: string;
}

/** The page behind a card. A card that was copied to another project still names the one of its page. */
export function noteOf({ data }: BoardNode, boardId: string): NoteOfCard | null {
  const { pageId } = data;
  if (typeof pageId !== 'string' || !pageId) return null;
  return { pageId, boardId: typeof data.boardId === 'string' ? data.boardId : boardId };
}

export function openNote(canvas: BoardCanvasCore, node: BoardNode): void {
  const note = noteOf(node, canvas.board.boardId);
  if (note) openPage('pages', { id: note.boardId, page: note.pageId, canvas: canvas.viewId });
}

/** Makes a page, puts its card where there is room, and opens it. */
export async function writeNewNote(canvas: BoardCanvasCore): Promise<void> {
  const openNext = openPageFromHere();
  await attempt(async () => {
    const { boardId } = canvas.board;
    const page = await pages.lists.createPage(boardId);
    placeNote(canvas, page);
    pages.store.setState({ pendingOpenPage: page.id });
    openNext('pages', { id: boardId, page: page.id, canvas: canvas.viewId });
  });
}

export function placeNote(canvas: BoardCanvasCore, page: { id: string; title: string }): void {
  const { size } = BOARD_NODE_KINDS.noteNode;
  const seen = canvas.viewport.visible();
  const middle = { x: seen.x + (seen.width - size.width) / 2, y: seen.y + (seen.height - size.height) / 2 };
  const taken = canvas.state
    .getState()
    .scene.items.filter(({ node }) => node.type !== 'frameNode')
    .map(({ x, y, width, height }) => ({ position: { x, y }, style: { width, height } }));
  const position = findFreeNodePosition(middle, taken, size.width, size.height, GAP);
  const { boardId } = canvas.board;
  const data = { pageId: page.id, boardId, title: page.title, label: page.title, locked: false };
  addNode(canvas, { id: buildNodeId({}, 'note'), type: 'noteNode', position, style: { ...size }, data });
}
