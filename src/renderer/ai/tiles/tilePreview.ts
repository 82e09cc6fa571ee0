/** Draws the preview of a tile pattern: quickly while the settings change, and then exactly as the result will be. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import type { TileDrawing, TileTasks } from './tileWorker.ts';

const openWorker = () =>
  createWorkerClient<TileTasks>(() => new Worker(new URL('./tileWorker.ts', import.meta.url), { type: 'module' }));

/** Two workers, because a change must not wait until the last full-size picture is finished. */
const sketches = openWorker();
const finished = openWorker();

const SKETCH_SIDE = 1024;
const PAUSE_MS = 350;

export type TileRequest = Pick<TileDrawing, 'texture' | 'settings'>;
export type PreviewRequest = Omit<TileTasks['draw']['argument'], 'side'>;

export interface TilePreview {
  show(request: PreviewRequest): void;
  stop(): void;
}

export interface TilePreviewOptions {
  onPicture: (picture: ImageBitmap) => void;
  onFailure: () => void;
  /** `isFinal` is for the full-size picture. */
  draw?: (drawing: TileTasks['draw']['argument'], isFinal: boolean) => Promise<ImageBitmap>;
  pauseMs?: number;
}

export function createTilePreview(options: TilePreviewOptions): TilePreview {
  const { onPicture, onFailure, draw = drawBeside, pauseMs = PAUSE_MS } = options;
  let wanted: PreviewRequest | null = null;
  let latest: PreviewRequest | null = null;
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
    if (request) pause = setTimeout(() => void drawOnce(request, true), pauseMs);
  }

  async function drawOnce(request: PreviewRequest, isFinal: boolean): Promise<void> {
    const { outputSize } = request.settings;
    try {
      const picture = await draw({ ...request, side: isFinal ? outputSize : SKETCH_SIDE }, isFinal);
      // A sketch is shown even if newer settings wait: the preview would stand still during a long drag.
      if (latest && (!isFinal || latest === request)) onPicture(picture);
      else picture.close();
    } catch (error) {
      console.warn('[tiles] the preview could not be drawn:', messageOf(error));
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

function drawBeside(drawing: TileTasks['draw']['argument'], isFinal: boolean): Promise<ImageBitmap> {
  return (isFinal ? finished : sketches).run('draw', drawing);
}

/** The result as a PNG, the same pixels as the preview after a moment. */
export function encodeTiles(request: TileRequest): Promise<string> {
  return finished.run('encode', { ...request, side: request.settings.outputSize });
}
