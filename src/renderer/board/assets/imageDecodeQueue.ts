/** Decoding a large image blocks the page, so images are decoded one at a time, in the order of their priority. */

export interface DecodeWish {
  src: string;
  /** Lower numbers are decoded first. */
  priority: number;
  retries?: number;
  /** Returns false when the image is no longer needed. */
  isCurrent?: () => boolean;
}

interface Waiting extends Required<DecodeWish> {
  resolve: (image: HTMLImageElement | null) => void;
  reject: (error: Error) => void;
}

export interface DecodeQueueOptions {
  decode?: (src: string) => Promise<HTMLImageElement>;
  nextFrame?: (go: () => void) => void;
}

export function createImageDecodeQueue({ decode = decodeImage, nextFrame = onNextFrame }: DecodeQueueOptions = {}) {
  let queue: Waiting[] = [];
  let busy = false;

  function drainImageDecodeQueue(): void {
    if (busy || queue.length === 0) return;
    queue.sort((first, second) => first.priority - second.priority);
    const next = queue.findIndex(({ isCurrent }) => isCurrent());
    const dropped = queue.slice(0, next < 0 ? queue.length : next);
    const request = queue[next];
    queue = next < 0 ? [] : queue.slice(next + 1);
    for (const { resolve } of dropped) resolve(null);
    if (!request) return;
    busy = true;
    void decodeWithRetries(request).finally(() =>
      nextFrame(() => {
        busy = false;
        drainImageDecodeQueue();
      }),
    );
  }

  async function decodeWithRetries({ src, retries, resolve, reject }: Waiting): Promise<void> {
    for (let attempt = 0; attempt <= retries; attempt += 1) {
      try {
        return resolve(await decode(src));
      } catch {
        // Retry. The error of the last attempt is reported below.
      }
    }
    reject(new Error('decode failed'));
  }

  return {
    drainImageDecodeQueue,
    /** Resolves to null if the image was no longer needed when its turn came. */
    requestImage: ({ src, priority, retries = 1, isCurrent = () => true }: DecodeWish) =>
      new Promise<HTMLImageElement | null>((resolve, reject) => {
        queue.push({ src, priority, retries, isCurrent, resolve, reject });
        drainImageDecodeQueue();
      }),
  };
}

export const { drainImageDecodeQueue, requestImage } = createImageDecodeQueue();

async function decodeImage(src: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = src;
  await image.decode();
  return image;
}

/**
 * A hidden window gets no animation frames, so a timer is used there. Otherwise no image would load until the window is
 * visible again.
 */
function onNextFrame(go: () => void): void {
  if (document.hidden) setTimeout(go, 16);
  else requestAnimationFrame(go);
}
