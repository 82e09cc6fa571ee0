/**
 * Receives items of the library on the board that this window shows, either sent from the library window or dragged
 * from it.
 */
import { useEffect } from 'react';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { documentKindOf, isDocumentForBoard } from '../../../shared/board/assets/boardDocuments.ts';
import type { Point } from '../../../shared/board/model.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { freeInView } from '../../board/canvas/freePlaces.ts';
import { showBoardNotice } from '../../board/canvas/notices.ts';
import { bringDocuments } from '../../board/clipboard/files.ts';
import { type AdditionOptions, type PendingAddition, startAddition } from '../../board/clipboard/pendingAdditions.ts';
import { addPictures } from '../../board/clipboard/pictures.ts';
import { i18n } from '../../locales/index.ts';
import { workArea } from '../../ui/workArea.ts';
import { type DraggedItem, readDraggedItems, readDraggedOnlineItems } from '../draggedItems.ts';
import { readItemFile } from '../readItemFile.ts';
import { refusalKeyOf } from '../refusals.ts';
import { isLibraryMedia, putMedia } from './libraryMedia.ts';
import { copyOnlineItem } from './onlineItems.ts';
import { placesOfMedia, sizeOfRows } from './placesInRows.ts';
import { type Refusal, type ShownBoard, showBoard } from './shownBoard.ts';

/** A `File` comes from the online library, so it has no local path. */
type Arriving = DraggedItem | File;

interface Arrival<Item> {
  item: Item;
  /** Called when the item is being added. The promise is wrapped, so that awaiting the start doesn't await the end. */
  start: (adding: { refusal: Promise<Refusal> }) => void;
}

const GATHERING = { delayMs: 80, maxWaitMs: 1_000 };

/** Makes the open board receive items from the library. */
export function useShownToLibrary(canvas: BoardCanvasCore): void {
  useEffect(() => showToLibrary(canvas), [canvas]);
}

function showToLibrary(canvas: BoardCanvasCore): () => void {
  const addToView = gatherItems<Arriving>(canvas, async (items) => {
    return canvas.isEditable() ? put(canvas, items, showFreePlace(canvas, items.length)) : refuseAll(items);
  });
  const copyToView = gatherItems<string>(canvas, async (ids) => {
    return canvas.isEditable()
      ? copyOnlineItems(canvas, board, ids, showFreePlace(canvas, ids.length))
      : refuseAll(ids);
  });
  const board: ShownBoard = {
    boardId: canvas.board.boardId,
    isEditable: canvas.isEditable,
    keepOpen: (work) => finishOnBoard(canvas, work),
    async putDown(item, at, merge) {
      if (!at) return addToView(item);
      return canvas.isEditable() ? ((await put(canvas, [item], at, { merge }))[0] ?? null) : 'board_read_only';
    },
    copyOnlineItem: copyToView,
  };
  const leave = showBoard(board);
  const ending = new AbortController();
  // Runs before the board's own listener, which would treat the drop as pasted content.
  addEventListener('drop', (event) => void takeDrop(canvas, board, event), { capture: true, signal: ending.signal });
  return () => {
    leave();
    ending.abort();
  };
}

/** Items that were selected together arrive one by one. They are collected and added to the board together. */
function gatherItems<Item>(
  canvas: BoardCanvasCore,
  add: (items: readonly Item[]) => Promise<Refusal[]>,
): (item: Item) => Promise<Refusal> {
  let arrivals: Arrival<Item>[] = [];
  const gathered = createDebouncedRun(() => {
    const together = arrivals;
    arrivals = [];
    const refusals = add(together.map(({ item }) => item));
    for (const [index, { start }] of together.entries()) {
      start({ refusal: refusals.then((all) => all[index] ?? null) });
    }
  }, GATHERING);
  return async (item) => {
    const started = Promise.withResolvers<{ refusal: Promise<Refusal> }>();
    arrivals.push({ item, start: started.resolve });
    gathered.schedule();
    const { refusal } = await finishOnBoard(canvas, () => started.promise);
    return refusal;
  };
}

const refuseAll = (items: readonly unknown[]): Refusal[] => items.map(() => 'board_read_only');

/** Finds a free place for the items in the visible part of the board or near it, and returns its center. */
function showFreePlace(canvas: BoardCanvasCore, count: number): Point {
  const area = freeInView(canvas, sizeOfRows(count));
  canvas.viewport.reveal(area);
  return { x: area.x + area.width / 2, y: area.y + area.height / 2 };
}

async function takeDrop(canvas: BoardCanvasCore, board: ShownBoard, event: DragEvent): Promise<void> {
  const onlineItems = readDraggedOnlineItems(event.dataTransfer);
  const items = onlineItems ?? readDraggedItems(event.dataTransfer);
  if (!items || !(event.target instanceof Element) || !event.target.closest('[data-board-canvas]')) return;
  event.preventDefault();
  event.stopPropagation();
  if (!canvas.isEditable()) {
    showBoardNotice('canvas:notices.commit_failed', { type: 'warning' });
    return;
  }
  // The dropped items are selected, so the next keys are for them, and not for a file in the panel beside the board.
  canvas.endEditing();
  workArea.current?.focus({ preventScroll: true });
  const at = canvas.viewport.toBoard({ x: event.clientX, y: event.clientY });
  const refusals: Refusal[] = [];
  if (onlineItems) refusals.push(...(await copyOnlineItems(canvas, board, onlineItems, at)));
  else refusals.push(...(await put(canvas, readDraggedItems(event.dataTransfer) ?? [], at)));
  const failed = refusals.filter((refusal) => refusal !== null);
  const known = failed.map(refusalKeyOf).find((key) => key !== 'other');
  if (known) {
    await i18n.loadNamespaces('library');
    showBoardNotice(`library:refusals.${known}`, { type: 'warning' });
  } else if (failed.length) {
    showBoardNotice('canvas:notices.pictureFailed', { type: 'error' }, { count: failed.length });
  }
}

function copyOnlineItems(
  canvas: BoardCanvasCore,
  board: ShownBoard,
  ids: readonly string[],
  at: Point,
): Promise<Refusal[]> {
  const places = placesOfMedia(ids.length, { at, files: 0 });
  return copyToPlaces(
    canvas,
    board,
    ids.map((id, index) => ({ id, at: places[index] ?? at })),
  );
}

/** Copies one item after the other. If the place of one is taken, it looks for another beside those before it. */
async function copyToPlaces(
  canvas: BoardCanvasCore,
  board: ShownBoard,
  items: readonly { id: string; at: Point }[],
): Promise<Refusal[]> {
  const addition = startAddition(canvas.board);
  const refusals: Refusal[] = [];
  await finishOnBoard(canvas, async () => {
    for (const item of items) {
      if (addition.isCanceled()) break;
      refusals.push(await copyOnlineItem(item.id, board, { at: item.at, addition }));
    }
  });
  addition.finish();
  return addition.isCanceled() ? [] : refusals;
}

/** Undo cancels everything that arrives together. `merge` is the key of the pending addition that it belongs to. */
async function put(
  canvas: BoardCanvasCore,
  items: readonly Arriving[],
  at: Point,
  { merge }: Pick<AdditionOptions, 'merge'> = {},
): Promise<Refusal[]> {
  const addition = startAddition(canvas.board, { merge });
  return putParts(canvas, items, at, addition).finally(addition.finish);
}

async function putParts(
  canvas: BoardCanvasCore,
  items: readonly Arriving[],
  at: Point,
  addition: PendingAddition,
): Promise<Refusal[]> {
  const isDocument = ({ name }: File) => documentKindOf(name) !== null;
  const isAccepted = ({ name }: File) => isDocumentForBoard(canvas.board.boardId, name);
  // Reading a file can take long. It would be missing if the user opened another board of the project meanwhile. Don't
  // wait for `addPictures` here: it keeps the board open by itself, but not while it asks about large images.
  const { read, files, placing } = await finishOnBoard(canvas, async () => {
    const read = await Promise.all(items.map(async (item) => (isMedia(item) ? null : readFile(item))));
    const files = new Map(read.filter((entry) => entry !== null));
    if (addition.isCanceled()) return { read, files, placing: null };
    const [documents, pictures] = [
      [...files.keys()].filter((file) => isDocument(file) && isAccepted(file)),
      [...files.keys()].filter((file) => !isDocument(file)),
    ];
    const { merge } = addition;
    const placeOf = (file: File) => files.get(file) ?? '';
    if (documents.length > 0) bringDocuments(canvas, documents, at, { placeOf, merge });
    const placing = pictures.length > 0 ? addPictures(canvas, pictures, at, { merge }) : null;
    return { read, files, placing };
  });
  const arePlaced = (await placing) === true;
  if (addition.isCanceled()) return items.map(() => null);
  const places = placesOfMedia(items.filter(isMedia).length, { at, files: files.size }).values();
  return Promise.all(
    items.map(async (item, index) => {
      if (isMedia(item)) return putMedia(canvas, item, { at: places.next().value ?? at, addition });
      const entry = read[index];
      if (!entry) return 'library_file_missing';
      if (!isAccepted(entry[0])) return 'team_document_import_type_invalid';
      const isPlaced = isDocument(entry[0]) ? canvas.assets.documents !== undefined : arePlaced;
      return isPlaced ? null : 'board_import_failed';
    }),
  );
}

const isMedia = (item: Arriving): item is DraggedItem => !(item instanceof File) && isLibraryMedia(item);

const readFile = (item: Arriving) => (item instanceof File ? ([item, ''] as [File, string]) : readItemFile(item));
