/** Adds chosen or dropped files to the board: as images, documents, or whatever a feature makes of them. */
import { documentKindOf, isDocumentForBoard } from '../../../shared/board/assets/boardDocuments.ts';
import type { Point } from '../../../shared/board/model.ts';
import { DECK_FILES } from '../../../shared/files/slideSources.ts';
import { chooseFiles } from '../../bridge/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import type { CardOptions, FileCards } from '../features.ts';
import type { BringOptions } from '../files/boardDocuments.ts';
import { findFilePlaces } from './filePlaces.ts';
import { startAddition } from './pendingAdditions.ts';
import { addPictures, PICTURE_FILES, type PictureImport } from './pictures.ts';

const CHOSEN_FILES = `${PICTURE_FILES},.pdf,${DECK_FILES},.dwg`;

/** Adds all files at one place, as one undo step. */
export async function addFiles(
  canvas: BoardCanvasCore,
  given: readonly File[],
  at: Point,
  { merge = `files ${crypto.randomUUID()}` }: Pick<PictureImport, 'merge'> = {},
): Promise<void> {
  const { list: features } = canvas.features;
  const files = features.reduce((left, feature) => feature.takeFiles?.(canvas, left, at) ?? left, given);
  const makers = features.flatMap(({ fileCards }) => fileCards ?? []);
  if (canvas.assets.documents) makers.push(documentCards);
  const byMaker = Map.groupBy(files, (file) => makers.find(({ accepts }) => accepts(file)));
  for (const [maker, own] of byMaker) maker?.add(canvas, own, at, { merge });
  const images = byMaker.get(undefined);
  if (images) await addPictures(canvas, images, at, { merge });
}

const documentCards: FileCards = { accepts: ({ name }) => documentKindOf(name) !== null, add: addDocuments };

export function addDocuments(
  canvas: BoardCanvasCore,
  files: readonly File[],
  at: Point,
  options: CardOptions = {},
): void {
  const accepted = files.filter(({ name }) => isDocumentForBoard(canvas.board.boardId, name));
  if (accepted.length < files.length) {
    showBoardNotice('canvas:boardDocument.notForTeams', { type: 'warning', duration: 0 });
  }
  const notSent = bringDocuments(canvas, accepted, at, options);
  if (notSent) showBoardNotice('canvas:boardDocument.dropInstead', { type: 'warning', duration: 0 });
}

/**
 * Starts the uploads. Undo cancels them as long as they are not finished. Offline, they can wait for hours: then undo must
 * not delete them on its way back to older edits.
 */
export function bringDocuments(
  canvas: BoardCanvasCore,
  files: readonly File[],
  about: Point,
  { placeOf, merge = `documents ${crypto.randomUUID()}` }: BringOptions & CardOptions = {},
): number {
  const { documents } = canvas.assets;
  if (!documents) return 0;
  const { arriving } = documents;
  const before = new Set(arriving.getState().map(({ id }) => id));
  const notSent = documents.bring(files, findFilePlaces(canvas, files, about), {
    placeOf,
    merge,
  });
  // The user now looks at the new files, so Delete must not remove what was selected before.
  if (files.length > notSent) canvas.selectAdded({ nodes: [] });
  const ids = new Set(arriving.getState().map(({ id }) => id)).difference(before);
  const uploading = () => arriving.getState().filter(({ id, state }) => ids.has(id) && state === 'uploading');
  startAddition(canvas.board, {
    merge,
    isPending: () => uploading().length > 0,
    onCancel() {
      for (const { id } of uploading()) documents.giveUp(id);
    },
  });
  return notSent;
}

export async function chooseAndAddFiles(canvas: BoardCanvasCore): Promise<void> {
  const chosen = await chooseFiles(CHOSEN_FILES);
  if (!chosen.length) return;
  canvas.endEditing();
  const { x, y, width, height } = canvas.viewport.visible();
  await addFiles(canvas, chosen, { x: x + width / 2, y: y + height / 2 });
}
