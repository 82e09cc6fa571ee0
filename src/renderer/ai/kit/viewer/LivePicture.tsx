/**
 * Shows a picture that depends on its settings, for `PictureViewer`. While the settings change, it shows small
 * previews. Shortly afterwards, the final picture replaces them.
 */
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { loadImage } from '../../board/pictureFacts.ts';

const PAUSE_MS = 400;

/** Both functions draw in a worker, and must stay the same between renders. */
export interface PictureDrawing<Request> {
  sketch: (request: Request) => Promise<ImageBitmap>;
  /** Returns a file, because browsers decode files in the background, while a large bitmap would block the page. */
  finish: (request: Request) => Promise<Blob>;
}

interface LivePictureProps<Request> {
  /** Plain data. Equal requests are only drawn once. */
  request: Request;
  drawing: PictureDrawing<Request>;
  label: string;
  onFailure: () => void;
}

export function LivePicture<Request>({ request, drawing, label, onFailure }: LivePictureProps<Request>) {
  const surface = useRef<HTMLCanvasElement>(null);
  const [finished, setFinished] = useState<{ key: string; address: string } | null>(null);
  const preview = useRef<LivePreview<Request> | null>(null);
  const fail = useRef(onFailure);
  useEffect(() => {
    fail.current = onFailure;
  });
  useEffect(() => {
    const opened = createLivePreview(drawing, {
      onSketch: (picture) => (surface.current ? showPicture(surface.current, picture) : picture.close()),
      onFinished: (key, address) => setFinished({ key, address }),
      onFailure: () => fail.current(),
    });
    preview.current = opened;
    return opened.stop;
  }, [drawing]);
  useEffect(() => (finished ? () => URL.revokeObjectURL(finished.address) : undefined), [finished]);

  const key = JSON.stringify(request);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `request` is a new object on every render, while `key` only changes with its content
  useEffect(() => preview.current?.show(request, key), [drawing, key]);
  const address = finished?.key === key ? finished.address : null;
  return (
    <>
      <canvas
        ref={surface}
        data-loading
        {...(address ? { 'aria-hidden': true } : { role: 'img', 'aria-label': label })}
      />
      {address && <img src={address} alt={label} draggable={false} decoding="async" />}
    </>
  );
}

/** Transfers the pixels instead of copying them, which would make the sliders lag. */
function showPicture(surface: HTMLCanvasElement, picture: ImageBitmap): void {
  const { width, height } = picture;
  if (surface.width !== width || surface.height !== height) Object.assign(surface, { width, height });
  surface.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
  delete surface.dataset.loading;
}

interface Wanted<Request> {
  request: Request;
  key: string;
}

interface LivePreview<Request> {
  show(request: Request, key: string): void;
  stop(): void;
}

interface Listeners {
  onSketch: (picture: ImageBitmap) => void;
  onFinished: (key: string, address: string) => void;
  onFailure: () => void;
}

function createLivePreview<Request>(
  { sketch, finish }: PictureDrawing<Request>,
  { onSketch, onFinished, onFailure }: Listeners,
): LivePreview<Request> {
  let next: Wanted<Request> | null = null;
  let latest: Wanted<Request> | null = null;
  let isDrawing = false;
  let pause: ReturnType<typeof setTimeout> | undefined;

  /** Skips settings that were replaced by newer ones. */
  async function follow(): Promise<void> {
    isDrawing = true;
    while (next) {
      const wanted = next;
      next = null;
      await attempt(wanted, async () => {
        const picture = await sketch(wanted.request);
        // The preview is shown even if newer settings are waiting. Otherwise, it would not change during a long drag.
        if (latest) onSketch(picture);
        else picture.close();
      });
    }
    isDrawing = false;
    const wanted = latest;
    clearTimeout(pause);
    if (wanted) pause = setTimeout(() => void attempt(wanted, () => complete(wanted)), PAUSE_MS);
  }

  async function complete(wanted: Wanted<Request>): Promise<void> {
    const address = URL.createObjectURL(await finish(wanted.request));
    // The picture is decoded before it is shown, because it would flicker otherwise.
    await loadImage(address);
    if (latest === wanted) onFinished(wanted.key, address);
    else URL.revokeObjectURL(address);
  }

  async function attempt(wanted: Wanted<Request>, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      console.warn('[ai] a preview could not be drawn:', messageOf(error));
      if (latest === wanted) onFailure();
    }
  }

  return {
    show(request, key) {
      next = { request, key };
      latest = next;
      clearTimeout(pause);
      if (!isDrawing) void follow();
    },
    stop() {
      next = null;
      latest = null;
      clearTimeout(pause);
    },
  };
}
