import { imageTypeOf } from '../../../shared/assets/imageSignatures.ts';
import type { AssetSaveAnswer } from '../../../shared/channels/asset.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { withinStorageLimit } from '../../board/nodes/picture/withinStorageLimit.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { commonFailureOf } from '../../platform/errors/commonFailures.ts';
import { draftMarkerOf } from '../../project/pictures/draftMarker.ts';
import { FAILURES } from './failures.ts';

export interface PictureUse {
  /** The board that the run is for. The server of a team only reads pictures in the team's storage. */
  boardId: ProjectId | null;
  /** The tool that needs the picture, for the server's records. */
  feature: string;
  /** If true, the function doesn't wait for the upload. Requests that refer to the picture will wait for it. */
  inBackground?: true;
}

/** Stores a picture that a run needs, such as a mask, so that the run can be repeated later. Returns its id. */
export async function storePicture(picture: Blob, use: PictureUse): Promise<string> {
  const saved = await savePicture(picture, use).catch((cause) => {
    // Uploads fail with many codes. Without a common one, the user would read that the picture itself is broken.
    const isKnown = Object.hasOwn(FAILURES, messageOf(cause)) || commonFailureOf(cause);
    throw isKnown ? cause : codedError('picture_not_uploaded', { cause });
  });
  return saved.assetId;
}

export async function savePicture(
  picture: Blob,
  { boardId, feature, inBackground }: PictureUse,
): Promise<AssetSaveAnswer> {
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) throw codedError('not_authenticated');
  const file = await withinStorageLimit(picture);
  const bytes = new Uint8Array(await file.arrayBuffer());
  return invokeMain('asset:save', {
    expectedUserId,
    base64Data: bytes.toBase64(),
    mimeType: imageTypeOf(bytes, file.type),
    draftReferenceMarker: draftMarkerOf(boardId, feature),
    remoteUpload: inBackground ? 'background' : null,
  });
}

/** Call this if a new picture could not be added to a board, so that the server can delete it. */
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
