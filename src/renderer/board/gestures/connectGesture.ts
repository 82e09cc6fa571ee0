import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { findItem } from '../canvas/scene.ts';
import { createBoardEdge } from '../edges/boardEdges.ts';
import type { BeginGesture } from './gesture.ts';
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
    const pressed = nodeUnder(canvas, point);
    if (!pressed || !arrow) return arrow;
    // An image may replace its placeholder during the drag.
    const sourceId = () => findItem(canvas.state.getState().scene, pressed)?.id ?? pressed;
    let to = point;
    return {
      move(next, event) {
        to = next;
        const [source, under] = [sourceId(), nodeUnder(canvas, next)];
        if (!under) return arrow.move(next, event);
        canvas.setDraft({ connection: { source, target: under === source ? null : under, to } });
      },
      end(event) {
        canvas.setDraft(null);
        const [source, target] = [sourceId(), nodeUnder(canvas, to)];
        if (target === source) return;
        if (target) return connectNodes(canvas, source, target);
        arrow.move(to, event);
        arrow.end(event);
      },
      cancel: () => canvas.setDraft(null),
    };
  };

/** Does nothing if the two nodes are already connected, in either direction. */
export function connectNodes(canvas: BoardCanvasCore, source: string, target: string): void {
  const isJoined = canvas
    .content()
    .edges.some((edge) => [edge.source, edge.target].includes(source) && [edge.source, edge.target].includes(target));
  if (isJoined) return;
  const edge = createBoardEdge(source, target);
  if (canvas.edit([{ type: 'edges.add', edges: [edge] }]).ok) canvas.select({ edges: [edge.id] });
}

function nodeUnder(canvas: BoardCanvasCore, point: Point): string | null {
  return nodeAt(canvas.state.getState().scene, point, canvas.viewport.get())?.id ?? null;
}
