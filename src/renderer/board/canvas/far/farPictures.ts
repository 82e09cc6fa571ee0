/** Small pictures for the far view and as the first look of a picture whose own size is still on its way. */
import { type BoardAssets, SMALLEST_PICTURE } from '../../assets/boardAssets.ts';

const AT_ONCE = 6;
/** Whoever listens draws a whole board anew. */
const TOLD_EVERY_MS = 200;
const ASK_AGAIN_MS = 30_000;
export const ARRIVING_AGAIN_MS = 1_000;
/** Previews of slides are no assets: their cards name them by address. */
const ADDRESS = /^[a-z][\w+.-]*:\/\//;

export function createFarPictures(assets: Pick<BoardAssets, 'loadAsset' | 'isArriving' | 'discardPreview'>) {
  const pictures = new Map<string, ImageBitmap | null>();
  const waiting: string[] = [];
  const listeners = new Set<() => void>();
  let loading = 0;
  let told = false;

  async function load(assetId: string): Promise<ImageBitmap | null> {
    const address = ADDRESS.test(assetId) ? assetId : await assets.loadAsset(assetId, SMALLEST_PICTURE);
    if (!address) return null;
    // Decoded beside the page, so these need not wait in the queue of the large ones. What the store gives may be
    // larger than it was asked for, and a board keeps hundreds of these.
    const picture = await (await fetch(address)).blob();
    try {
      return await createImageBitmap(picture, { resizeWidth: SMALLEST_PICTURE, resizeQuality: 'medium' });
    } catch (error) {
      assets.discardPreview?.(assetId);
      throw error;
    }
  }

  function loadNext(): void {
    while (loading < AT_ONCE) {
      const assetId = waiting.pop();
      if (assetId === undefined) return;
      loading += 1;
      void load(assetId)
        .catch(() => null)
        .then((picture) => {
          pictures.set(assetId, picture);
          const again = assets.isArriving?.(assetId) ? ARRIVING_AGAIN_MS : ASK_AGAIN_MS;
          if (!picture) setTimeout(forgetMissing, again, assetId);
          loading -= 1;
          loadNext();
          tell();
        });
    }
  }

  /** Another computer may still be on its way to store it. */
  function forgetMissing(assetId: string): void {
    if (pictures.get(assetId) === null) pictures.delete(assetId);
  }

  /** Once for all that came in the same moment. */
  function tell(): void {
    if (told) return;
    told = true;
    setTimeout(() => {
      told = false;
      for (const listener of [...listeners]) listener();
    }, TOLD_EVERY_MS);
  }

  return {
    get(assetId: string): ImageBitmap | null {
      const picture = pictures.get(assetId);
      if (picture !== undefined) return picture;
      pictures.set(assetId, null);
      waiting.push(assetId);
      loadNext();
      return null;
    },
    /** For a picture that was here before it was stored. */
    put(assetId: string, picture: ImageBitmap): void {
      pictures.get(assetId)?.close();
      pictures.set(assetId, picture);
    },
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose(): void {
      waiting.length = 0;
      for (const picture of pictures.values()) picture?.close();
      pictures.clear();
    },
  };
}
