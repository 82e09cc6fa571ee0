/** Decoding a large picture holds up the page, so pictures take turns: one at a time, the nearest first. */

export interface DecodeWish {
  src: string;
  /** Lower comes first. */
  priority: number;
  retries?: number;
  /** False once nobody waits for the picture any more. */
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
        // Asked for again; the last failure is told below.
      }
    }
    reject(new Error('decode failed'));
  }

  return {
    drainImageDecodeQueue,
    /** Null when the wish was no longer current at its turn. */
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

/** A hidden window draws no frames, yet its pictures should be there when it comes back. */
function onNextFrame(go: () => void): void {
  if (document.hidden) setTimeout(go, 16);
  else requestAnimationFrame(go);
}
