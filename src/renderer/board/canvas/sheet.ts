/**
 * A canvas that is painted rarely but moved at every frame. It is painted offscreen and transferred as a bitmap,
 * because the browser copies a canvas with a 2D context at every frame in which anything moves.
 */
import type { Size } from '../../../shared/board/model.ts';

export interface Sheet {
  /** Returns an empty drawing context of the given size in pixels. */
  begin(size: Size): OffscreenCanvasRenderingContext2D;
  /** Shows what was drawn since `begin`. */
  show(): void;
}

export function createSheet(element: HTMLCanvasElement): Sheet {
  const shown = element.getContext('bitmaprenderer');
  const surface = new OffscreenCanvas(1, 1);
  const context = surface.getContext('2d');
  if (!shown || !context) throw new Error('This window cannot draw');
  return {
    begin({ width, height }) {
      // Setting the size clears the canvas and resets its context, even if the size stays the same.
      surface.width = Math.max(1, Math.ceil(width));
      surface.height = Math.max(1, Math.ceil(height));
      return context;
    },
    show: () => shown.transferFromImageBitmap(surface.transferToImageBitmap()),
  };
}
