import { useEffect, useRef, useState } from 'react';
import { createPermits } from '../../../shared/async/permits.ts';
import { createPromiseCache, invokeMain } from '../../bridge/index.ts';

const AT_ONCE = 8;
const MOST_KEPT = 800;
/** Waits before loading, so that fast scrolling doesn't request thumbnails that are never seen. */
const LOOK_AFTER_MS = 60;

const permits = createPermits(AT_ONCE);
const thumbnails = createPromiseCache<string>({ maxEntries: MOST_KEPT });

export function useThumbnail(itemId: string): string | null | undefined {
  return usePictureAddress(itemId, async () => {
    const file = await invokeMain('library:read-thumb', itemId);
    // A data URL is freed automatically. An object URL would have to be revoked.
    return file.success && file.buffer ? `data:image/png;base64,${file.buffer.toBase64()}` : null;
  });
}

/**
 * Returns undefined while the thumbnail is loading, and null for an item without one. `key` must be unique in the
 * window.
 */
export function usePictureAddress(key: string, read: () => Promise<string | null>): string | null | undefined {
  const [loaded, setLoaded] = useState<string | null>();
  const newest = useRef(read);
  newest.current = read;
  useEffect(() => {
    let isShown = true;
    const load = async () => {
      const reading = thumbnails.resolve(key, () => permits.run(newest.current));
      const address = await reading.catch(() => null);
      if (isShown) setLoaded(address);
    };
    const timer = setTimeout(load, LOOK_AFTER_MS);
    // Pictures that could not be downloaded are not cached, so this loads only those again.
    addEventListener('online', load);
    return () => {
      isShown = false;
      clearTimeout(timer);
      removeEventListener('online', load);
    };
  }, [key]);
  return loaded;
}
