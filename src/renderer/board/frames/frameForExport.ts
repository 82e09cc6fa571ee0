import { expandRect, overlaps, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import { FREE_FRAME } from '../../../shared/board/nodes/framePresets.ts';
import { reparentPatches } from '../../../shared/board/nodes/nodeTree.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { layerOf, type SceneItem } from '../canvas/scene.ts';
import { isInsideAny, selectedItems, selectionBounds } from '../canvas/selection.ts';
import { arrivingAreas } from '../gestures/freePlace.ts';
import { addNode, type NewNode } from '../gestures/placeGesture.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';
import { newFrame } from '../tools/newNodes.ts';

/** The distance between the frame and its content, if there is enough space. */
const MARGIN = 48;

/** Items on a frame don't always belong to it, but are exported with it. So their position decides. */
export function hasContentOutsideFrames(canvas: BoardCanvasCore): boolean {
  const { items, frames } = canvas.state.getState().scene;
  const content = items.filter(({ node }) => node.type !== 'frameNode');
  const places = [...content, ...canvas.content().flowStrokes.map(strokeBounds)];
  return places.some((place) => !frames.some((frame) => overlaps(frame, place)));
}

/** Counts the images and documents that are still being added on these frames. An export doesn't contain them. */
export function countArrivingOn(canvas: BoardCanvasCore, frames: readonly Rect[]): number {
  return arrivingAreas(canvas).filter((area) => frames.some((frame) => overlaps(frame, area))).length;
}

/** Adds a frame around the selection, or around everything on the board if nothing is selected. */
export function addFrameAroundContent(canvas: BoardCanvasCore, options?: Pick<NewNode, 'editsText'>): void {
  const { scene, selection } = canvas.state.getState();
  const { flowStrokes } = canvas.content();
  const selected = selectionBounds(scene, flowStrokes, selection);
  const bounds = selected ?? unionOf([...scene.items, ...flowStrokes.map(strokeBounds)]);
  if (!bounds) return;
  const items = selected ? selectedItems(scene, selection) : scene.items;
  const ids = new Set(items.map(({ id }) => id));
  const members = items.filter(({ node }) => !isInsideAny(node, ids, scene));
  const outerIds = new Set(members.map(({ node }) => node.parentId));
  const outer = outerIds.size === 1 ? scene.byId.get(members[0]?.node.parentId ?? '') : undefined;
  const others = scene.items.filter(({ id }) => !ids.has(id));
  const gap = Math.min(...others.map((item) => gapBetween(bounds, item)));
  // Two frames share the gap. Rounding their sizes can take one pixel.
  const area = expandRect(bounds, Math.min(MARGIN, Math.max(0, Math.floor(gap / 2) - 1)));
  const { x, y, width, height } = outer ? areaInside(outer, area) : area;
  const { node } = newFrame({ x: Math.round(x), y: Math.round(y) });
  const style = { width: Math.round(width), height: Math.round(height) };
  // Frames are usually below everything else. But a floor plan under the items would then cover them.
  const isBelowMember = (item: SceneItem, index: number) =>
    !ids.has(item.id) && members.some((member) => overlaps(item, member) && scene.items.indexOf(member) > index);
  const layerOrder = Math.max(...[node, ...scene.items.filter(isBelowMember).map((item) => item.node)].map(layerOf));
  const merge = crypto.randomUUID();
  // The name is above the frame, so it could be outside the window while the user types it.
  if (options?.editsText) canvas.viewport.show({ ...node.position, ...style });
  addNode(canvas, { ...node, data: { ...node.data, presetId: FREE_FRAME, layerOrder }, style }, { ...options, merge });
  // Items of other frames don't join by themselves, and would cover the others or be covered.
  const patches = reparentPatches(
    canvas.content().nodes,
    members.map(({ id }) => id),
    node.id,
  );
  if (patches.length) canvas.edit([{ type: 'nodes.patch', patches }], { merge });
}

/**
 * Returns the distance of two areas. It is infinite if they overlap, because then no margin can keep them apart. Frames
 * around two rows of photos would otherwise overlap, and each would show a part of the other in the PDF.
 */
function gapBetween(first: Rect, second: Rect): number {
  const across = Math.max(first.x - second.x - second.width, second.x - first.x - first.width);
  const down = Math.max(first.y - second.y - second.height, second.y - first.y - first.height);
  const gap = Math.max(across, down);
  return gap < 0 ? Number.POSITIVE_INFINITY : gap;
}

/** A frame only belongs to another one if it is smaller and lies completely inside. */
function areaInside(outer: Rect, area: Rect): Rect {
  const limits = expandRect(outer, -1);
  const [x, y] = [Math.max(limits.x, area.x), Math.max(limits.y, area.y)];
  const right = Math.min(limits.x + limits.width, area.x + area.width);
  const bottom = Math.min(limits.y + limits.height, area.y + area.height);
  return { x, y, width: right - x, height: bottom - y };
}
