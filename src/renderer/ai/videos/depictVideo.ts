/** Creates the poster of a video from its first frame. Boards show it while the video isn't playing. */
import type { RendererJob } from '../../../shared/channels/job.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { storePicture } from '../run/storePicture.ts';

const PATIENCE_MS = 30_000;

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
export async function storePoster(videoId: string | null | undefined, boardId: string | null): Promise<string> {
  const address = videoId && (await assetsOfBoard(boardId).mediaAddress?.(videoId));
  if (!address) throw codedError('video_missing');
  return storePicture(await firstFrame(address), { boardId, feature: 'video' });
}

export async function firstFrame(address: string): Promise<Blob> {
  const video = document.createElement('video');
  video.muted = true;
  video.preload = 'auto';
  const loaded = Promise.withResolvers<void>();
  video.onloadeddata = () => loaded.resolve();
  video.onerror = () => loaded.reject(codedError('video_unreadable'));
  const timer = setTimeout(() => loaded.reject(codedError('video_timeout')), PATIENCE_MS);
  try {
    video.src = address;
    await loaded.promise;
    const surface = new OffscreenCanvas(video.videoWidth, video.videoHeight);
    surface.getContext('2d')?.drawImage(video, 0, 0);
    return await surface.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
  } finally {
    clearTimeout(timer);
    // Stops the download.
    video.removeAttribute('src');
    video.load();
  }
}
