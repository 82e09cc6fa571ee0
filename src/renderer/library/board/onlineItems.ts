/** Adds items of the online library to the board that this window shows. */
import type { Point } from '../../../shared/board/model.ts';
import type { OnlineItemForBoard } from '../../../shared/channels/onlineLibrary.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { savedMaterialSize } from '../../../shared/library/materialSize.ts';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import type { PendingAddition } from '../../board/clipboard/pendingAdditions.ts';
import { MaterialFile } from '../../board/nodes/picture/materialFile.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { projects } from '../../project/index.ts';
import { accountAssets } from '../../project/pictures/accountAssets.ts';
import { kindOf } from '../../project/projectItems.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { followTransfer } from '../boardTransfer.ts';
import { type Refusal, type ShownBoard, shownBoard } from './shownBoard.ts';

/** Where an item is placed, and the addition with which undo can cancel it. */
interface Drop {
  at: Point;
  addition: PendingAddition;
}

/** For each picture that the main process is downloading, the board for which it was requested, by request id. */
const requests = new Map<string, { board: ShownBoard; drop: Drop }>();

/**
 * The main process downloads the picture and sends it back to this window for the board. It only does so for the
 * account's own synced boards. For other boards, this window checks the access rights, as for any other picture.
 */
export async function copyOnlineItem(itemId: string, board: ShownBoard, drop: Drop): Promise<Refusal> {
  if (!board.isEditable()) return 'board_read_only';
  return board.keepOpen(async () => {
    const refusal = isOwnBoard(board) ? await copyThroughMain(board, itemId, drop) : 'board_import_target_unconfirmed';
    return refusal === 'board_import_target_unconfirmed' ? putPicture(board, itemId, drop) : refusal;
  });
}

async function copyThroughMain(board: ShownBoard, itemId: string, drop: Drop): Promise<Refusal> {
  let requestId = '';
  const refusal = await followTransfer((boardTransferRequestId) => {
    requestId = boardTransferRequestId;
    requests.set(requestId, { board, drop });
    return invokeMain('online-library:copy-to-board', {
      itemId,
      expectedBoardId: board.boardId,
      expectedUserId: currentExpectedUserId(),
      boardTransferRequestId,
      dropPos: drop.at,
    });
  });
  requests.delete(requestId);
  return refusal;
}

/**
 * Adds a downloaded picture to the board for which it was requested. The user may have opened another board of the same
 * project since.
 */
export async function placeCopiedItem(item: OnlineItemForBoard): Promise<Refusal> {
  const request = requests.get(item.boardTransferRequestId ?? '');
  const board = request?.board ?? shownBoard();
  const isExpected = board?.boardId === item.expectedBoardId && currentExpectedUserId() === item.expectedUserId;
  if (!board || !isExpected) return 'board_import_target_unavailable';
  try {
    const picture = await accountAssets.readFile(item.assetId);
    const file = new MaterialFile(picture, `${item.name}${item.fileExt}`, item.mimeType, item.materialSize);
    return await putFile(board, file, item.dropPos, request?.drop?.addition);
  } catch (error) {
    console.warn('[library] a copied picture could not be read:', messageOf(error));
    return 'board_import_failed';
  }
}

async function putPicture(board: ShownBoard, itemId: string, { at, addition }: Drop): Promise<Refusal> {
  try {
    return await putFile(board, await readOnlinePicture(itemId), at, addition);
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
  const name = `${onlineItemName(item, i18n.language)}.${type.split('/')[1]}`;
  return new MaterialFile(Uint8Array.from(media.buffer), name, type, savedMaterialSize(item));
}

function isOwnBoard({ boardId }: ShownBoard): boolean {
  const place = findBoard(projects.store.getState().projects, boardId);
  return place !== null && kindOf({ board: place.board, folder: place.project }) === 'own';
}
