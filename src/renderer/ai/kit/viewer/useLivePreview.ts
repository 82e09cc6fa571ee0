/** A preview that is drawn quickly while its settings change, and then exactly as the result will be. */
import { type RefObject, useEffect, useRef } from 'react';
import { messageOf } from '../../../../shared/errors/codedError.ts';

const PAUSE_MS = 350;

/** Draws in a worker. `isFinal` is false for quick sketches, which may be smaller. Must be the same for every render. */
export type DrawPreview<Request> = (request: Request, isFinal: boolean) => Promise<ImageBitmap>;

/** Returns the canvas that shows the preview. Requests are plain data; equal ones are drawn once. */
export function useLivePreview<Request>(
  request: Request | null,
  draw: DrawPreview<Request>,
  onFailure: () => void,
): RefObject<HTMLCanvasElement | null> {
  const surface = useRef<HTMLCanvasElement>(null);
  const preview = useRef<LivePreview<Request> | null>(null);
  const fail = useRef(onFailure);
  useEffect(() => {
    fail.current = onFailure;
  });
  useEffect(() => {
    const opened = createLivePreview({
      draw,
      onPicture: (picture) => (surface.current ? showPicture(surface.current, picture) : picture.close()),
      onFailure: () => fail.current(),
    });
    preview.current = opened;
    return opened.stop;
  }, [draw]);
  const key = JSON.stringify(request);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every render has a new request, which is mostly the same
  useEffect(() => {
    if (request) preview.current?.show(request);
  }, [draw, key]);
  return surface;
}

/** Moves the pixels instead of copying them, which would hold up the sliders. */
function showPicture(surface: HTMLCanvasElement, picture: ImageBitmap): void {
  const { width, height } = picture;
  if (surface.width !== width || surface.height !== height) Object.assign(surface, { width, height });
  surface.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
}

interface LivePreview<Request> {
  show(request: Request): void;
  stop(): void;
}

interface LivePreviewOptions<Request> {
  draw: DrawPreview<Request>;
  onPicture: (picture: ImageBitmap) => void;
  onFailure: () => void;
}

function createLivePreview<Request>({ draw, onPicture, onFailure }: LivePreviewOptions<Request>): LivePreview<Request> {
  let wanted: Request | null = null;
  let latest: Request | null = null;
  let isDrawing = false;
  let pause: ReturnType<typeof setTimeout> | undefined;

  /** Settings that were overtaken by newer ones are skipped. */
  async function follow(): Promise<void> {
    isDrawing = true;
    while (wanted) {
      const request = wanted;
      wanted = null;
      await drawOnce(request, false);
    }
    isDrawing = false;
    clearTimeout(pause);
    const request = latest;
    if (request) pause = setTimeout(() => void drawOnce(request, true), PAUSE_MS);
  }

  async function drawOnce(request: Request, isFinal: boolean): Promise<void> {
    try {
      const picture = await draw(request, isFinal);
      // A sketch is shown even if newer settings wait: the preview would stand still during a long drag.
      if (latest && (!isFinal || latest === request)) onPicture(picture);
      else picture.close();
    } catch (error) {
      console.warn('[ai] a preview could not be drawn:', messageOf(error));
      if (latest === request) onFailure();
    }
  }

  return {
    show(request) {
      wanted = request;
      latest = request;
      clearTimeout(pause);
      if (!isDrawing) void follow();
    },
    stop() {
      wanted = null;
      latest = null;
      clearTimeout(pause);
    },
  };
}
