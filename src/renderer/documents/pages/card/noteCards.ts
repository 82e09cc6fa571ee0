/** The cards for pages on a board. */

import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import { buildNodeId } from '../../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../../shared/board/nodes/nodeKinds.ts';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { finishOnBoard } from '../../../board/assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import type { NewNode } from '../../../board/gestures/placeGesture.ts';
import { commonFailureOf } from '../../../platform/errors/commonFailures.ts';
import { openPageFromHere } from '../../../platform/pages/navigation.ts';
import { createDocumentCards, isCardOfHiddenProject, projectsOfCard } from '../../items/cards/documentCards.ts';
import { attempt } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import type { PagesState } from '../state/pagesState.ts';

export type NoteData = {
  /** Empty until the page is created. */
  pageId: string;
  /** The project of the page. A copied card still refers to the original project. */
  boardId: ProjectId;
  title: string;
  label: string;
};

export function noteOf({ data }: BoardNode): NoteData {
  return {
    pageId: textOf(data.pageId),
    boardId: textOf(data.boardId),
    title: textOf(data.title),
    label: textOf(data.label),
  };
}

export function pageIdOf(node: BoardNode): string | null {
  return noteOf(node).pageId || null;
}

/** Returns null if the page is not loaded yet, and undefined if it was deleted. */
export function pageOfCard(
  node: BoardNode,
  boardId: ProjectId,
  pagesByBoard: PagesState['pagesByBoard'],
): PageRecord | null | undefined {
  if (!pageIdOf(node)) return null;
  const lists = projectsOfCard(node, boardId).map((id) => memberOf(pagesByBoard, id));
  const page = lists.flatMap((list) => list ?? []).find(({ id }) => id === pageIdOf(node));
  return page ?? (lists.every(Boolean) ? undefined : null);
}

export async function openNote(canvas: BoardCanvasCore, node: BoardNode): Promise<void> {
  const openNext = openPageFromHere();
  const { boardId } = canvas.board;
  const page = pageOfCard(node, boardId, pages.store.getState().pagesByBoard);
  if (page === undefined && isCardOfHiddenProject(node, boardId)) return;
  const open = (pageId: string) =>
    openNext('pages', { id: page?.boardId ?? boardId, page: pageId, canvas: canvas.viewId });
  const known = pageIdOf(node);
  if (known) return open(known);
  const created = await storeNote(canvas, node.id);
  if (created) open(created);
}

/** Creates a card without a page. The page is created when the user leaves the title field. */
export function newNote(position: Point): NewNode {
  const data = { title: '', label: '', locked: false };
  const { size } = BOARD_NODE_KINDS.noteNode;
  const id = buildNodeId({}, 'note');
  const node = { id, type: 'noteNode', position, style: { ...size }, data };
  return { node, editsText: true, merge: noteStep(id) };
}

/** Merges adding the card and its title into one undo step. */
export const noteStep = (nodeId: string) => `note:${nodeId}`;

/** Prevents a second page if the card is opened while its page is being created. */
const creations = createKeyedQueue();

/** The cards that were named on this computer without a connection, by board. They have no page yet. */
const withoutPage = new Map<string, Set<string>>();

const keyOf = ({ board, viewId }: BoardCanvasCore) => `${board.boardId} ${viewId}`;

/** Call it when the board is connected again. Cards that fail again wait for the next call. */
export function storeWaitingNotes(canvas: BoardCanvasCore): void {
  const nodeIds = withoutPage.get(keyOf(canvas));
  withoutPage.delete(keyOf(canvas));
  for (const id of nodeIds ?? []) void storeNote(canvas, id, { isNaming: true });
}

/**
 * Creates the page of a new card and returns its id, or null if that failed. Opening the card retries. With `isNaming`, no
 * error is shown without a connection, and the page is created later: the card keeps its name, but the user would think
 * that it was lost.
 */
export function storeNote(canvas: BoardCanvasCore, nodeId: string, { isNaming = false } = {}): Promise<string | null> {
  return creations.run(nodeId, async () => {
    const read = () => canvas.state.getState().scene.byId.get(nodeId)?.node;
    const node = read();
    let pageId = node ? pageIdOf(node) : null;
    if (!node || pageId) return pageId;
    const create = () =>
      attempt(async () => {
        const { boardId } = canvas.board;
        const newPageId = await pageIdForCard([boardId, canvas.viewId, nodeId]);
        const creating = pages.lists.createPageOfCard(boardId, noteOf(node).title, newPageId);
        const page = await creating.catch((error: unknown) => {
          if (!isNaming || commonFailureOf(error) !== 'offline') throw error;
          withoutPage.set(keyOf(canvas), (withoutPage.get(keyOf(canvas)) ?? new Set()).add(nodeId));
          return null;
        });
        if (!page) return;
        pageId = page.id;
        const patch = { id: nodeId, set: { data: { pageId, boardId } satisfies Partial<NoteData> } };
        if (read()) canvas.edit([{ type: 'nodes.patch', patches: [patch] }], 'with-addition');
      });
    // Keeps the board open until the card has its page. Otherwise, opening the card later would create a second one.
    await finishOnBoard(canvas, create);
    return pageId;
  });
}

/** Returns the same id in every window. Cards of duplicated boards have the same node id, but need pages of their own. */
async function pageIdForCard(place: readonly string[]): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(place.join(' ')));
  return `page_${new Uint8Array(digest).toHex()}`;
}

export const noteCards = createDocumentCards({ type: 'noteNode', idField: 'pageId', idPrefix: 'note' });

export const placeOnBoard = (page: PageRecord, canvas: string | null) =>
  noteCards.placeOnBoard({ id: page.id, title: page.title, boardId: page.boardId }, canvas);
