import { codedError } from '../../../shared/errors/codedError.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { draftMarkerOf } from './teamScope.ts';

export interface PictureUse {
  /** The board that the run is for. A team's server only reads pictures in the team's store. */
  boardId: string | null;
  /** The tool, for the record of what the picture is kept for. */
  feature: string;
}

/** Stores a picture that a run needs, such as a mask, so that the run can be repeated later. Returns its id. */
export async function storePicture(picture: Blob, { boardId, feature }: PictureUse): Promise<string> {
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) throw codedError('not_authenticated');
  const saved = await invokeMain('asset:save', {
    expectedUserId,
    base64Data: new Uint8Array(await picture.arrayBuffer()).toBase64(),
    mimeType: picture.type || 'image/png',
    draftReferenceMarker: draftMarkerOf(boardId, feature),
  });
  return saved.assetId;
}
