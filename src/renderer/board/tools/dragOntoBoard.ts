/** Drags something from a panel onto the board and adds it under the pointer. */
import { type BoardCanvasCore, SELECT_TOOL } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { findCanvasDropTarget } from '../clipboard/readTransfer.ts';
import { followDragPointer } from '../gestures/followDragPointer.ts';
import { CLICK_DISTANCE } from '../gestures/gesture.ts';
import { addNode, type CreateNode } from '../gestures/placeGesture.ts';
import styles from './dragOntoBoard.module.css';

interface PulledThing {
  canvas: BoardCanvasCore;
  start: MouseEvent;
  /** The dragged element. A copy of it follows the pointer. */
  element: HTMLElement;
  create: CreateNode;
}

export function dragOntoBoard({ canvas, start, element, create }: PulledThing): void {
  let carried: HTMLElement | null = null;

  const stopFollowing = followDragPointer(start, (event) => {
    if (!(event instanceof MouseEvent)) return;
    const { clientX, clientY } = event;
    const isDrag = Math.hypot(clientX - start.clientX, clientY - start.clientY) > CLICK_DISTANCE;
    if (!carried && isDrag) {
      carried = element.cloneNode(true) as HTMLElement;
      carried.className = styles.carried ?? '';
      document.body.append(carried);
    }
    if (carried) carried.style.translate = `${clientX}px ${clientY}px`;
  });

  const ending = new AbortController();
  const { signal } = ending;
  const stop = () => {
    ending.abort();
    stopFollowing();
    carried?.remove();
  };
  const cancel = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    // The panel that the drag has started from would close with the same key.
    event.stopImmediatePropagation();
    stop();
  };
  const letGo = (event: MouseEvent) => {
    if (!carried) return stop();
    const target = findCanvasDropTarget(carried, event);
    stop();
    // A drop on a panel or toolbar over the board cancels the drag.
    if (!target || target.closest('[data-own-pointer]') || !canvas.isEditable()) return;
    const point = canvas.viewport.toBoard({ x: event.clientX, y: event.clientY });
    const { node } = create(point);
    const { width, height } = sizeOf(node);
    const position = { x: Math.round(point.x - width / 2), y: Math.round(point.y - height / 2) };
    addNode(canvas, { ...node, position });
    canvas.setTool(SELECT_TOOL);
  };
  addEventListener('mouseup', letGo, { signal });
  addEventListener('keydown', cancel, { signal, capture: true });
}
