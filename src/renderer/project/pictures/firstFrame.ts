import { codedError } from '../../../shared/errors/codedError.ts';

const PATIENCE_MS = 30_000;

/** Returns the first frame of a video as a JPEG. Throws if this program can't play the video. */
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
