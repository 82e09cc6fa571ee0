/**
 * Finds what is at a point of the board. It uses the board data, so it works for mounted nodes and for the far view.
 */
import { containsPoint } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';
import { frameUnder } from '../edges/boardEdges.ts';
import { traitsOf } from '../nodes/nodeTraits.ts';
import { strokeAt } from '../strokes/flowStrokes.ts';

export interface Hit {
  kind: keyof Selection;
  id: string;
  item?: SceneItem;
}

/** Returns the item under the pointer. Edges are found by their DOM element, everything else by its geometry. */
export function hitAt(canvas: BoardCanvasCore, point: Point, target: EventTarget | null): Hit | null {
  const { scene } = canvas.state.getState();
  const viewport = canvas.viewport.get();
  const item = nodeAt(scene, point, viewport);
  const edgeId = target instanceof Element && target.closest('.react-flow__edge')?.getAttribute('data-id');
  const edge = edgeId && canvas.content().edges.find(({ id }) => id === edgeId);
  if (edge && !(item && covers(item, edge, scene))) return { kind: 'edges', id: edge.id };
  const stroke = strokeAt(canvas.content().flowStrokes, point, viewport.zoom);
  if (stroke) return { kind: 'strokes', id: stroke.id };
  return item && { kind: 'nodes', id: item.id, item };
}

/**
 * Returns whether the node hides the edge. Nodes ignore pointer events, so the browser also reports edges behind them.
 */
function covers(item: SceneItem, edge: BoardEdge, scene: Scene): boolean {
  if (item.node.type === 'frameNode') return false;
  const frame = frameUnder(edge, scene);
  return !frame || scene.items.indexOf(item) > scene.items.indexOf(frame);
}

export function nodeAt(scene: Scene, point: Point, { zoom }: { zoom: number }): SceneItem | null {
  const isHit = (item: SceneItem) => traitsOf(item.node).isHit?.(item, point, zoom) ?? containsPoint(item, point);
  return scene.items.findLast(isHit) ?? null;
}

/** Returns the innermost frame that contains the point. */
export function frameAt(scene: Scene, point: Point): SceneItem | null {
  return scene.frames.findLast((frame) => containsPoint(frame, point)) ?? null;
}
