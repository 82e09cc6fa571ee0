/** The cards for sheets on a board. */

import type { BoardNode } from '../../../../shared/board/model.ts';
import type { SheetListEntry } from '../../../../shared/channels/sheets.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { createDocumentCards, isCardOfHiddenProject, projectsOfCard } from '../../items/cards/documentCards.ts';
import { openSheet } from '../sheetCommands.ts';
import { sheets } from '../state/index.ts';

export const sheetCards = createDocumentCards({ type: 'sheetNode', idField: 'sheetId', idPrefix: 'sheet' });

export function sheetIdOf({ data }: BoardNode): string | null {
  return textOf(data.sheetId) || null;
}

/** Returns null if the sheet is not loaded yet, and undefined if it was deleted. */
export function sheetOfCard(
  node: BoardNode,
  boardId: ProjectId,
  { rowsByBoard } = sheets.lists.store.getState(),
): SheetListEntry | null | undefined {
  const lists = projectsOfCard(node, boardId).map((id) => memberOf(rowsByBoard, id));
  const row = lists.flatMap((list) => list ?? []).find(({ id }) => id === sheetIdOf(node));
  return row ?? (lists.every(Boolean) ? undefined : null);
}

export function openSheetCard(canvas: BoardCanvasCore, node: BoardNode): void {
  const { boardId } = canvas.board;
  const sheetId = sheetIdOf(node);
  const sheet = sheetOfCard(node, boardId);
  if (!sheetId || (sheet === undefined && isCardOfHiddenProject(node, boardId))) return;
  const projectId = sheet?.boardId ?? boardId;
  openSheet(projectId, sheetId, projectId === boardId ? canvas.viewId : null);
}
