/** Edges are straight lines between the borders of two nodes. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, Point } from '../../../shared/board/model.ts';
import { finiteNumberOf, recordOf } from '../../../shared/records/looseValues.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';
import { plainColorOf } from '../nodes/colors.ts';

const EDGE_WIDTH = 2;
export const EDGE_DASHES = '6 4';

/** Validates the stored style, which may come from another user. An empty `stroke` means the theme's color. */
export function edgeStyleOf(style: unknown): { stroke: string; strokeWidth: number } {
  const { stroke, strokeWidth } = recordOf(style);
  const width = finiteNumberOf(strokeWidth) ?? 0;
  return { stroke: plainColorOf(stroke), strokeWidth: width > 0 ? width : EDGE_WIDTH };
}

export function createBoardEdge(source: string, target: string): BoardEdge {
  return { id: `edge_${crypto.randomUUID()}`, source, target, type: 'dashed' };
}

export function edgeEnds(source: Rect, target: Rect): { from: Point; to: Point } {
  const [first, second] = [middleOf(source), middleOf(target)];
  return { from: borderTowards(source, second), to: borderTowards(target, first) };
}

/**
 * Returns the topmost frame that contains an end of the edge. The edge is drawn above that frame and below the nodes in
 * it.
 */
export function frameUnder({ source, target }: BoardEdge, { byId, frames }: Scene): SceneItem | null {
  const around = new Set<string>();
  for (const end of [source, target]) {
    for (let id = byId.get(end)?.node.parentId; id && !around.has(id); id = byId.get(id)?.node.parentId) around.add(id);
  }
  return around.size ? (frames.findLast(({ id }) => around.has(id)) ?? null) : null;
}

export function middleOf({ x, y, width, height }: Rect): Point {
  return { x: x + width / 2, y: y + height / 2 };
}

function borderTowards(rect: Rect, point: Point): Point {
  const middle = middleOf(rect);
  const [dx, dy] = [point.x - middle.x, point.y - middle.y];
  // A horizontal line has no height. Beside it, 0 / 0 would hide the edge.
  const shareOf = (size: number, distance: number) => (distance ? size / 2 / Math.abs(distance) : 1);
  const share = Math.min(shareOf(rect.width, dx), shareOf(rect.height, dy), 1);
  return { x: middle.x + dx * share, y: middle.y + dy * share };
}
