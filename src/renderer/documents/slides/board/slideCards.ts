/** The cards on boards that open slides. */

import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import { createSlideDocumentNode } from '../../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../../shared/board/nodes/nodeKinds.ts';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { findFreePlace } from '../../../board/gestures/freePlace.ts';
import { addNode } from '../../../board/gestures/placeGesture.ts';
import { openPage } from '../../../platform/pages/navigation.ts';
import { isCardOfHiddenProject, projectsOfCard } from '../../items/cards/documentCards.ts';
import { copySlides, openSlides } from '../list/slideCommands.ts';
import { slideRows } from './slideRows.ts';

export type SlideCardData = {
  documentId: string;
  /** The project that contains the slides. Cards that older versions have pasted name the project of the board. */
  boardId: ProjectId;
  title: string;
  label: string;
};

export function slideCardOf({ data }: BoardNode): SlideCardData {
  return {
    documentId: textOf(data.documentId),
    boardId: textOf(data.boardId),
    title: textOf(data.title),
    label: textOf(data.label),
  };
}

/** Returns null if the lists are not loaded yet, and undefined if the slides are missing from them. */
export function slidesOfCard(
  node: BoardNode,
  boardId: ProjectId,
  { rowsByBoard } = slideRows.getState(),
): DrawingDocumentSummaryRow | null | undefined {
  const { documentId } = slideCardOf(node);
  const lists = projectsOfCard(node, boardId).map((id) => memberOf(rowsByBoard, id));
  const row = lists.flatMap((list) => list ?? []).find(({ id }) => id === documentId);
  return row ?? (lists.every(Boolean) ? undefined : null);
}

/** Returns the id of the project that contains the slides, so that those of a team never open in the personal space. */
export function projectOfSlides(node: BoardNode, boardId: ProjectId): string {
  const { rowsByBoard } = slideRows.getState();
  const { documentId, boardId: named } = slideCardOf(node);
  const listing = projectsOfCard(node, boardId).filter((id) =>
    memberOf(rowsByBoard, id)?.some((row) => row.id === documentId),
  );
  // The rows of a team don't contain the id of the project.
  return listing.find(namesTeamBoard) ?? (slidesOfCard(node, boardId)?.boardId || named || boardId);
}

export function openSlideCard(canvas: BoardCanvasCore, node: BoardNode): void {
  const { boardId } = canvas.board;
  const { documentId } = slideCardOf(node);
  const row = slidesOfCard(node, boardId);
  if (!documentId || (row === undefined && isCardOfHiddenProject(node, boardId))) return;
  const projectId = projectOfSlides(node, boardId);
  openSlides(projectId, documentId, projectId === boardId ? canvas.viewId : null);
}

export interface PlacedSlides {
  id: string;
  title: string;
}

/** The slides must belong to the project of the board. */
export function placeSlides(canvas: BoardCanvasCore, { id: documentId, title }: PlacedSlides, about?: Point): void {
  const { size } = BOARD_NODE_KINDS.slideDocumentNode;
  const position = findFreePlace(canvas, size, about);
  const { boardId } = canvas.board;
  const node = createSlideDocumentNode({ documentId, boardId, title, position, selected: false });
  if (!node) return;
  // Creating the slides takes a while, and the user may be typing by now.
  addNode(canvas, node, { select: canvas.selectAdded });
  // The next free place can be outside the window.
  canvas.showAdded({ ...position, ...size });
}

/** Slides of another project are copied to the project of the board first. */
export async function placeChosenSlides(
  canvas: BoardCanvasCore,
  row: PlacedSlides & { boardId?: ProjectId | null },
): Promise<void> {
  const target = { id: canvas.board.boardId, name: canvas.projectName() };
  const source = row.boardId || target.id;
  placeSlides(canvas, source === target.id ? row : await copySlides(source, row, target));
}

/** Cards to add when their board opens, by board id. */
const cardsToPlace = new Map<string, PlacedSlides[]>();

export function placeSlidesOnBoard(boardId: ProjectId, row: PlacedSlides): void {
  cardsToPlace.set(boardId, [...(cardsToPlace.get(boardId) ?? []), row]);
  openPage('board', { id: boardId });
}

export function placeWantedSlides(canvas: BoardCanvasCore): void {
  const { boardId } = canvas.board;
  for (const row of cardsToPlace.get(boardId) ?? []) placeSlides(canvas, row);
  cardsToPlace.delete(boardId);
}
