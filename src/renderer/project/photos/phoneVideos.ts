/** Adds videos from a phone to the frame of their day, beside the photos. */
import { mimeToExt } from '../../../shared/assets/assetMimeUtils.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { photoCardId } from '../../../shared/board/nodes/boardPhotoDrop.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { captureAccountScope, type InvokeMain } from '../../bridge/index.ts';
import { firstFrame } from '../pictures/firstFrame.ts';
import { storeForBoard } from '../pictures/storeForBoard.ts';
import type { BoardSession } from '../session/boardSession.ts';
import { photoDateOf } from './photoDate.ts';
import { photoDropEdits } from './photoDropEdits.ts';

export const isVideoFile = ({ type }: File) => type.startsWith('video/');

/** `id` is that of the upload, so that a video that is sent again is added only once. */
export async function addVideoToBoard(
  session: BoardSession,
  { id, file, fileName }: { id: string; file: File; fileName: string },
  invoke: InvokeMain,
): Promise<void> {
  const { boardId } = session;
  const account = { expectedUserId: captureAccountScope().userId ?? '', invoke };
  const poster = await posterOf(file);
  const photoDate = await photoDateOf(file);
  if (!photoDate) throw codedError('photo_unreadable');
  const { assetId: thumbnailAssetId, mimeType: posterType } = await storeForBoard(boardId, poster.image, account);
  const video = await storeForBoard(boardId, file, account);

  const still = { id, photoDate, fileName, ...poster.natural, assetId: thumbnailAssetId, mimeType: posterType };
  const asVideo = (node: BoardNode): BoardNode => {
    if (node.id !== photoCardId(id)) return node;
    const { assetId, mimeType } = video;
    const media = { assetId, mimeType, assetType: 'video', thumbnailAssetId, ...poster.natural, isGhost: false };
    return { ...node, type: 'mediaNode', data: { ...node.data, ...media } };
  };
  const edits = photoDropEdits(session.board.store.getState().content.nodes, [still]).map((edit) =>
    edit.type === 'nodes.add' ? { ...edit, nodes: edit.nodes.map(asVideo) } : edit,
  );
  const result = session.board.edit(edits, 'none');
  if (!result.ok) throw codedError(result.reason);
}

/** Phones name all their videos alike, so the name contains the time and the position among the chosen files. */
export function videoFileName(type: string, position: number, time = Date.now()): string {
  return `tarvexbrd_${time}_${position}.${mimeToExt(type)}`;
}

async function posterOf(file: File) {
  const address = URL.createObjectURL(file);
  try {
    const image = await firstFrame(address);
    const { width, height } = await createImageBitmap(image);
    return { image, natural: { width, height } };
  } catch {
    // Nobody could play it on the board either.
    throw codedError('photo_unreadable');
  } finally {
    URL.revokeObjectURL(address);
  }
}
