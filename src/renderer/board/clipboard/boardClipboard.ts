/** Copy, cut and paste between the board and the system clipboard. */
import type { Point } from '../../../shared/board/model.ts';
import { createTableNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { fitsTable } from '../../../shared/board/table/tableCommands.ts';
import {
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
  naturalTableSize,
  type TableModel,
} from '../../../shared/board/table/tableModel.ts';
import { tableToHtml, tableToText } from '../../../shared/board/table/tableTransfer.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { currentAccount } from '../../bridge/index.ts';
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
import { SMALLEST_PICTURE } from '../assets/boardAssets.ts';
import { finishOnBoard } from '../assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { besideSameNode } from '../canvas/freePlaces.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { sizeOf } from '../canvas/scene.ts';
import { isLocked, movableItems } from '../canvas/selection.ts';
import { REVEAL_MARGIN } from '../canvas/viewportControl.ts';
import { addNode } from '../gestures/placeGesture.ts';
import { isEditingText, isInSidePanel, isOnBoardPage } from '../keyboard/isEditableTarget.ts';
import { addLinkCard, pastedLink } from '../links/linkCards.ts';
import { PICTURE_SIDE } from '../nodes/picture/newPicture.ts';
import { changeTable, selectedTableCells } from '../nodes/table/boardTables.ts';
import { fitRows } from '../nodes/table/fitRows.ts';
import { hasOnlyCells, type PastedTable, readWholeTable } from '../nodes/table/readCells.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { handleTablePaste } from '../nodes/table/tablePaste.ts';
import { fitHeightsToText } from '../text/fitHeightToText.ts';
import { pastedRichText } from '../text/sanitizeBoardHtml.ts';
import { withShownText } from '../text/shownText.ts';
import { newText } from '../tools/newNodes.ts';
import { type BoardClip, clipFromHtml, clipSelection, clipToHtml, clipToText, movedClip } from './boardClip.ts';
import { COPY_BOARD, PASTE_BOARD, routeClipboard } from './clipboardRouter.ts';
import { textAndTables } from './copiedParts.ts';
import { readCopiedPicture, writeCopiedPicture } from './copiedPicture.ts';
import {
  bringClip,
  clipBounds,
  clipWithNewIds,
  insertRecords,
  notifySameDocument,
  notifyUnfinished,
  travelBesideSame,
  withoutRefusedDocuments,
} from './copies.ts';
import { cutItems, forgetCut, idsOnlyOnClipboard, returnCutItems, untilCut, wasCutFrom } from './cutItems.ts';
import { addFiles } from './files.ts';
import { showCutFailure, showPasteFailure, showWaiting } from './notices.ts';
import { prepareNodesForPaste } from './pasteSizing.ts';
import { startAddition } from './pendingAdditions.ts';
import { commitClipboardImage } from './pictures.ts';
import {
  embeddedImages,
  hasLinkedImages,
  isBlankHtml,
  readClipboardItems,
  readCopiedSystemPicture,
  readFullImages,
  readPastedImageUrl,
  readSystemClipboard,
} from './readTransfer.ts';

/** The distance between items that are pasted together. */
const GAP = 24;
/** The distance of pasted content from the window's edge, in pixels. */
const VIEW_MARGIN = 12;

onAccountCleanup(clearCopiedBoard);

/**
 * Clears a copied board clip at sign-out. Otherwise the next account could paste its text into any field. Content from
 * other programs is kept.
 */
async function clearCopiedBoard(): Promise<void> {
  const transfer = await readSystemClipboard().catch(() => null);
  if (clipFromHtml(transfer?.getData('text/html') ?? '')) await navigator.clipboard.writeText('');
}

/**
 * Puts cut items back on their board. Call it before a sign-out, which clears the clipboard and the undo steps. Returns
 * false if the items would be lost, because their board was closed.
 */
export async function returnItemsOnClipboard(): Promise<boolean> {
  await untilCut();
  const transfer = await readSystemClipboard().catch(() => null);
  const clip = clipFromHtml(transfer?.getData('text/html') ?? '');
  return !clip || returnCutItems(clip) !== false;
}

export function followClipboard(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  /** The last pointer position in the window. A paste is inserted there, even if the board has moved since. */
  let pointer: Point | null = null;

  function situation({ type, target }: ClipboardEvent) {
    const { selection, menus } = canvas.state.getState();
    // The board's context menu is rendered outside the board page, but its commands still apply to the board.
    const isByMenu = menus.contextMenu !== null;
    // After a click on a layer or a comment, Ctrl+X must not remove the selected image from the board.
    const isForPanel = isEditingText(target) || (type === 'cut' && isInSidePanel(target));
    return {
      hasTextSelection: getSelection()?.isCollapsed === false,
      isPanelOwner: !isByMenu && (isForPanel || !isOnBoardPage(element, target)),
      hasBoardSelection: selection.nodes.size + selection.strokes.size > 0,
    };
  }

  /** Text beside the board, such as a comment, stays selected after a click on an item. Ctrl+C would copy it. */
  function deselectTextBeside(): void {
    const selected = getSelection();
    if (selected?.isCollapsed === false && !element.contains(selected.anchorNode)) selected.removeAllRanges();
  }

  function copyBoardSelection(event: ClipboardEvent): boolean {
    if (routeClipboard('copy', situation(event)) !== COPY_BOARD) return false;
    notifyUnfinished(canvas);
    const copy = copyOf(canvas);
    if (!copy || !event.clipboardData) return false;
    event.clipboardData.setData('text/html', copy.html);
    event.clipboardData.setData('text/plain', copy.text);
    event.preventDefault();
    if (copy.clip) void writeCopiedPicture(canvas, copy.clip, copy.html);
    return true;
  }

  async function cutBoardSelection(event: ClipboardEvent): Promise<void> {
    if (!copyBoardSelection(event) || !canvas.isEditable()) return;
    const { cells } = canvas.state.getState();
    if (cells) {
      changeTable(canvas, cells.nodeId, { action: 'clear-cells' });
      return;
    }
    // Locked items are only copied.
    const { selection } = canvas.state.getState();
    const free = movableItems(canvas.storedScene(), selection).map(({ id }) => id);
    const clip = clipSelection(canvas, { ...selection, nodes: new Set(free) });
    if (!clip) return;
    const hideNotice = showWaiting('canvas:cut.waiting');
    await finishOnBoard(canvas, () => cutItems(canvas.board, clip).catch(showCutFailure).finally(hideNotice));
  }

  async function paste(event: ClipboardEvent): Promise<void> {
    const transfer = event.clipboardData;
    if (!transfer || routeClipboard('paste', situation(event)) !== PASTE_BOARD) return;
    if (pasteIntoTable(canvas, event) === true) return;
    event.preventDefault();
    const isOnlyPicture = transfer.types.every((type) => type === 'Files');
    const copied = isOnlyPicture ? readCopiedPicture() : null;
    await receive(canvas, transfer, placeOnBoard(canvas, pointer), copied);
  }

  // Ctrl+A on the previous page, such as the schedule, can leave texts of this page selected. Ctrl+C would then copy them
  // instead of the selected items.
  deselectTextBeside();
  const ending = new AbortController();
  const { signal } = ending;
  document.addEventListener('copy', copyBoardSelection, { signal });
  document.addEventListener('cut', (event) => void cutBoardSelection(event), { signal });
  document.addEventListener('paste', (event) => void paste(event), { signal });
  element.addEventListener('pointerdown', deselectTextBeside, { capture: true, signal });
  element.addEventListener(
    'pointermove',
    ({ clientX, clientY }) => {
      pointer = { x: clientX, y: clientY };
    },
    { signal },
  );
  element.addEventListener(
    'pointerleave',
    () => {
      pointer = null;
    },
    { signal },
  );
  // If the board appears below the files right before the drop, there is only a `dragenter` event.
  for (const type of ['dragenter', 'dragover']) {
    element.addEventListener(type, (event) => event.preventDefault(), { signal });
  }
  element.addEventListener(
    'drop',
    (event) => {
      event.preventDefault();
      // The dropped items are selected, so the next keys are for them, and not for a text that is still open.
      canvas.endEditing();
      element.focus({ preventScroll: true });
      const { clientX: x, clientY: y, dataTransfer } = event;
      if (dataTransfer) void receive(canvas, dataTransfer, canvas.viewport.toBoard({ x, y }));
    },
    { signal },
  );
  return () => ending.abort();
}

/** Copies the selected table cells, or else the whole selection. */
function copyOf(canvas: BoardCanvasCore): { html: string; text: string; clip?: BoardClip } | null {
  const cells = selectedTableCells(canvas);
  if (cells) return { html: tableToHtml(cells), text: tableToText(cells) };
  const clip = clipSelection(canvas);
  return clip && { html: clipToHtml(clip), text: clipToText(clip), clip };
}

/** Pastes from a menu, where the browser sends no clipboard event. `place` is a window position. */
export async function pasteFromMenu(canvas: BoardCanvasCore, place: Point | null): Promise<void> {
  const clipboardData = await readSystemClipboard().catch(() => readCopiedSystemPicture().catch(() => null));
  if (!clipboardData) {
    showBoardNotice('canvas:notices.clipboardClosed', { type: 'warning' });
    return;
  }
  if (pasteIntoTable(canvas, new ClipboardEvent('paste', { clipboardData, cancelable: true })) === true) return;
  await receive(canvas, clipboardData, placeOnBoard(canvas, place));
}

function pasteIntoTable(canvas: BoardCanvasCore, event: ClipboardEvent) {
  const { cells, scene } = canvas.state.getState();
  const item = cells && scene.byId.get(cells.nodeId);
  const table = item && tableOfNode(item.node);
  // Copied nodes are pasted onto the board, even if a table cell is selected.
  if (!table || clipFromHtml(event.clipboardData?.getData('text/html') ?? '')) return null;
  return handleTablePaste({
    event,
    locked: isLocked(item.node),
    readOnly: !canvas.isEditable(),
    selection: cells.selection,
    table,
    row: cells.selection.row,
    column: cells.selection.column,
    nodeId: item.id,
    onTableChange(nodeId, change) {
      changeTable(canvas, nodeId, change);
      // The cells can begin in a new row. They are selected now.
      if (!fitsTable(change.payload, canvas.state.getState().cells?.selection)) reportMissingCells();
    },
  });
}

function reportMissingCells(): void {
  const limits = { rows: MAX_TABLE_ROWS, columns: MAX_TABLE_COLUMNS };
  showBoardNotice('canvas:notices.tableTooLarge', { type: 'warning' }, limits);
}

/** Inserts pasted or dropped content. The most specific format is used first. */
async function receive(
  canvas: BoardCanvasCore,
  transfer: DataTransfer,
  at: Point,
  copied: Promise<string> | null = null,
): Promise<void> {
  if (!canvas.isEditable()) {
    showBoardNotice('canvas:notices.commit_failed', { type: 'warning' });
    return;
  }
  // Read the text before the first `await`: the browser clears the transfer after the event.
  const plain = transfer.getData('text/plain');
  const html = withShownText(transfer.getData('text/html'), plain);
  const pictureUrl = readPastedImageUrl(transfer);
  const hasPhotos = embeddedImages(html).length > 0;
  const pasted = clipFromHtml(html) || hasPhotos ? null : readWholeTable(transfer);
  // Check for cells before files: spreadsheets also put an image of the cells on the clipboard.
  const reading = readClipboardItems(hasOnlyCells(transfer) ? null : transfer);
  const clip = clipFromHtml(html || ((await copied) ?? ''));
  if (clip) {
    const allowed = canvas.features.list.reduce((kept, feature) => feature.limitPaste?.(canvas, kept) ?? kept, clip);
    const work = () => pasteClip(canvas, allowed, at);
    await (allowed.boardId === canvas.board.boardId ? work() : finishOnBoard(canvas, work));
    return;
  }
  if (pasted) {
    pasteTable(canvas, pasted.table, at);
    if (!pasted.isWhole) reportMissingCells();
    if (hasLinkedImages(html)) showBoardNotice('canvas:notices.imagesNotPasted', { type: 'warning' });
    return;
  }
  // Include files that don't claim to be images: many have a wrong type or none. The import reports those that it can't
  // read.
  const files = (await reading).flatMap(({ blob }) => (blob instanceof File ? blob : []));
  if (files.length) {
    await addFiles(canvas, files, at);
    return;
  }
  const { textHtml, tables } = textAndTables(html);
  if (hasPhotos || (tables.length > 0 && !pictureUrl)) {
    if (hasLinkedImages(html)) showBoardNotice('canvas:notices.imagesNotPasted', { type: 'warning' });
    if (!tables.every(({ isWhole }) => isWhole)) reportMissingCells();
    await pasteTogether(canvas, { textHtml, tables, images: readFullImages(html) }, at);
    return;
  }
  if (tables.length > 0) showBoardNotice('canvas:notices.tableAsText', { type: 'warning' });
  // Text and images that are pasted together are one undo step.
  const merge = `pasted:${crypto.randomUUID()}`;
  if (!pictureUrl) {
    await pasteLinkOrText(hasLinkedImages(html) ? 'canvas:notices.imagesNotPasted' : null);
    return;
  }
  const download = startAddition(canvas.board);
  // If the user left the board during the download, the image would be lost. Adding it keeps the board open by itself.
  const { adding } = await finishOnBoard(canvas, async () => {
    const fetched = await canvas.assets.fetchImage?.(pictureUrl.url).catch(() => null);
    download.finish();
    if (download.isCanceled()) return { adding: null };
    if (!fetched) return { adding: pasteLinkOrText('canvas:notices.pictureNotFetched') };
    pasteWords(canvas, html, at, merge);
    return { adding: commitClipboardImage(canvas, { type: fetched.type, blob: fetched }, at, { merge }) };
  });
  await adding;

  async function pasteLinkOrText(notice: 'canvas:notices.imagesNotPasted' | 'canvas:notices.pictureNotFetched' | null) {
    const link = pastedLink(plain);
    if (link) return addLinkCard(canvas, link, at);
    if (notice) showBoardNotice(notice, { type: 'warning' });
    const textHtml = html ? pastedRichText(html) : plainToHtml(plain);
    if (textHtml) pasteText(canvas, textHtml, at, merge);
  }
}

/** Pastes the text that was copied together with an image. Call it first, so that the image gets a free place beside it. */
function pasteWords(canvas: BoardCanvasCore, html: string, at: Point, merge: string): void {
  const textHtml = pastedRichText(html);
  if (!isBlankHtml(textHtml)) pasteText(canvas, textHtml, at, merge);
}

function pasteText(canvas: BoardCanvasCore, textHtml: string, at: Point, merge: string): void {
  const place = besideSameNode(canvas.state.getState().scene, 'textNode', at);
  const { node } = newText(place);
  addNode(canvas, { ...node, data: { ...node.data, textHtml } }, { merge, select: canvas.selectAdded });
  fitHeightsToText(canvas, [node.id], merge);
}

interface CopiedTogether {
  textHtml: string;
  tables: readonly PastedTable[];
  images: Promise<readonly File[]>;
}

/** Pastes the words as one text, and the tables and images beside it, because it grows downwards. Undo reverts all at once. */
async function pasteTogether(
  canvas: BoardCanvasCore,
  { textHtml, tables, images }: CopiedTogether,
  at: Point,
): Promise<void> {
  const addition = startAddition(canvas.board);
  if (textHtml) pasteText(canvas, textHtml, at, addition.merge);
  const left = textHtml ? at.x + BOARD_NODE_KINDS.textNode.size.width + GAP : at.x;
  let top = at.y;
  for (const { table } of tables) {
    const { width, height } = naturalTableSize(table);
    pasteTable(canvas, table, { x: left + width / 2, y: top + height / 2 }, addition.merge);
    top += height + GAP;
  }
  // Adding the images keeps the board open by itself, but not while it asks about large ones.
  const { adding } = await finishOnBoard(canvas, async () => {
    const files = await images;
    addition.finish();
    const place = { x: left + PICTURE_SIDE / 2, y: top + PICTURE_SIDE / 2 };
    return { adding: addition.isCanceled() ? null : addFiles(canvas, files, place, { merge: addition.merge }) };
  });
  await adding;
}

function pasteTable(
  canvas: BoardCanvasCore,
  table: TableModel,
  { x, y }: Point,
  merge = `pasted:${crypto.randomUUID()}`,
): void {
  const { zoom } = canvas.viewport.get();
  const node = createTableNode({ table, selected: false });
  const { width, height } = sizeOf(node);
  // The first cells must be visible, also of a table that is larger than the window.
  const visible = canvas.viewport.visible();
  const margin = REVEAL_MARGIN / zoom;
  const start = {
    x: Math.round(Math.max(x - width / 2, visible.x + margin)),
    y: Math.round(Math.max(y - height / 2, visible.y + margin)),
  };
  const position = besideSameNode(canvas.state.getState().scene, node.type, start);
  addNode(canvas, { ...node, position }, { merge });
  // Clear the cell selection. Otherwise the next paste would overwrite the new table instead of being added to the
  // board.
  canvas.state.setState({ cells: null });
  fitRows(canvas, node.id, merge);
}

async function pasteClip(canvas: BoardCanvasCore, clip: BoardClip, at: Point): Promise<void> {
  if (clip.userId !== currentAccount().userId) {
    showBoardNotice('canvas:notices.copiedByOtherAccount', { type: 'warning' });
    return;
  }
  await untilCut();
  const addition = startAddition(canvas.board);
  const selectedBefore = canvas.selectedIds();
  const nodes = await prepareNodesForPaste({
    nodes: clip.nodes,
    resolveAsset: (assetId) => canvas.assets.loadAsset(assetId, SMALLEST_PICTURE),
  });
  const sized = { ...clip, nodes };
  const bounds = clipBounds(sized);
  if (!bounds) return addition.finish();
  const travel = {
    x: Math.round(at.x - bounds.x - bounds.width / 2),
    y: Math.round(at.y - bounds.y - bounds.height / 2),
  };
  const moved = movedClip(sized, travelBesideSame(canvas, sized, travel));
  const canShow = async (assetId: string) =>
    Boolean(await canvas.assets.loadAsset(assetId, SMALLEST_PICTURE).catch(() => null));
  const { boardId: targetBoardId } = canvas.board;
  const hideNotice = showWaiting('canvas:paste.waiting');
  const cutIds = idsOnlyOnClipboard(canvas.board);
  // The last cut may be older than this clip.
  const isCut = moved.nodes.some(({ id }) => cutIds.has(id));
  // Only the clipboard has cut items, so none of them may be left out.
  const isWhole = isCut || clip.boardId === targetBoardId;
  const pasted = isWhole ? moved : withoutRefusedDocuments(moved, targetBoardId);
  try {
    // No `await` for a clip of the same project: another paste in between could use the same ids.
    const records =
      clip.boardId === targetBoardId
        ? clipWithNewIds(pasted, targetBoardId, cutIds, wasCutFrom(canvas.board))
        : await bringClip(pasted, { targetBoardId, canShow, features: canvas.features, isCut });
    const isInserted = insertRecords(canvas, records, addition.undo, selectedBefore);
    if (!isInserted) throw codedError('board_read_only');
    if (addition.isCanceled()) {
      addition.undoLatePart();
      return;
    }
    if (clip.boardId === targetBoardId && !isCut) notifySameDocument(canvas, pasted);
    if (pasted.nodes.length < moved.nodes.length) {
      showBoardNotice('canvas:boardDocument.notForTeams', { type: 'warning', duration: 0 });
    }
    const count = pasted.nodes.length - records.nodes.length;
    if (count > 0) showBoardNotice('canvas:paste.itemsLeftOut', { type: 'warning', duration: 0 }, { count });
  } catch (error) {
    showPasteFailure(error);
    if (returnCutItems(clip)) showBoardNotice('canvas:paste.cutReturned', { type: 'info' });
    return;
  } finally {
    addition.finish();
    hideNotice();
  }
  forgetCut();
  const area = clipBounds(pasted);
  if (area) canvas.showAdded(area, VIEW_MARGIN);
}

/** Converts a window position to the board. Without a position, it returns the center of the visible area. */
function placeOnBoard(canvas: BoardCanvasCore, place: Point | null): Point {
  if (place) return canvas.viewport.toBoard(place);
  const { x, y, width, height } = canvas.viewport.visible();
  return { x: x + width / 2, y: y + height / 2 };
}

function plainToHtml(text: string): string {
  const holder = document.createElement('p');
  holder.textContent = text.trim();
  return holder.innerHTML.replace(/\r?\n/g, '<br>');
}
