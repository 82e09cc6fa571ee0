/** Adds items of the online library to the board that this window shows. */
import type { Point } from '../../../shared/board/model.ts';
import type { OnlineItemForBoard } from '../../../shared/channels/onlineLibrary.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import type { PendingAddition } from '../../board/clipboard/pendingAdditions.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { projects } from '../../project/index.ts';
import { accountAssets } from '../../project/pictures/accountAssets.ts';
import { kindOf } from '../../project/projectItems.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { followTransfer } from '../boardTransfer.ts';
import { type Refusal, type ShownBoard, shownBoard } from './shownBoard.ts';

/** Where an item was dropped, and the addition with which undo can cancel it. */
interface Drop {
  at: Point;
  addition: PendingAddition;
}

/** The drops whose pictures the main process is downloading, by request id. */
const drops = new Map<string, Drop>();

/**
 * The main process downloads the picture and sends it back to this window for the board. It only does so for the
 * account's own synced boards. For other boards, this window checks the access rights, as for any other picture.
 */
export async function copyOnlineItem(itemId: string, drop?: Drop): Promise<Refusal> {
  const board = shownBoard();
  if (!board) return 'no_open_board';
  if (!board.isEditable()) return 'board_read_only';
  const refusal = isOwnBoard(board) ? await copyThroughMain(board, itemId, drop) : 'board_import_target_unconfirmed';
  return refusal === 'board_import_target_unconfirmed' ? putPicture(board, itemId, drop) : refusal;
}

async function copyThroughMain({ boardId }: ShownBoard, itemId: string, drop: Drop | undefined): Promise<Refusal> {
  let requestId = '';
  const refusal = await followTransfer((boardTransferRequestId) => {
    requestId = boardTransferRequestId;
    if (drop) drops.set(requestId, drop);
    return invokeMain('online-library:copy-to-board', {
      itemId,
      expectedBoardId: boardId,
      expectedUserId: currentExpectedUserId(),
      boardTransferRequestId,
      ...(drop && { dropPos: drop.at }),
    });
  });
  drops.delete(requestId);
  return refusal;
}

/** Adds a downloaded picture, if the board for which it was requested is still open. */
export async function placeCopiedItem(item: OnlineItemForBoard): Promise<Refusal> {
  const board = shownBoard();
  const isExpected = board?.boardId === item.expectedBoardId && currentExpectedUserId() === item.expectedUserId;
  if (!board || !isExpected) return 'board_import_target_unavailable';
  try {
    const picture = await accountAssets.readFile(item.assetId);
    const file = fileOf(picture, item.name, item.mimeType, item.fileExt);
    return await putFile(board, file, item.dropPos, drops.get(item.boardTransferRequestId ?? '')?.addition);
  } catch (error) {
    console.warn('[library] a copied picture could not be read:', messageOf(error));
    return 'board_import_failed';
  }
}

async function putPicture(board: ShownBoard, itemId: string, drop: Drop | undefined): Promise<Refusal> {
  try {
    return await putFile(board, await readOnlinePicture(itemId), drop?.at, drop?.addition);
  } catch (error) {
    return codeOf(error) ?? messageOf(error);
  }
}

/** Returns null if the picture was added, or if the user has canceled that. */
async function putFile(
  board: ShownBoard,
  file: File,
  at: Point | undefined,
  addition: PendingAddition | undefined,
): Promise<Refusal> {
  return addition?.isCanceled() ? null : board.putDown(file, at, addition?.merge);
}

/** This also works offline, if the picture has been used before. */
export async function readOnlinePicture(itemId: string): Promise<File> {
  const { item } = await invokeMain('online-library:detail', { id: itemId });
  const url = (item.fileType === 'image' && item.fileUrl) || item.thumbnailUrl;
  const { updatedAt } = item;
  const media = await invokeMain('online-library:cache-media', { url, updatedAt, kind: 'materialized-reference' });
  if (!media.buffer) throw codedError('board_import_failed');
  const type = media.contentType ?? 'image/png';
  return fileOf(media.buffer, onlineItemName(item, i18n.language), type, `.${type.split('/')[1]}`);
}

function fileOf(content: Blob | Uint8Array, name: string, type: string, extension: string): File {
  return new File([content instanceof Blob ? content : Uint8Array.from(content)], `${name}${extension}`, { type });
}

function isOwnBoard({ boardId }: ShownBoard): boolean {
  const place = findBoard(projects.store.getState().projects, boardId);
  return place !== null && kindOf({ board: place.board, folder: place.project }) === 'own';
}
