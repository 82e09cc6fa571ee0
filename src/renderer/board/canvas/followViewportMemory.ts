import { overlaps } from '../../../shared/board/geometry/rects.ts';
import { currentAccount } from '../../bridge/index.ts';
import { fitMainContent } from '../actions/viewActions.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';
import type { BoardCanvasCore } from './canvas.ts';
import type { Viewport } from './viewportControl.ts';
import { rememberBoardViewports, restoreBoardViewport, setBoardViewport } from './viewportMemory.ts';

/** Restores the saved scroll position of the board and saves it when it changes. */
export function followViewportMemory(canvas: BoardCanvasCore): () => void {
  const { viewId, viewport, state, fillsWindow } = canvas;
  const scope = currentAccount().userId ?? undefined;
  let isShown = true;
  let hasMoved = false;

  const showsAnyNodeAt = ({ x, y, zoom }: Viewport) => {
    const { width, height } = viewport.size();
    const seen = { x: -x / zoom, y: -y / zoom, width: width / zoom, height: height / zoom };
    const drawn = canvas.content().flowStrokes.map(strokeBounds);
    return [...state.getState().scene.items, ...drawn].some((item) => overlaps(item, seen));
  };
  const remember = () => {
    if (hasMoved) rememberBoardViewports([[viewId, viewport.get()]], scope);
  };

  restoreBoardViewport({
    boardId: viewId,
    setViewport: viewport.set,
    canvas: {
      showsAnyNodeAt,
      fitBoard: ({ padding, ...options }) => fitMainContent(canvas, fillsWindow ? options : { ...options, padding }),
    },
    ...(scope && { scope }),
    isWanted: () => isShown,
  });
  const releases = [
    viewport.subscribe(() => {
      hasMoved = true;
      setBoardViewport(viewId, viewport.get());
    }),
    state.subscribe(({ isMoving }, before) => {
      if (before.isMoving && !isMoving) remember();
    }),
  ];
  return () => {
    isShown = false;
    remember();
    for (const release of releases) release();
  };
}
