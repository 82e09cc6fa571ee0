/** Creates the poster of a video. Boards show it while the video isn't playing. */

import type { RendererJob } from '../../../shared/channels/job.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { firstFrame } from '../../project/pictures/firstFrame.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { storePicture } from '../run/storePicture.ts';

/** If the video can't be read, the source picture is used as the poster. */
export async function depictVideo(job: RendererJob): Promise<string | null> {
  const { resultAssetId, assetId, boardId, sourceAssetId } = job;
  try {
    return await storePoster(resultAssetId ?? assetId, boardId);
  } catch (error) {
    console.warn('[ai] a video has no poster of its own:', messageOf(error));
    return sourceAssetId;
  }
}

/** Returns the id of the stored picture. `boardId` is the board that will show the video. */
export async function storePoster(videoId: string | null | undefined, boardId: ProjectId | null): Promise<string> {
  const address = videoId && (await assetsOfBoard(boardId).mediaAddress?.(videoId));
  if (!address) throw codedError('video_missing');
  return storePicture(await firstFrame(address), { boardId, feature: 'video' });
}
