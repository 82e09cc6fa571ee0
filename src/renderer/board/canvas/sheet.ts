/**
 * A picture that is drawn now and then and pushed about at every frame. It is drawn beside the page and handed over
 * whole: a canvas that holds a drawing context copies itself into every frame in which anything moves.
 */
import type { Size } from '../../../shared/board/model.ts';

export interface Sheet {
  /** An empty surface of this size, in pixels. */
  begin(size: Size): OffscreenCanvasRenderingContext2D;
  /** Shows what was drawn since. */
  show(): void;
}

export function createSheet(element: HTMLCanvasElement): Sheet {
  const shown = element.getContext('bitmaprenderer');
  const surface = new OffscreenCanvas(1, 1);
  const context = surface.getContext('2d');
  if (!shown || !context) throw new Error('This window cannot draw');
  return {
    begin({ width, height }) {
      // Setting a size empties the surface and forgets its state, also when it stays the same.
      surface.width = Math.max(1, Math.ceil(width));
      surface.height = Math.max(1, Math.ceil(height));
      return context;
    },
    show: () => shown.transferFromImageBitmap(surface.transferToImageBitmap()),
  };
}
