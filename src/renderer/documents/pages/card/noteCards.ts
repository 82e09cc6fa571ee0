/** Pages on a board: each is a card that opens it. */

import type { BoardNode } from '../../../../shared/board/model.ts';
import { buildNodeId } from '../../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../../shared/board/nodes/nodeKinds.ts';
import { findFreeNodePosition } from '../../../../shared/board/nodes/placement.ts';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { addNode } from '../../../board/gestures/placeGesture.ts';
import { openPage, openPageFromHere } from '../../../platform/pages/navigation.ts';
import { attempt } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import type { PagesState } from '../state/pagesState.ts';

const GAP = 24;

export function pageIdOf({ data }: BoardNode): string | null {
  return typeof data.pageId === 'string' && data.pageId ? data.pageId : null;
}

/** Where the page behind a card may be: on its own project, or on the one that the card was copied from. */
export function projectsOf({ data }: BoardNode, boardId: string): readonly string[] {
  return typeof data.boardId === 'string' && data.boardId !== boardId ? [boardId, data.boardId] : [boardId];
}

/** Null where it is not known, undefined where it is gone. */
export function pageOfCard(
  node: BoardNode,
  boardId: string,
  pagesByBoard: PagesState['pagesByBoard'],
): PageRecord | null | undefined {
  const lists = projectsOf(node, boardId).map((id) => pagesByBoard[id]);
  const page = lists.flatMap((list) => list ?? []).find(({ id }) => id === pageIdOf(node));
  return page ?? (lists.every(Boolean) ? undefined : null);
}

export function openNote(canvas: BoardCanvasCore, node: BoardNode): void {
  const { boardId } = canvas.board;
  const pageId = pageIdOf(node);
  const page = pageOfCard(node, boardId, pages.store.getState().pagesByBoard);
  if (pageId) openPage('pages', { id: page?.boardId ?? boardId, page: pageId, canvas: canvas.viewId });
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

/** Cards that somebody wants on the next board that opens. */
const wanted = new Map<string, PageRecord[]>();

export function placeOnBoard(page: PageRecord, canvas: string | null): void {
  wanted.set(page.boardId, [...(wanted.get(page.boardId) ?? []), page]);
  openPage('board', { id: page.boardId, ...(canvas && { canvas }) });
}

export function placeWantedNotes(canvas: BoardCanvasCore): void {
  const { boardId } = canvas.board;
  for (const page of wanted.get(boardId) ?? []) placeNote(canvas, page);
  wanted.delete(boardId);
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
