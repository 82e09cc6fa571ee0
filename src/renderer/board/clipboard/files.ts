/** Adds chosen or dropped files to the board: as images, documents, or whatever a feature makes of them. */
import { documentKindOf, isDocumentForBoard } from '../../../shared/board/assets/boardDocuments.ts';
import { nearestFreePlace } from '../../../shared/board/geometry/freePlace.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { DECK_FILES } from '../../../shared/files/slideSources.ts';
import { chooseFiles } from '../../bridge/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import type { BringOptions } from '../files/boardDocuments.ts';
import { takenAreas } from '../gestures/freePlace.ts';
import { startAddition } from './pendingAdditions.ts';
import { addPictures, PICTURE_FILES, type PictureImport } from './pictures.ts';

const GAP = 24;
const CHOSEN_FILES = `${PICTURE_FILES},.pdf,${DECK_FILES},.dwg`;

export async function addFiles(
  canvas: BoardCanvasCore,
  given: readonly File[],
  at: Point,
  { merge = `files ${crypto.randomUUID()}` }: Pick<PictureImport, 'merge'> = {},
): Promise<void> {
  const { list: features } = canvas.features;
  const files = features.reduce((left, feature) => feature.takeFiles?.(canvas, left, at, merge) ?? left, given);
  const isDocument = ({ name }: File) => canvas.assets.documents !== undefined && documentKindOf(name) !== null;
  const [sent, pictures] = [files.filter(isDocument), files.filter((file) => !isDocument(file))];
  if (sent.length) addDocuments(canvas, sent, at, merge);
  // The cards of documents appear later than the images, and would be covered by them.
  const hasDocuments = sent.length > 0 || files.length < given.length;
  const below = hasDocuments ? at.y + BOARD_NODE_KINDS.documentFileNode.size.height / 2 : undefined;
  if (pictures.length) await addPictures(canvas, pictures, at, { below, merge });
}

export function addDocuments(canvas: BoardCanvasCore, files: readonly File[], at: Point, merge?: string): void {
  canvas.board.clearRedo();
  const accepted = files.filter(({ name }) => isDocumentForBoard(canvas.board.boardId, name));
  if (accepted.length < files.length) showBoardNotice('canvas:boardDocument.notForTeams', { type: 'warning' });
  const notSent = bringDocuments(canvas, accepted, at, { merge });
  if (notSent) showBoardNotice('canvas:boardDocument.dropInstead', { type: 'warning' });
}

/**
 * Starts the uploads. Undo cancels them as long as they are not finished. Offline, they can wait for hours: then undo must
 * not delete them on its way back to older edits, because redo can return them only until the next edit.
 */
export function bringDocuments(
  canvas: BoardCanvasCore,
  files: readonly File[],
  about: Point,
  { placeOf, merge = `documents ${crypto.randomUUID()}` }: BringOptions = {},
): number {
  const { documents } = canvas.assets;
  if (!documents) return 0;
  const { arriving } = documents;
  const latestUndone = () => canvas.board.history().redoEntries.at(-1);
  const undone = latestUndone();
  const before = new Set(arriving.getState().map(({ id }) => id));
  const row = findFreeRow(canvas, files.length, about);
  const notSent = documents.bring(files, { x: row.x + row.width / 2, y: row.y + row.height / 2 }, { placeOf, merge });
  if (files.length > notSent) {
    canvas.showAdded(row);
    // The user now looks at the new files, so Delete must not remove what was selected before.
    canvas.selectAdded({ nodes: [] });
  }
  const ids = new Set(arriving.getState().map(({ id }) => id)).difference(before);
  const unfinished = () =>
    arriving.getState().filter(({ id, state }) => ids.has(id) && (state === 'uploading' || latestUndone() === undone));
  let canceled: readonly File[] = [];
  const addition = startAddition(canvas.board, {
    merge,
    // Files of the library are read first, and the user may have undone other edits since.
    keepsRedo: true,
    isPending: () => unfinished().length > 0,
    onCancel() {
      canceled = unfinished().flatMap(({ id }) => documents.giveUp(id) ?? []);
      addition.finish();
    },
    onRedo: () => void (canceled.length > 0 && bringDocuments(canvas, canceled, about, { placeOf, merge })),
  });
  return notSent;
}

/** Returns the nearest free place for a row of cards. Spreadsheets that were dropped with them may have cards there by now. */
function findFreeRow(canvas: BoardCanvasCore, count: number, { x, y }: Point): Rect {
  const { width: cardWidth, height } = BOARD_NODE_KINDS.documentFileNode.size;
  const width = count * (cardWidth + GAP) - GAP;
  return nearestFreePlace({ x: x - width / 2, y: y - height / 2, width, height }, takenAreas(canvas), GAP);
}

export async function chooseAndAddFiles(canvas: BoardCanvasCore): Promise<void> {
  const chosen = await chooseFiles(CHOSEN_FILES);
  const { x, y, width, height } = canvas.viewport.visible();
  if (chosen.length) await addFiles(canvas, chosen, { x: x + width / 2, y: y + height / 2 });
}
