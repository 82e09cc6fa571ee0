const SIDE = 256;

type Media = HTMLImageElement | HTMLVideoElement | HTMLCanvasElement;

/** Returns a thumbnail whose longer side has 256 pixels, or null if the media has no size yet. */
export function captureMediaThumbnail(media: Media): HTMLCanvasElement | null {
  const { width, height } = sizeOf(media);
  if (!width || !height) return null;
  const scale = Math.min(SIDE / width, SIDE / height);
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  canvas.getContext('2d')?.drawImage(media, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** Returns a PNG, or null if the picture can't be read. The item is then saved without a thumbnail. */
export async function thumbnailOf(address: string): Promise<Uint8Array | null> {
  const image = new Image();
  image.src = address;
  try {
    await image.decode();
    const canvas = captureMediaThumbnail(image);
    const blob = await new Promise<Blob | null>((resolve) => (canvas ? canvas.toBlob(resolve) : resolve(null)));
    return blob && new Uint8Array(await blob.arrayBuffer());
  } catch {
    return null;
  }
}

function sizeOf(media: Media): { width: number; height: number } {
  if (media instanceof HTMLVideoElement && media.videoWidth) {
    return { width: media.videoWidth, height: media.videoHeight };
  }
  if (media instanceof HTMLImageElement && media.naturalWidth) {
    return { width: media.naturalWidth, height: media.naturalHeight };
  }
  return media;
}
