/** The cards for office files on a board. Opening a card opens the file in its own program. */

import { containsPoint, type Rect, unionOf } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import { createOfficeFileNode } from '../../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../../shared/board/nodes/nodeKinds.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isOfficeFileId, isOfficeFileKind, type OfficeFileKind } from '../../../../shared/office/officeFiles.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { type AdditionOptions, startAddition } from '../../../board/clipboard/pendingAdditions.ts';
import { editEvenIfClosing } from '../../../board/store/editEvenIfClosing.ts';
import { type CardDocument, createCards } from '../../items/cards/documentCards.ts';
import { importOfficeFiles } from '../officeCommands.ts';

const GAP = 24;
const MAX_IN_ROW = 4;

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

/**
 * Adds the files to the project and places a card for each on the board. The next free place can be outside the window,
 * so the board scrolls there, unless the user has moved on during the upload.
 */
export async function addOfficeFiles(
  canvas: BoardCanvasCore,
  files: readonly File[],
  at: Point,
  { merge, keepsRedo }: Pick<AdditionOptions, 'merge' | 'keepsRedo'> = {},
): Promise<void> {
  const { board, viewport } = canvas;
  const left = new Set(files);
  const addition = startAddition(board, {
    merge,
    keepsRedo,
    onRedo() {
      if (left.size) void addOfficeFiles(canvas, [...left], at, { merge: addition.merge, keepsRedo: true });
    },
  });
  const { width, height } = BOARD_NODE_KINDS.officeFileNode.size;
  const placed: Rect[] = [];
  const selectedBefore = canvas.selectedIds();
  const select: BoardCanvasCore['select'] = (selection) => canvas.selectAdded(selection, selectedBefore);
  const onAdded = (file: CardOfficeFile, index: number) => {
    const added = files[index];
    if (added) left.delete(added);
    const [column, row] = [index % MAX_IN_ROW, Math.floor(index / MAX_IN_ROW)];
    const about = { x: at.x + column * (width + GAP), y: at.y + row * (height + GAP) };
    const hasMovedOn = !containsPoint(viewport.visible(), placed.at(-1) ?? at);
    const { undo } = addition;
    if (addition.isCanceled()) {
      // The file is in the project already, so redo only has to bring back its card.
      if (board.isClosed()) return;
      editEvenIfClosing(board, () => {
        officeCards.place(canvas, file, about, { undo, select() {} });
        addition.undoLatePart();
      });
      return;
    }
    placeUploaded(canvas, file, () => placed.push(officeCards.place(canvas, file, about, { undo, select })));
    const all = unionOf(placed);
    if (all && !hasMovedOn) canvas.showAdded(all);
  };
  const isWanted = () => {
    // Redo must start a new import, because this one ends here.
    if (addition.isCanceled()) addition.finish();
    return !addition.isCanceled();
  };
  await importOfficeFiles(board.boardId, files, { onAdded, isWanted }).finally(addition.finish);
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
