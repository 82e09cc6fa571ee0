/** Zoom and navigation actions. They also work on read-only boards. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { TextKey } from '../../locales/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { selectionBounds } from '../canvas/selection.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';

export interface ViewAction {
  id: string;
  label: TextKey;
  shortcut: string;
  run: (canvas: BoardCanvasCore) => void;
}

const ZOOM_STEP = 1.25;
const DURATION = 160;
/** The smallest zoom of a board that has just been opened. Texts would be unreadable below it. */
const MIN_FIRST_ZOOM = 0.1;

export const VIEW_ACTIONS: readonly ViewAction[] = [
  { id: 'zoomIn', label: 'canvas:zoom.in', shortcut: 'Mod++', run: (canvas) => zoomBy(canvas, ZOOM_STEP) },
  { id: 'zoomOut', label: 'canvas:zoom.out', shortcut: 'Mod+-', run: (canvas) => zoomBy(canvas, 1 / ZOOM_STEP) },
  {
    id: 'zoomWhole',
    label: 'canvas:zoom.whole',
    shortcut: 'Mod+0',
    run: ({ viewport }) => viewport.zoomTo(1, motion()),
  },
  { id: 'zoomFit', label: 'canvas:zoom.fit', shortcut: 'Shift+1', run: (canvas) => fitBoard(canvas, motion()) },
  {
    id: 'zoomSelection',
    label: 'canvas:zoom.selection',
    shortcut: 'Shift+2',
    run: (canvas) => {
      const { scene, selection } = canvas.state.getState();
      const bounds = selectionBounds(scene, canvas.content().flowStrokes, selection);
      if (bounds) canvas.viewport.fit(bounds, { maxZoom: 2, padding: 0.3, ...motion() });
    },
  },
];

/** Fits all content into the window. An empty board is centered on its origin. */
export function fitBoard(
  canvas: BoardCanvasCore,
  options: Parameters<BoardCanvasCore['viewport']['fit']>[1] = {},
): void {
  const { scene } = canvas.state.getState();
  const bounds = unionOf([...scene.items, ...canvas.content().flowStrokes.map(strokeBounds)]);
  const { width, height } = canvas.viewport.size();
  if (bounds) canvas.viewport.fit(bounds, options);
  else canvas.viewport.set({ x: width / 2, y: height / 2, zoom: 1 }, options);
}

/** The same for a board that has just been opened, but without items that are so far away that the others look like dots. */
export function fitMainContent(canvas: BoardCanvasCore, options: Parameters<typeof fitBoard>[1] = {}): void {
  const items = [...canvas.state.getState().scene.items, ...canvas.content().flowStrokes.map(strokeBounds)];
  const { width, height } = canvas.viewport.size();
  const fits = (area: Rect) => area.width * MIN_FIRST_ZOOM <= width && area.height * MIN_FIRST_ZOOM <= height;
  const middle = { x: medianOf(items.map(({ x }) => x)), y: medianOf(items.map(({ y }) => y)) };
  const distanceOf = ({ x, y }: Rect) => Math.hypot(x - middle.x, y - middle.y);
  let main: Rect | null = null;
  for (const item of items.toSorted((a, b) => distanceOf(a) - distanceOf(b))) {
    const next = unionOf(main ? [main, item] : [item]);
    if (main && next && !fits(next)) break;
    main = next;
  }
  if (main) canvas.viewport.fit(main, options);
  else fitBoard(canvas, options);
}

function medianOf(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}

function zoomBy({ viewport }: BoardCanvasCore, factor: number): void {
  viewport.zoomTo(viewport.get().zoom * factor, motion());
}

function motion(): { duration: number } {
  return { duration: matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : DURATION };
}
