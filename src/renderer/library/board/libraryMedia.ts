/**
 * Adds videos and 3D models of the library to a board. They are stored as assets first, so that everyone on the board
 * can open them.
 */

import type { Point } from '../../../shared/board/model.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { LIBRARY_KINDS, normalizeExt } from '../../../shared/library/libraryTypePolicy.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { createMediaNode } from '../../ai/board/mediaNode.ts';
import { storePoster } from '../../ai/videos/depictVideo.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { PendingAddition } from '../../board/clipboard/pendingAdditions.ts';
import { captureAccountScope, invokeMain } from '../../bridge/index.ts';
import type { DraggedItem } from '../draggedItems.ts';
import type { Refusal } from './shownBoard.ts';

const isOfKind = (kind: 'video' | 'model_3d', { fileExt }: DraggedItem) =>
  LIBRARY_KINDS[kind].extensions.includes(normalizeExt(fileExt ?? ''));

export const isLibraryMedia = (item: DraggedItem) => isOfKind('video', item) || isOfKind('model_3d', item);

interface MediaPlace {
  at: Point;
  addition: PendingAddition;
}

/** Returns null if the item was added, or if the user has canceled that. */
export function putMedia(canvas: BoardCanvasCore, item: DraggedItem, place: MediaPlace): Promise<Refusal> {
  // Storing a video takes seconds. It would be missing if the user opened another board of the project meanwhile.
  return finishOnBoard(canvas, () => storeAndAdd(canvas, item, place));
}

async function storeAndAdd(canvas: BoardCanvasCore, item: DraggedItem, { at, addition }: MediaPlace): Promise<Refusal> {
  const { boardId } = canvas.board;
  const selectedBefore = canvas.selectedIds();
  try {
    const stored = await importToAccount(item);
    if (!stored) return 'library_file_missing';
    const { assetId, mimeType } = stored;
    if (namesTeamBoard(boardId)) await copyToTeam(boardId, assetId);
    const pictureId = isOfKind('video', item)
      ? await storePoster(assetId, boardId)
      : await (await import('../../ai/models/depictModel.ts')).storeModelPicture(assetId, boardId);
    const node = await createMediaNode(canvas, { assetId, mimeType, pictureId, data: { label: item.name } }, at);
    if (addition.isCanceled()) return null;
    if (!node || !canvas.edit([{ type: 'nodes.add', nodes: [node] }], addition.undo).ok) return 'board_import_failed';
    canvas.selectAdded({ nodes: [node.id] }, selectedBefore);
    return null;
  } catch (error) {
    console.warn('[library] a video or model could not be put on the board:', messageOf(error));
    return codeOf(error) ?? 'board_import_failed';
  }
}

async function importToAccount({ assetId, fileExt }: DraggedItem) {
  const { userId } = captureAccountScope();
  const stored = await invokeMain('library:read-asset', {
    assetId: String(assetId),
    fileExt,
    importToBoard: true,
    expectedUserId: userId ?? '',
    expectedAccountScope: { userId },
  });
  return stored.success && 'assetId' in stored ? stored : null;
}

/** Colleagues can't read the account's files. The server makes the copy, because clients can only upload MP4 videos. */
async function copyToTeam(boardId: ProjectId, assetId: string): Promise<void> {
  await invokeMain('asset:materialize-shared-to-board', {
    operationId: crypto.randomUUID(),
    sourceBoardId: boardId,
    targetBoardId: boardId,
    expectedUserId: captureAccountScope().userId ?? '',
    sourceAssetIds: [assetId],
  });
}
