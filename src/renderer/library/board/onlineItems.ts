/** Adds items of the online library to the board that this window shows. */
import type { Point } from '../../../shared/board/model.ts';
import type { OnlineItemForBoard } from '../../../shared/channels/onlineLibrary.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { projects } from '../../project/index.ts';
import { accountAssets } from '../../project/pictures/accountAssets.ts';
import { kindOf } from '../../project/projectItems.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { followTransfer } from '../boardTransfer.ts';
import { type Refusal, type ShownBoard, shownBoard } from './shownBoard.ts';

/**
 * The main process downloads the picture and sends it back to this window for the board. It only does so for the
 * account's own synced boards. For other boards, this window checks the access rights, as for any other picture.
 */
export async function copyOnlineItem(itemId: string, at?: Point): Promise<Refusal> {
  const board = shownBoard();
  if (!board) return 'no_open_board';
  if (!board.isEditable()) return 'board_read_only';
  const refusal = isOwnBoard(board) ? await copyThroughMain(board, itemId, at) : 'board_import_target_unconfirmed';
  return refusal === 'board_import_target_unconfirmed' ? putPicture(board, itemId, at) : refusal;
}

function copyThroughMain({ boardId }: ShownBoard, itemId: string, at: Point | undefined): Promise<Refusal> {
  return followTransfer((boardTransferRequestId) =>
    invokeMain('online-library:copy-to-board', {
      itemId,
      expectedBoardId: boardId,
      expectedUserId: currentExpectedUserId(),
      boardTransferRequestId,
      ...(at && { dropPos: at }),
    }),
  );
}

/** Adds a downloaded picture, if the board for which it was requested is still open. */
export async function placeCopiedItem(item: OnlineItemForBoard): Promise<Refusal> {
  const board = shownBoard();
  const isExpected = board?.boardId === item.expectedBoardId && currentExpectedUserId() === item.expectedUserId;
  if (!board || !isExpected) return 'board_import_target_unavailable';
  try {
    const picture = await accountAssets.readFile(item.assetId);
    return await board.putDown(fileOf(picture, item.name, item.mimeType, item.fileExt), item.dropPos);
  } catch (error) {
    console.warn('[library] a copied picture could not be read:', messageOf(error));
    return 'board_import_failed';
  }
}

async function putPicture(board: ShownBoard, itemId: string, at: Point | undefined): Promise<Refusal> {
  try {
    return await board.putDown(await readOnlinePicture(itemId), at);
  } catch (error) {
    return codeOf(error) ?? messageOf(error);
  }
}

/** This also works offline, if the picture has been used before. */
export async function readOnlinePicture(itemId: string): Promise<File> {
  const { item } = await invokeMain('online-library:detail', { id: itemId });
  const url = (item.fileType === 'image' && item.fileUrl) || item.thumbnailUrl;
  const { updatedAt } = item;
  const media = await invokeMain('online-library:cache-media', { url, updatedAt, kind: 'materialized-reference' });
  if (!media.buffer) throw codedError('board_import_failed');
  const type = media.contentType ?? 'image/png';
  return fileOf(media.buffer, item.name, type, `.${type.split('/')[1]}`);
}

function fileOf(content: Blob | Uint8Array, name: string, type: string, extension: string): File {
  return new File([content instanceof Blob ? content : Uint8Array.from(content)], `${name}${extension}`, { type });
}

function isOwnBoard({ boardId }: ShownBoard): boolean {
  const place = findBoard(projects.store.getState().projects, boardId);
  return place !== null && kindOf({ board: place.board, folder: place.project }) === 'own';
}
