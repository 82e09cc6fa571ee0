/** Presses and turns of the wheel that no tool takes: pushing and zooming the board, opening nodes, and the menus. */
import type { Point } from '../../../shared/board/model.ts';
import { nodeAt, strokeAt } from '../gestures/hitTest.ts';
import { openNode } from '../nodes/openNode.ts';
import { applyWheelViewport } from './applyWheelViewport.ts';
import type { BoardCanvasCore } from './canvas.ts';

export function followPress(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const ending = new AbortController();
  const { signal } = ending;

  function turnWheel(event: WheelEvent): void {
    if (event.target instanceof Element && event.target.closest('.nowheel, [data-own-pointer]')) return;
    const { get, set } = canvas.viewport;
    applyWheelViewport(event, { getViewport: get, setViewport: set });
  }

  function openMenu(event: MouseEvent): void {
    if (event.target instanceof Element && event.target.closest('[data-own-pointer]')) return;
    event.preventDefault();
    const { scene, selection } = canvas.state.getState();
    const place = { x: event.clientX, y: event.clientY };
    const point = canvas.viewport.toBoard(place);
    const item = nodeAt(scene, point, canvas.viewport.get());
    const stroke = item ? null : strokeAt(canvas.content().flowStrokes, point, canvas.viewport.get());
    if (item && !selection.nodes.has(item.id)) canvas.select({ nodes: [item.id] });
    if (stroke && !selection.strokes.has(stroke.id)) canvas.select({ strokes: [stroke.id] });
    canvas.showMenu(item || stroke ? 'contextMenu' : 'canvasMenu', place);
  }

  element.addEventListener('wheel', turnWheel, { signal, passive: false });
  element.addEventListener('contextmenu', openMenu, { signal });
  element.addEventListener(
    'pointerdown',
    ({ button }) => {
      if (button === 1) canvas.setMiddlePanning(true);
    },
    { signal, capture: true },
  );
  const releasePointer = resetTransientPointerState(canvas);
  return () => {
    ending.abort();
    releasePointer();
  };
}

/** A double press goes into a node; on the free board it begins a text. */
export function followOpening(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const open = ({ target, clientX, clientY }: MouseEvent) => {
    if (target instanceof Element && target.closest('[data-own-pointer]')) return;
    const point: Point = canvas.viewport.toBoard({ x: clientX, y: clientY });
    const item = nodeAt(canvas.state.getState().scene, point, canvas.viewport.get());
    if (item) openNode(canvas, item);
  };
  element.addEventListener('dblclick', open);
  return () => element.removeEventListener('dblclick', open);
}

/** A pointer can be let go outside the window, where no tool hears of it. */
export function resetTransientPointerState({
  clearBoardToolbarHideReasons,
  setMiddlePanning,
}: Pick<BoardCanvasCore, 'clearBoardToolbarHideReasons' | 'setMiddlePanning'>): () => void {
  const reset = () => {
    clearBoardToolbarHideReasons();
    setMiddlePanning(false);
  };
  const events = ['blur', 'mouseup', 'pointerup', 'pointercancel'] as const;
  for (const name of events) addEventListener(name, reset);
  return () => {
    for (const name of events) removeEventListener(name, reset);
  };
}
