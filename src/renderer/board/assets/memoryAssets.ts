/** An in-memory image store for the board lab, the benchmark and tests. */
import type { BoardAssets, PictureSize, SavedImage } from './boardAssets.ts';

export interface MemoryAssets extends BoardAssets {
  /** Adds an image under a given asset id. */
  put(assetId: string, image: Blob): void;
}

export function createMemoryAssets(): MemoryAssets {
  const images = new Map<string, Blob>();
  /** The cache is keyed by the blob, so that an image with several asset ids is scaled only once. */
  const addresses = new WeakMap<Blob, Map<PictureSize, Promise<string>>>();

  async function smallerCopy(image: Blob, size: PictureSize): Promise<string> {
    const whole = await createImageBitmap(image);
    const scale = Math.min(1, size / Math.max(whole.width, whole.height));
    const width = Math.max(1, Math.round(whole.width * scale));
    const height = Math.max(1, Math.round(whole.height * scale));
    const surface = new OffscreenCanvas(width, height);
    surface.getContext('2d')?.drawImage(whole, 0, 0, width, height);
    whole.close();
    return URL.createObjectURL(await surface.convertToBlob({ type: 'image/webp', quality: 0.9 }));
  }

  return {
    put(assetId, image) {
      images.set(assetId, image);
    },
    async loadAsset(assetId, size) {
      const image = images.get(assetId);
      if (!image) return null;
      const copies = addresses.get(image) ?? new Map<PictureSize, Promise<string>>();
      addresses.set(image, copies);
      const address = copies.get(size) ?? smallerCopy(image, size);
      copies.set(size, address);
      return address;
    },
    async saveImage(image): Promise<SavedImage> {
      const assetId = await contentId(image);
      images.set(assetId, image);
      return { assetId, mimeType: image.type || 'image/png' };
    },
  };
}

/** Returns the SHA-256 hash of the content as the id, as the real asset store does. */
async function contentId(image: Blob): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await image.arrayBuffer());
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('');
}
