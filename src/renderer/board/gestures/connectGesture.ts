/** Draws an edge from the pressed node to the node under the released pointer. */
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { createBoardEdge } from '../edges/boardEdges.ts';
import type { BeginGesture } from './gesture.ts';
import { nodeAt } from './hitTest.ts';

export const beginConnect: BeginGesture = ({ canvas, point }) => {
  const source = nodeUnder(canvas, point);
  if (!source || !canvas.isEditable()) return null;
  let target: string | null = null;
  return {
    move(next) {
      const under = nodeUnder(canvas, next);
      target = under && under !== source ? under : null;
      canvas.setDraft({ connection: { source, target, to: next } });
    },
    end() {
      canvas.setDraft(null);
      if (target) connectNodes(canvas, source, target);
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
