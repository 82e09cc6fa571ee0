/** Moves the selection, with snap guides, into and out of frames, or as a copy while Alt is held. */

import { applyNodeLayoutPatches, diffNodePositions } from '../../../shared/board/geometry/arranging.ts';
import { buildLiveDragState } from '../../../shared/board/geometry/liveDrags.ts';
import { overlaps } from '../../../shared/board/geometry/rects.ts';
import { applySnapToDragDelta, beginSnap } from '../../../shared/board/geometry/snapping.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import { canvasNodeOf, itemsWithContent, movableItems } from '../canvas/selection.ts';
import { copyInPlace } from '../clipboard/copies.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { movedStroke } from '../strokes/flowStrokes.ts';
import { arrangeEdits, strokesOfSelection } from './frameMembers.ts';
import { type Gesture, isModified, type PointerKeys, shiftedBy } from './gesture.ts';

/** Returns null if there is nothing to move, for example because the whole selection is locked. */
export function beginMove(canvas: BoardCanvasCore, start: Point, underPointer?: string): Gesture | null {
  const { scene, selection } = canvas.state.getState();
  const items = movableItems(scene, selection);
  if (!canvas.isEditable() || items.length + selection.strokes.size === 0) return null;
  const carried = [
    ...itemsWithContent(scene, items),
    ...strokesOfSelection(scene, selection, canvas.content().flowStrokes),
  ];
  const ids: ReadonlySet<string> = new Set(carried.map(({ id }) => id));
  const visible = canvas.viewport.visible();
  const near = scene.items.filter((item) => ids.has(item.id) || overlaps(item, visible)).map(canvasNodeOf);
  const snap = beginSnap(near, {
    zoom: canvas.viewport.get().zoom,
    draggedNodeIds: items.map(({ id }) => id),
    ...(underPointer && { dragNodeId: underPointer }),
  });
  const sources = items.map(({ id, node }) => ({ id, position: node.position }));
  let travel: Point = { x: 0, y: 0 };
  let sequence = 0;

  function show(released: boolean): void {
    const drafts = sources.map(({ id, position }) => ({ id, position: shiftedBy(position, travel) }));
    const drag = buildLiveDragState(sources, drafts, sequence + 1, released);
    // Nothing has moved yet, so other users need no update.
    if (!drag && sequence === 0) return;
    sequence += 1;
    canvas.publishDrag?.(drag);
  }

  /** Tells other users that everything is back at its original position. */
  function publishOriginalPositions(): void {
    travel = { x: 0, y: 0 };
    show(true);
  }

  return {
    move(point, event) {
      const wanted = constrainedToAxis({ x: point.x - start.x, y: point.y - start.y }, event);
      const { delta, guides } = isModified(event) ? { delta: wanted, guides: [] } : applySnapToDragDelta(wanted, snap);
      travel = event.shiftKey ? constrainedToAxis(delta, event) : delta;
      canvas.setDraft({ moving: { ids, ...travel }, guides });
      show(false);
    },
    end(event) {
      canvas.setDraft(null);
      if (travel.x === 0 && travel.y === 0) return;
      if (event.altKey) {
        copyInPlace(canvas, travel);
        publishOriginalPositions();
        return;
      }
      show(true);
      const result = canvas.edit(moveEdits(canvas, selection, travel));
      // After an undo, others would otherwise still show the nodes where they were dragged.
      const endDrag = () => canvas.isGestureRunning.current || canvas.publishDrag?.(null);
      if (result.ok) result.receipt.savedRemotely.then(endDrag, () => {}); // The board reports its save errors itself.
    },
    cancel() {
      canvas.setDraft(null);
      publishOriginalPositions();
    },
  };
}

/**
 * Returns the edits that move the selection. They start from the stored positions: another user may have moved the nodes
 * during the drag, and the visible scene may include the unfinished drag of another user.
 */
export function moveEdits(canvas: BoardCanvasCore, selection: Selection, travel: Point): BoardEdit[] {
  const { flowStrokes } = canvas.content();
  const { scene } = canvas.state.getState();
  const { byId } = canvas.storedScene();
  const nodes = movableItems(scene, selection).flatMap(({ id }) => byId.get(id)?.node ?? []);
  const moved = new Map(nodes.map(({ id, position }) => [id, { position: shiftedBy(position, travel) }]));
  const changes = diffNodePositions(nodes, applyNodeLayoutPatches(nodes, moved));
  const patches = changes.map(({ nodeId: id, position }) => ({ id, set: { position } }));
  const strokes = flowStrokes.filter(({ id }) => selection.strokes.has(id));
  return [
    ...arrangeEdits(canvas, patches),
    { type: 'strokes.patch', patches: strokes.map((stroke) => movedStroke(stroke, travel)) },
  ];
}

/** Restricts the movement to one axis while Shift is held. */
function constrainedToAxis({ x, y }: Point, { shiftKey }: PointerKeys): Point {
  if (!shiftKey) return { x, y };
  return Math.abs(x) > Math.abs(y) ? { x, y: 0 } : { x: 0, y };
}
