/** Two line grids: a fine one whose lines come and go with the zoom, and one of four times its gap. */
import type { Size } from '../../../shared/board/model.ts';
import type { Viewport } from './viewportControl.ts';

export interface GridColours {
  line: string;
  strong: string;
}

const GRIDS = [
  { id: 'board-grid-minor', every: 1, colour: 'line' },
  { id: 'board-grid-major', every: 4, colour: 'strong' },
] as const;

const MAJOR_EVERY = 4;
const GAP = 16;
const LINE_WIDTH = 1;
/** Between these the fine lines fade in; in window pixels. */
const FAINT = 10;
const CLEAR = 40;

/** The gap on the board, and the strength of the fine lines in per cent. */
export function gridAt(zoom: number): { gap: number; strength: number } {
  let gap = GAP;
  while (gap * zoom < FAINT) gap *= MAJOR_EVERY;
  while (gap * zoom >= FAINT * MAJOR_EVERY) gap /= MAJOR_EVERY;
  const strength = Math.round((100 * (gap * zoom - FAINT)) / (CLEAR - FAINT));
  return { gap, strength: Math.min(100, Math.max(0, strength)) };
}

export function drawGrids(
  context: CanvasRenderingContext2D,
  { x, y, zoom }: Viewport,
  { width, height }: Size,
  colours: GridColours,
): void {
  const { canvas } = context;
  if (canvas.width !== Math.ceil(width) || canvas.height !== Math.ceil(height)) {
    canvas.width = Math.ceil(width);
    canvas.height = Math.ceil(height);
  } else context.clearRect(0, 0, width, height);
  const { gap, strength } = gridAt(zoom);
  for (const { id, every, colour } of GRIDS) {
    const step = gap * zoom * every;
    context.globalAlpha = id === 'board-grid-minor' ? strength / 100 : 1;
    context.fillStyle = colours[colour];
    for (let left = ((x % step) + step) % step; left < width; left += step) {
      context.fillRect(Math.round(left), 0, LINE_WIDTH, height);
    }
    for (let top = ((y % step) + step) % step; top < height; top += step) {
      context.fillRect(0, Math.round(top), width, LINE_WIDTH);
    }
  }
}
