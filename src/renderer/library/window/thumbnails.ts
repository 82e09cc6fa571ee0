import { useEffect, useRef, useState } from 'react';
import { createPermits } from '../../../shared/async/permits.ts';
import { createPromiseCache, invokeMain } from '../../bridge/index.ts';

const AT_ONCE = 8;
const MOST_KEPT = 800;
/** A list that flies by asks for no pictures. */
const LOOK_AFTER_MS = 60;

const permits = createPermits(AT_ONCE);
const thumbnails = createPromiseCache<string>({ maxEntries: MOST_KEPT });

export function useThumbnail(itemId: string): string | null | undefined {
  return usePictureAddress(itemId, async () => {
    const file = await invokeMain('library:read-thumb', itemId);
    // As text, which goes with its last reader; an object address would have to be given back.
    return file.success && file.buffer ? `data:image/png;base64,${file.buffer.toBase64()}` : null;
  });
}

/** Undefined until it is known; null for an item without a picture. `key` names the picture among all of the window. */
export function usePictureAddress(key: string, read: () => Promise<string | null>): string | null | undefined {
  const [loaded, setLoaded] = useState<string | null>();
  const newest = useRef(read);
  newest.current = read;
  useEffect(() => {
    let isShown = true;
    const timer = setTimeout(async () => {
      const reading = thumbnails.resolve(key, () => permits.run(newest.current));
      const address = await reading.catch(() => null);
      if (isShown) setLoaded(address);
    }, LOOK_AFTER_MS);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [key]);
  return loaded;
}
