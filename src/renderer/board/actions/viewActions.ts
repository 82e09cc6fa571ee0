/** Zoom and navigation actions. They also work on read-only boards. */
import { unionOf } from '../../../shared/board/geometry/rects.ts';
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

function zoomBy({ viewport }: BoardCanvasCore, factor: number): void {
  viewport.zoomTo(viewport.get().zoom * factor, motion());
}

function motion(): { duration: number } {
  return { duration: matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : DURATION };
}
