import { contains } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { createBoardEdge } from '../edges/boardEdges.ts';
import { type BeginGesture, CLICK_DISTANCE } from './gesture.ts';
import { nodeAt } from './hitTest.ts';

/**
 * Draws an edge from the pressed node to the node under the released pointer. If one of them is missing, it draws a free
 * arrow instead. Otherwise, the drag would do nothing and not say why.
 */
export const connectOr =
  (drawArrow: BeginGesture): BeginGesture =>
  (start) => {
    const { canvas, point } = start;
    const arrow = drawArrow(start);
    const source = nodeAt(canvas.state.getState().scene, point, canvas.viewport.get())?.id;
    if (!source || !arrow) return arrow;
    let to = point;
    return {
      move(next, event) {
        to = next;
        const target = targetAt(canvas, source, next);
        if (target) canvas.setDraft({ connection: { source, target } });
        else arrow.move(next, event);
      },
      end(event) {
        canvas.setDraft(null);
        const target = targetAt(canvas, source, to);
        if (target) return connectNodes(canvas, source, target);
        if (Math.hypot(to.x - point.x, to.y - point.y) * canvas.viewport.get().zoom <= CLICK_DISTANCE) return;
        arrow.move(to, event);
        arrow.end(event);
      },
      cancel: () => canvas.setDraft(null),
    };
  };

/** Returns null if one item lies on the other, for example a note on a plan. The edge between their borders would be hidden. */
function targetAt(canvas: BoardCanvasCore, sourceId: string, point: Point): string | null {
  const { scene } = canvas.state.getState();
  const [source, target] = [scene.byId.get(sourceId), nodeAt(scene, point, canvas.viewport.get())];
  return source && target && !contains(source, target) && !contains(target, source) ? target.id : null;
}

/** Does nothing if the two nodes are already connected, in either direction. */
export function connectNodes(canvas: BoardCanvasCore, source: string, target: string): void {
  const isJoined = canvas
    .content()
    .edges.some((edge) => [edge.source, edge.target].includes(source) && [edge.source, edge.target].includes(target));
  if (isJoined) return;
  const edge = createBoardEdge(source, target);
  if (canvas.edit([{ type: 'edges.add', edges: [edge] }]).ok) canvas.select({ edges: [edge.id] });
}
