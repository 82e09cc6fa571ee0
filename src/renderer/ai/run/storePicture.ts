import { imageTypeOf } from '../../../shared/assets/imageSignatures.ts';
import type { AssetSaveAnswer } from '../../../shared/channels/asset.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { draftMarkerOf } from './teamScope.ts';

export interface PictureUse {
  /** The board that the run is for. A team's server only reads pictures in the team's store. */
  boardId: string | null;
  /** The tool, for the record of what the picture is kept for. */
  feature: string;
  /** Doesn't wait for the upload. Requests to the server that name the picture wait for it. */
  inBackground?: true;
}

/** Stores a picture that a run needs, such as a mask, so that the run can be repeated later. Returns its id. */
export async function storePicture(picture: Blob, use: PictureUse): Promise<string> {
  return (await savePicture(picture, use)).assetId;
}

export async function savePicture(
  picture: Blob,
  { boardId, feature, inBackground }: PictureUse,
): Promise<AssetSaveAnswer> {
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) throw codedError('not_authenticated');
  const bytes = new Uint8Array(await picture.arrayBuffer());
  return invokeMain('asset:save', {
    expectedUserId,
    base64Data: bytes.toBase64(),
    mimeType: imageTypeOf(bytes, picture.type),
    draftReferenceMarker: draftMarkerOf(boardId, feature),
    remoteUpload: inBackground ? 'background' : null,
  });
}

/** For a new picture that did not get its place on a board, so that the server need not keep it. */
export async function discardPicture({ assetId, assetObjectId, createdRemoteAsset }: AssetSaveAnswer): Promise<void> {
  if (!assetObjectId || !createdRemoteAsset) return;
  try {
    const answer = await invokeMain('asset:schedule-aborted-board-import-assets', {
      assets: [{ assetId, assetObjectId }],
    });
    if (!answer.ok) throw codedError(answer.reason ?? 'asset_cleanup_failed');
  } catch (error) {
    console.warn('[ai] an unused picture could not be discarded:', messageOf(error));
  }
}
