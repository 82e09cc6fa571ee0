/** Pointer and wheel input that no tool handles: panning, zooming, opening nodes, and context menus. */
import { flushSync } from 'react-dom';
import { containsPoint } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import { hitAt, nodeAt } from '../gestures/hitTest.ts';
import { addNode } from '../gestures/placeGesture.ts';
import { isTouch } from '../gestures/touch.ts';
import { openNode } from '../nodes/openNode.ts';
import { selectWordAt } from '../text/richTextEditing.ts';
import { newText } from '../tools/newNodes.ts';
import { applyWheelViewport } from './applyWheelViewport.ts';
import { type BoardCanvasCore, SELECT_TOOL } from './canvas.ts';
import { selectionBounds } from './selection.ts';

export function followWheelAndMenu(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const ending = new AbortController();
  const { signal } = ending;

  function turnWheel(event: WheelEvent): void {
    const control = event.target instanceof Element ? event.target.closest('[data-own-pointer]') : null;
    // Panels scroll their own content. Controls inside a node, such as its text editor, move with the board.
    if (control && !control.closest('.react-flow__node')) return;
    const { get, set } = canvas.viewport;
    applyWheelViewport(event, { getViewport: get, setViewport: set });
  }

  function openMenu(event: MouseEvent): void {
    if (event.target instanceof Element && event.target.closest('[data-own-pointer]')) return;
    event.preventDefault();
    // A long press on an item selects it, together with the others.
    if (
      isByFinger(event) &&
      hitAt(canvas, canvas.viewport.toBoard({ x: event.clientX, y: event.clientY }), event.target)
    )
      return;
    // The menu and the next keys are for what was clicked, and not for a text that is still open. Rendering at once also
    // removes a new text that was left empty. A new shape goes on waiting for its text.
    if (!canvas.state.getState().awaitingText) flushSync(() => canvas.editText(null));
    const place = isByKey(event) ? middleOfSelection(canvas) : { x: event.clientX, y: event.clientY };
    if (!isByKey(event)) selectForMenu(canvas, canvas.viewport.toBoard(place), event.target);
    const { nodes, edges, strokes } = canvas.state.getState().selection;
    canvas.showMenu(nodes.size + edges.size + strokes.size > 0 ? 'contextMenu' : 'canvasMenu', place);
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

/**
 * Selects the node under the pointer for the context menu. A click between selected nodes, or inside a selected frame,
 * keeps the selection.
 */
function selectForMenu(canvas: BoardCanvasCore, point: Point, target: EventTarget | null): void {
  const { scene, selection } = canvas.state.getState();
  const hit = hitAt(canvas, point, target);
  if (!hit) {
    const bounds = selectionBounds(scene, canvas.content().flowStrokes, selection);
    if (!bounds || !containsPoint(bounds, point)) canvas.select({});
  } else if (!selection[hit.kind].has(hit.id)) {
    canvas.select({ [hit.kind]: [hit.id] });
  } else if (hit.item && selection.nodes.size === 1) {
    canvas.features.viewOf(hit.item.node).pressForMenu?.(canvas, hit.item, point);
  }
}

/**
 * With the select tool, a double click opens a node. On an empty part of the board it creates a text. Guests who can only
 * view the board have the hand tool instead.
 */
export function followDoubleClick(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const open = ({ target, clientX, clientY }: MouseEvent) => {
    const { scene, selection, tool } = canvas.state.getState();
    const isViewing = tool === 'hand' && !canvas.isEditable();
    if (!(tool === SELECT_TOOL || isViewing) || (target instanceof Element && target.closest('[data-own-pointer]')))
      return;
    const point: Point = canvas.viewport.toBoard({ x: clientX, y: clientY });
    const item = nodeAt(scene, point, canvas.viewport.get());
    const isOnLine = selection.edges.size + selection.strokes.size > 0;
    if (item) {
      if (tool === SELECT_TOOL && !selection.nodes.has(item.id)) canvas.select({ nodes: [item.id] });
      // Select the word at once: until then the whole text is selected, and the next letter would replace it.
      flushSync(() => openNode(canvas, item));
      if (canvas.state.getState().editing === item.id) selectWordAt(clientX, clientY);
    } else if (canvas.isEditable() && !isOnLine) addNode(canvas, newText(point).node, { editsText: true });
  };
  element.addEventListener('dblclick', open);
  return () => element.removeEventListener('dblclick', open);
}

/**
 * The menu key reports no useful pointer position. A Ctrl click on a Mac and a long press have one, so they don't
 * count.
 */
function isByKey(event: MouseEvent): boolean {
  return event.button !== 2 && !event.ctrlKey && !isByFinger(event);
}

const isByFinger = (event: MouseEvent) => event instanceof PointerEvent && isTouch(event);

function middleOfSelection({ state, viewport, content }: BoardCanvasCore): Point {
  const { scene, selection } = state.getState();
  const { x, y, width, height } = selectionBounds(scene, content().flowStrokes, selection) ?? viewport.visible();
  return viewport.toWindow({ x: x + width / 2, y: y + height / 2 });
}

/** Resets the pointer state when the pointer is released outside the window, where no tool gets the event. */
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
