/** Putting a new node on the board: a press places it in its own size, a drag draws up its area. */
import { type Rect, rectBetween } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { type BoardCanvasCore, SELECT_TOOL } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { type BeginGesture, CLICK_DISTANCE } from './gesture.ts';
import { frameAt } from './hitTest.ts';

export interface NewNode {
  node: BoardNode;
  /** Opens its text at once. */
  write?: boolean;
}

export function placeWith(create: (position: Point) => NewNode): BeginGesture {
  return ({ canvas, point: start }) => {
    if (!canvas.isEditable()) return null;
    let area: Rect | null = null;
    return {
      move(point) {
        const next = rectBetween(start, point);
        const isDrag = Math.max(next.width, next.height) * canvas.viewport.get().zoom > CLICK_DISTANCE;
        area = isDrag ? next : null;
        canvas.setDraft(area && { area });
      },
      end() {
        canvas.setDraft(null);
        const { node, write = false } = create(area ?? start);
        const placed = area
          ? { ...node, position: { x: Math.round(area.x), y: Math.round(area.y) } }
          : centredAt(node, start);
        const size = area && { width: Math.round(area.width), height: Math.round(area.height) };
        addNode(canvas, size ? { ...placed, style: { ...placed.style, ...size } } : placed, write);
        canvas.setTool(SELECT_TOOL);
        if (write) canvas.write(node.id);
      },
      cancel: () => canvas.setDraft(null),
    };
  };
}

/** Into the frame that lies under its middle, selected. */
export function addNode(canvas: BoardCanvasCore, node: BoardNode, write = false): void {
  const { width, height } = sizeOf(node);
  const middle = { x: node.position.x + width / 2, y: node.position.y + height / 2 };
  const frame = node.type === 'frameNode' ? null : frameAt(canvas.state.getState().scene, middle);
  const inFrame = frame && {
    parentId: frame.id,
    position: { x: node.position.x - frame.x, y: node.position.y - frame.y },
  };
  const { ok } = canvas.edit([{ type: 'nodes.add', nodes: [{ ...node, ...inFrame }] }]);
  if (ok) canvas.select({ nodes: [node.id] });
  if (ok && write) canvas.write(node.id);
}

function centredAt(node: BoardNode, { x, y }: Point): BoardNode {
  const { width, height } = sizeOf(node);
  return { ...node, position: { x: Math.round(x - width / 2), y: Math.round(y - height / 2) } };
}
