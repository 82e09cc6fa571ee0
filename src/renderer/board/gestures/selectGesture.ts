/**
 * The select tool. A click selects an item; a drag moves the selection or draws a selection rectangle. On touch screens
 * a tap selects, a long press adds an item to the selection or removes it, and a drag pans the board unless it starts on
 * a selected item.
 */
import { contains, overlaps, type Rect, rectBetween } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { isInsideAny, isLocked } from '../canvas/selection.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';
import { type BeginGesture, CLICK_DISTANCE, type Gesture, isModified, type PointerKeys } from './gesture.ts';
import { frameAt, hitAt } from './hitTest.ts';
import { beginMove } from './moveGesture.ts';
import { beginPan, isTouch } from './touch.ts';

const LONG_PRESS_MS = 500;

export const beginSelect: BeginGesture = ({ canvas, point, event }) => {
  const { selection } = canvas.state.getState();
  const viewport = canvas.viewport.get();
  const { kind = 'nodes', id, item } = hitAt(canvas, point, event.target) ?? {};
  const isAdding = event.shiftKey || isModified(event);
  const wasSelected = id !== undefined && selection[kind].has(id);
  const isFinger = isTouch(event);

  if (id !== undefined && !wasSelected && !isFinger) select(canvas, kind, id, isAdding);
  canvas.pendingSelection.current = (wasSelected && !isAdding && item?.id) || null;
  let gesture: Gesture | null = null;
  let isLongPress = false;
  // Not the event `contextmenu`: some systems send it only after the finger was lifted, which has selected the item.
  const longPress =
    isFinger && id !== undefined
      ? setTimeout(() => {
          isLongPress = true;
          if (wasSelected) deselect(canvas, kind, id);
          else select(canvas, kind, id, true);
        }, LONG_PRESS_MS)
      : undefined;
  const canMove = id !== undefined && kind !== 'edges' && !(item && isLocked(item.node)) && (!isFinger || wasSelected);
  const beginElsewhere = () => {
    if (isFinger) return beginPan({ canvas, point, event });
    const frame = id === undefined && !isAdding ? selectedFrameAt(canvas, point) : null;
    return (frame && beginMove(canvas, point, frame.id)) ?? beginArea(canvas, point, isAdding ? selection : null);
  };

  return {
    get movesBoard() {
      return gesture?.movesBoard;
    },
    move(next, keys) {
      const pixels = Math.hypot(next.x - point.x, next.y - point.y) * viewport.zoom;
      if (isLongPress || (!gesture && pixels < CLICK_DISTANCE)) return;
      clearTimeout(longPress);
      gesture ??= wasSelected && item ? dragInside(canvas, item, point) : null;
      gesture ??= canMove ? beginMove(canvas, point, item?.id) : beginElsewhere();
      gesture?.move(next, keys);
    },
    end(keys) {
      clearTimeout(longPress);
      canvas.pendingSelection.current = null;
      if (isLongPress) return;
      if (gesture) gesture.end(keys);
      else if (id === undefined) selectFrameOrNothing(canvas, point, keys);
      else if (wasSelected && item && pressAgain(canvas, item, point, keys)) return;
      else if (wasSelected && isAdding) deselect(canvas, kind, id);
      else if (wasSelected || isFinger) select(canvas, kind, id, false);
    },
    cancel() {
      clearTimeout(longPress);
      canvas.pendingSelection.current = null;
      gesture?.cancel();
    },
  };
};

/** Passes a click on the only selected node to its view, for example to select a table cell. */
function pressAgain(canvas: BoardCanvasCore, item: SceneItem, point: Point, keys: PointerKeys): boolean {
  return isAlone(canvas) && (canvas.features.viewOf(item.node).press?.(canvas, item, point, keys) ?? false);
}

function dragInside(canvas: BoardCanvasCore, item: SceneItem, point: Point): Gesture | null {
  return isAlone(canvas) ? (canvas.features.viewOf(item.node).drag?.(canvas, item, point) ?? null) : null;
}

function isAlone(canvas: BoardCanvasCore): boolean {
  const { nodes, edges, strokes } = canvas.state.getState().selection;
  return nodes.size + edges.size + strokes.size === 1;
}

/**
 * Selects the nodes and strokes that touch the rectangle. Frames must be completely inside, because users often draw
 * the rectangle within a frame.
 */
function beginArea(canvas: BoardCanvasCore, start: Point, kept: Selection | null): Gesture {
  const before = canvas.state.getState().selection;
  return {
    move(point) {
      const area = rectBetween(start, point);
      canvas.setDraft({ area });
      const { nodes, strokes } = inArea(canvas, area);
      canvas.select({ nodes: [...(kept?.nodes ?? []), ...nodes], strokes: [...(kept?.strokes ?? []), ...strokes] });
    },
    end: () => canvas.setDraft(null),
    cancel() {
      canvas.setDraft(null);
      canvas.select(before);
    },
  };
}

function inArea(canvas: BoardCanvasCore, area: Rect): { nodes: string[]; strokes: string[] } {
  const { scene } = canvas.state.getState();
  const isIn = (rect: Rect, isFrame: boolean) => (isFrame ? contains(area, rect) : overlaps(area, rect));
  const nodes = scene.items.filter((item) => !isLocked(item.node) && isIn(item, item.node.type === 'frameNode'));
  const strokes = canvas.content().flowStrokes.filter((stroke) => overlaps(area, strokeBounds(stroke)));
  return { nodes: nodes.map(({ id }) => id), strokes: strokes.map(({ id }) => id) };
}

function select(canvas: BoardCanvasCore, kind: keyof Selection, id: string, isAdding: boolean): void {
  const { selection } = canvas.state.getState();
  canvas.select(isAdding ? { ...selection, [kind]: [...selection[kind], id] } : { [kind]: [id] });
}

function deselect(canvas: BoardCanvasCore, kind: keyof Selection, id: string): void {
  const { selection } = canvas.state.getState();
  canvas.select({ ...selection, [kind]: [...selection[kind]].filter((other) => other !== id) });
}

/** Returns the frame under the point if a drag moves it: it is selected, or lies in a selected frame. */
function selectedFrameAt(canvas: BoardCanvasCore, point: Point): SceneItem | null {
  const { scene, selection } = canvas.state.getState();
  const frame = frameAt(scene, point);
  const isMovable = frame && !isLocked(frame.node);
  return isMovable && (selection.nodes.has(frame.id) || isInsideAny(frame.node, selection.nodes, scene)) ? frame : null;
}

/** A click on an empty part of a frame selects the frame. */
function selectFrameOrNothing(canvas: BoardCanvasCore, point: Point, keys: PointerKeys): void {
  const { scene, selection } = canvas.state.getState();
  const frame = frameAt(scene, point);
  const isAdding = keys.shiftKey || isModified(keys);
  if (!frame && isAdding) return;
  if (!frame) canvas.select({});
  else if (isAdding && selection.nodes.has(frame.id)) deselect(canvas, 'nodes', frame.id);
  else select(canvas, 'nodes', frame.id, isAdding);
}
