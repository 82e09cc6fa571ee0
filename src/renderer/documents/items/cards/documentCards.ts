/** Cards on boards that represent pages and sheets. */

import { splitAssetIds } from '../../../../shared/board/assets/splitAssetIds.ts';
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import { buildNodeId } from '../../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS, type BoardNodeType } from '../../../../shared/board/nodes/nodeKinds.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { findFreePlace } from '../../../board/gestures/freePlace.ts';
import { type AddOptions, addNode } from '../../../board/gestures/placeGesture.ts';
import { openPage } from '../../../platform/pages/navigation.ts';
import { projects } from '../../../project/index.ts';
import { findBoard } from '../../../project/state/projectsState.ts';

export interface CardDocument {
  id: string;
  title: string;
  boardId?: ProjectId;
}

/**
 * Returns the ids of the projects that may contain the document of a card: the board's own project, and the one that
 * the card was copied from.
 */
export function projectsOfCard({ data }: BoardNode, boardId: ProjectId): readonly string[] {
  const named = [textOf(data.boardId), textOf(data.historyBoardId)].filter(Boolean);
  return [...new Set([boardId, ...named])];
}

/** Without the projects that this account can't open. The server would refuse each request for their lists. */
export function openableProjectsOfCard(node: BoardNode, boardId: ProjectId): readonly string[] {
  const { projects: folders } = projects.store.getState();
  return projectsOfCard(node, boardId).filter((id) => id === boardId || findBoard(folders, id));
}

/**
 * Returns true if the document may be in a project that this account cannot open. It then must not be shown as deleted.
 */
export function isCardOfHiddenProject(node: BoardNode, boardId: ProjectId): boolean {
  const [, ...others] = projectsOfCard(node, boardId);
  const { projects: folders } = projects.store.getState();
  // The board itself stays visible after the account has lost access to it.
  return projects.isDeleted(boardId) || others.some((id) => !findBoard(folders, id));
}

export function createDocumentCards(kind: { type: 'noteNode' | 'sheetNode'; idField: string; idPrefix: string }) {
  return createCards(kind.type, ({ id, title }: CardDocument, { position, boardId }) => {
    const data = { [kind.idField]: id, boardId, title, label: title, locked: false };
    const { size } = BOARD_NODE_KINDS[kind.type];
    return { id: buildNodeId({}, kind.idPrefix), type: kind.type, position, style: { ...size }, data };
  });
}

/** For cards that store other data than an id and a title. */
export function createCards<Document extends CardDocument>(
  type: BoardNodeType,
  create: (document: Document, place: { position: Point; boardId: ProjectId }) => BoardNode | null,
) {
  /** Cards to add when their board opens, by board id. */
  const cardsToPlace = new Map<string, Document[]>();
  let lastOpened: BoardCanvasCore | null = null;

  /**
   * Returns the area of the card. Cards with the same `merge` are one undo step. Most cards are added after a wait, so by
   * default, `selectAdded` doesn't interrupt what the user does meanwhile.
   */
  function place(
    canvas: BoardCanvasCore,
    document: Document,
    about?: Point,
    { position: given, ...options }: Pick<AddOptions, 'merge' | 'undo' | 'select'> & { position?: Point } = {},
  ): Rect {
    const { size } = BOARD_NODE_KINDS[type];
    const position = given ?? findFreePlace(canvas, size, about);
    const shown = { ...document, title: splitAssetIds(document.title) };
    const node = create(shown, { position, boardId: document.boardId ?? canvas.board.boardId });
    if (node) addNode(canvas, node, { select: canvas.selectAdded, ...options });
    return { ...position, ...size };
  }

  /** Adds the card when the board is opened the next time. */
  function placeLater(boardId: ProjectId, document: Document): void {
    cardsToPlace.set(boardId, [...(cardsToPlace.get(boardId) ?? []), document]);
  }

  /** For cards that the user has just chosen. The next free place can be outside the window. */
  function placeAndShow(canvas: BoardCanvasCore, document: Document): void {
    canvas.viewport.show(place(canvas, document, undefined, { select: canvas.select }));
  }

  return {
    place,
    placeAndShow,
    placeLater,

    placeOnBoard(document: Document & { boardId: ProjectId }, canvas: string | null = null): void {
      const { boardId } = document;
      placeLater(boardId, document);
      openPage('board', { id: boardId, ...(canvas && { canvas }) });
    },

    /** Returns the board that was opened last. It may have been closed since, and then refuses edits. */
    lastOpened: () => lastOpened,

    placeWanted(canvas: BoardCanvasCore): void {
      lastOpened = canvas;
      const { boardId } = canvas.board;
      for (const document of cardsToPlace.get(boardId) ?? []) placeAndShow(canvas, document);
      cardsToPlace.delete(boardId);
    },
  };
}
