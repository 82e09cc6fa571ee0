/** The cards for office files on a board. Opening a card opens the file in its own program. */

import { nearestFreePlace } from '../../../../shared/board/geometry/freePlace.ts';
import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import { createOfficeFileNode } from '../../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../../shared/board/nodes/nodeKinds.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isOfficeFileId, isOfficeFileKind, type OfficeFileKind } from '../../../../shared/office/officeFiles.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { findFilePlaces } from '../../../board/clipboard/filePlaces.ts';
import { startAddition } from '../../../board/clipboard/pendingAdditions.ts';
import type { CardOptions } from '../../../board/features.ts';
import { takenAreas } from '../../../board/gestures/freePlace.ts';
import { editEvenIfClosing } from '../../../board/store/editEvenIfClosing.ts';
import { dismissToast } from '../../../ui/index.ts';
import { type CardDocument, createCards } from '../../items/cards/documentCards.ts';
import { importOfficeFiles, removeOfficeFile } from '../officeCommands.ts';

const GAP = 24;

export interface CardOfficeFile extends CardDocument {
  kind: OfficeFileKind;
}

export const officeCards = createCards('officeFileNode', ({ id, title, kind }: CardOfficeFile, { position }) =>
  createOfficeFileNode({ position, officeFileId: id, title, kind, selected: false }),
);

/** Returns null for a card without a file. */
export function officeFileOf({ data }: BoardNode): CardOfficeFile | null {
  const { officeFileId: id, title, kind } = data;
  return isOfficeFileId(id) && isOfficeFileKind(kind) ? { id, title: textOf(title), kind } : null;
}

/** Adds the files to the project and places a card for each on the board. */
export async function addOfficeFiles(
  canvas: BoardCanvasCore,
  files: readonly File[],
  at: Point,
  { merge }: CardOptions = {},
): Promise<void> {
  const { board } = canvas;
  const positionOf = findFilePlaces(canvas, files, at);
  let notice = '';
  const addition = startAddition(board, { merge, onCancel: () => dismissToast(notice) });
  const selectedBefore = canvas.selectedIds();
  const select: BoardCanvasCore['select'] = (selection) => canvas.selectAdded(selection, selectedBefore);
  const onAdded = (file: CardOfficeFile, index: number) => {
    const added = files[index];
    if (!added) return;
    if (addition.isCanceled()) {
      void removeOfficeFile(board.boardId, file, { isConfirmed: true });
      return;
    }
    // The place may have been taken during the upload.
    const wanted = { ...positionOf(added), ...BOARD_NODE_KINDS.officeFileNode.size };
    const { x, y } = nearestFreePlace(wanted, takenAreas(canvas), GAP);
    const place = { position: { x, y }, undo: addition.undo };
    placeUploaded(canvas, file, () => officeCards.place(canvas, file, at, { ...place, select }));
  };
  const isWanted = () => !addition.isCanceled();
  const onNotice = (shown: string) => {
    notice = shown;
  };
  await importOfficeFiles(board.boardId, files, { onAdded, onNotice, isWanted }).finally(addition.finish);
}

/** Adds the card of a new file that was not uploaded from its board, now if the board is open, otherwise later. */
export function placeNowOrLater(file: CardOfficeFile & { boardId: ProjectId }): void {
  const canvas = officeCards.lastOpened();
  if (canvas?.board.boardId !== file.boardId) officeCards.placeLater(file.boardId, file);
  else placeUploaded(canvas, file, () => canvas.showAdded(officeCards.place(canvas, file)));
}

/**
 * Adds the card of a new file. If the user has closed the board during the upload, it refuses edits. The card is then
 * added when the board is opened again.
 */
export function placeUploaded(canvas: BoardCanvasCore, file: CardOfficeFile, place: () => unknown): void {
  try {
    editEvenIfClosing(canvas.board, place);
  } catch (error) {
    console.warn('[office] a card could not be added to a closed board:', messageOf(error));
  }
  const hasCard = canvas.content().nodes.some((node) => officeFileOf(node)?.id === file.id);
  if (!hasCard) officeCards.placeLater(canvas.board.boardId, file);
}
