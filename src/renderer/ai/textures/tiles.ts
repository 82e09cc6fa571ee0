/** Lays a texture side by side, as it will lie on a floor or a wall. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { codedError } from '../../../shared/errors/codedError.ts';

export function drawTiles(surface: HTMLCanvasElement, picture: HTMLImageElement, part: Rect, across: number): void {
  const pen = surface.getContext('2d');
  if (!pen) throw codedError('texture_surface_unavailable');
  const width = surface.width / across;
  const height = (width * part.height) / part.width;
  pen.clearRect(0, 0, surface.width, surface.height);
  pen.imageSmoothingQuality = 'high';
  // Tiles meet on whole pixels, or hairlines would show between them.
  for (let top = 0; top < surface.height; top += height) {
    const [y, bottom] = [Math.round(top), Math.round(top + height)];
    for (let column = 0; column < across; column += 1) {
      const [x, right] = [Math.round(column * width), Math.round((column + 1) * width)];
      pen.drawImage(picture, part.x, part.y, part.width, part.height, x, y, right - x, bottom - y);
    }
  }
}
