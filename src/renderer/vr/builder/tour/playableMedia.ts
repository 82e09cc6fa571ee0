/** A file that takes longer counts as playable, because the import waits for the answer. */
const PATIENCE_MS = 10_000;

/**
 * Returns whether this browser can play the file. The extension doesn't tell: iPhones, for example, record videos in a
 * format that many browsers show as a black picture.
 */
export async function canPlay(file: Blob, kind: 'video' | 'audio'): Promise<boolean> {
  const player = document.createElement(kind);
  const url = URL.createObjectURL(file);
  try {
    return await new Promise<boolean>((resolve) => {
      // A video without a size has only a sound track that can be played.
      player.onloadedmetadata = () => resolve(!(player instanceof HTMLVideoElement) || player.videoWidth > 0);
      player.onerror = () => resolve(false);
      setTimeout(() => resolve(true), PATIENCE_MS);
      player.preload = 'metadata';
      player.src = url;
    });
  } finally {
    player.removeAttribute('src');
    URL.revokeObjectURL(url);
  }
}
