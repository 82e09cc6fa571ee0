/** Loads small previews for the far view. Image nodes show them too until the full image is loaded. */
import { type BoardAssets, SMALLEST_PICTURE } from '../../assets/boardAssets.ts';

const MAX_PARALLEL = 6;
/** Notifications are throttled because each one redraws the whole board. */
const NOTIFY_INTERVAL_MS = 200;
const RETRY_MS = 30_000;
export const UPLOADING_RETRY_MS = 1_000;

interface Waiting {
  assetId: string;
  /** The address of an image that isn't stored, but was drawn. */
  drawn?: string;
}

export function createFarPictures(assets: Pick<BoardAssets, 'loadAsset' | 'isArriving' | 'discardPreview'>) {
  const pictures = new Map<string, ImageBitmap | null>();
  const waiting: Waiting[] = [];
  const listeners = new Set<() => void>();
  let loading = 0;
  let isNotifyScheduled = false;

  async function load({ assetId, drawn }: Waiting): Promise<ImageBitmap | null> {
    const stored = () => (isOwnAddress(assetId) ? assetId : assets.loadAsset(assetId, SMALLEST_PICTURE));
    const address = drawn ?? (await stored());
    if (!address) return null;
    // `createImageBitmap` decodes off the main thread, so these need no place in the decode queue. The store may return
    // a larger image than requested, so it is resized: a board keeps hundreds of them in memory.
    const picture = await (await fetch(address)).blob();
    try {
      return await createImageBitmap(picture, { resizeWidth: SMALLEST_PICTURE, resizeQuality: 'medium' });
    } catch (error) {
      assets.discardPreview?.(assetId);
      throw error;
    }
  }

  function loadNext(): void {
    while (loading < MAX_PARALLEL) {
      const next = waiting.pop();
      if (next === undefined) return;
      const { assetId } = next;
      loading += 1;
      void load(next)
        .catch(() => null)
        .then((picture) => {
          pictures.set(assetId, picture);
          const again = assets.isArriving?.(assetId) ? UPLOADING_RETRY_MS : RETRY_MS;
          if (!picture) setTimeout(forgetMissing, again, assetId);
          loading -= 1;
          loadNext();
          scheduleNotify();
        });
    }
  }

  /** Forgets a failed load, so that it is retried: another computer may still be uploading the image. */
  function forgetMissing(assetId: string): void {
    if (pictures.get(assetId) === null) pictures.delete(assetId);
  }

  /** Notifies the listeners once for all images that were loaded in the meantime. */
  function scheduleNotify(): void {
    if (isNotifyScheduled) return;
    isNotifyScheduled = true;
    setTimeout(() => {
      isNotifyScheduled = false;
      for (const listener of [...listeners]) listener();
    }, NOTIFY_INTERVAL_MS);
  }

  return {
    /** `draw` returns the address of an image that isn't stored, or null if that failed. */
    get(assetId: string, draw?: () => Promise<string | null>): ImageBitmap | null {
      const picture = pictures.get(assetId);
      if (picture !== undefined) return picture;
      pictures.set(assetId, null);
      const enqueue = (next: Waiting) => {
        waiting.push(next);
        loadNext();
      };
      if (!draw) enqueue({ assetId });
      // Drawing takes seconds, in which the stored images must not wait.
      else
        void draw().then((drawn) => {
          if (drawn) enqueue({ assetId, drawn });
          else setTimeout(forgetMissing, RETRY_MS, assetId);
        });
      return null;
    },
    /** Adds the preview of an image that is not stored yet. */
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

/**
 * Previews of slides are not assets, so they have a URL of this program instead of an id. Other users can write any URL into
 * a node. It must not be requested: its server would learn who opens the board, and it could be a device in the local
 * network.
 */
function isOwnAddress(assetId: string): boolean {
  return assetId.includes('://') && URL.parse(assetId)?.origin === location.origin;
}
