/**
 * Decides which frame a node belongs to. A node belongs to the frame under its center; a frame belongs to a larger
 * frame only if it lies completely inside.
 */
import { applyRecordPatch } from '../../../shared/board/editing/commands.ts';
import { contains, containsPoint, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke, RecordPatch } from '../../../shared/board/model.ts';
import { reparentPatches } from '../../../shared/board/nodes/nodeTree.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import { createScene, layerOf, type Scene, type SceneItem, sizeOf } from '../canvas/scene.ts';
import { isInsideAny, movableItems, withContent } from '../canvas/selection.ts';
import { middleOf } from '../edges/boardEdges.ts';
import { placeOfWords } from '../frames/darkenOnPaper.ts';
import { itemsOn } from '../frames/itemsOn.ts';
import { isTransparent } from '../nodes/nodeTraits.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { movedStroke, strokeBounds } from '../strokes/flowStrokes.ts';
import { textStyleOf } from '../text/textStyle.ts';

/**
 * Returns the innermost frame for a node at this place, or null. Nodes don't join a frame if something would hide them
 * only there.
 */
export function frameFor(scene: Scene, node: BoardNode, place: Rect, coversOf = findCovers(scene)): SceneItem | null {
  const seen = node.type === 'textNode' ? placeOfWords(place, textStyleOf(node).textAlign) : middleOf(place);
  const isHidden = (frame: SceneItem) =>
    coversOf(frame).some((cover) => containsPoint(cover, seen) && isAboveOutside(scene, frame, node, cover.node));
  return scene.frames.findLast((frame) => liesIn(frame, node, place) && !isHidden(frame)) ?? null;
}

/** Assigns new nodes to the frames under them and puts them above the existing nodes there. */
export function assignToFrames(canvas: BoardCanvasCore, nodes: readonly BoardNode[]): BoardNode[] {
  const { scene } = canvas.state.getState();
  const isLoose = ({ parentId, type }: BoardNode) => !parentId && type !== 'frameNode';
  const lowest = nodes.filter(isLoose).reduce((layer, node) => Math.min(layer, layerOf(node)), Infinity);
  // Items are sorted from bottom to top, so the last entry for each frame is its topmost layer.
  const highest = new Map(scene.items.map(({ node }) => [node.parentId, layerOf(node)]));
  const coversOf = findCovers(createScene([...scene.nodes, ...nodes], scene), nodes);
  return nodes.map((node) => {
    if (node.parentId) return node;
    const { x, y } = node.position;
    const frame = frameFor(scene, node, { x, y, ...sizeOf(node) }, coversOf);
    const lift = isLoose(node) ? (highest.get(frame?.id) ?? lowest) - lowest : 0;
    return {
      ...node,
      ...(frame && { parentId: frame.id, position: { x: x - frame.x, y: y - frame.y } }),
      ...(lift > 0 && { data: { ...node.data, layerOrder: layerOf(node) + lift } }),
    };
  });
}

/**
 * Returns the edits for new positions and sizes, including their consequences: moved nodes join the frame under them,
 * resized frames take in the nodes that they now cover, and moved frames take their strokes along.
 */
export function arrangeEdits(canvas: BoardCanvasCore, patches: readonly RecordPatch[]): BoardEdit[] {
  if (!patches.length) return [];
  const { nodes, flowStrokes } = canvas.content();
  const patched = new Map(patches.map((patch) => [patch.id, patch]));
  const arranged = nodes.map((node) => {
    const patch = patched.get(node.id);
    return patch ? (applyRecordPatch(node, patch) as BoardNode) : node;
  });
  const before = canvas.storedScene();
  const after = createScene(arranged, before);
  const ids = new Set(patched.keys());
  const outermost = after.items.filter(({ id, node }) => ids.has(id) && !isInsideAny(node, ids, after));
  const formerOf = (item: SceneItem) => before.byId.get(item.id) ?? item;
  const isResizedFrame = (item: SceneItem) =>
    item.node.type === 'frameNode' && (item.width !== formerOf(item).width || item.height !== formerOf(item).height);
  const moved = outermost.filter((item) => !isResizedFrame(item));
  const coversOf = findCovers(after, outermost);
  const homeOf = (item: SceneItem) => frameFor(after, item.node, item, coversOf)?.id;
  const homes = Map.groupBy(
    moved.filter((item) => homeOf(item) !== item.node.parentId),
    homeOf,
  );
  const members = [
    ...outermost.filter(isResizedFrame).flatMap((frame) => memberPatches(after, frame)),
    ...[...homes].flatMap(([frameId, items]) => reparentPatches(arranged, idsOf(items), frameId ?? null)),
  ];
  const strokes = [...strokesOn(before, moved.map(formerOf), flowStrokes)].map(([stroke, frame]) => {
    const { x, y } = after.byId.get(frame.id) ?? frame;
    return movedStroke(stroke, { x: x - frame.x, y: y - frame.y });
  });
  return [
    { type: 'nodes.patch', patches: [...patches, ...members] },
    { type: 'strokes.patch', patches: strokes },
  ];
}

/** Updates the members of a new or resized frame. Nodes inside it join the frame, the others leave it. */
export function memberPatches(scene: Scene, frame: SceneItem): RecordPatch[] {
  const parentIds = [frame.id, frame.node.parentId];
  const near = scene.items.filter((item) => item !== frame && parentIds.includes(item.node.parentId));
  const coversOf = findCovers(scene, near);
  const { inside = [], outside = [] } = Object.groupBy(near, ({ node, ...place }) =>
    frameFor({ ...scene, frames: [frame] }, node, place, coversOf) ? 'inside' : 'outside',
  );
  return [
    ...reparentPatches(scene.nodes, idsOf(inside), frame.id),
    ...reparentPatches(scene.nodes, idsOf(outside), frame.node.parentId ?? null),
  ];
}

/** Returns the selected strokes and the strokes on `items`: by default, on the selected frames that are not locked. */
export function strokesOfSelection(
  scene: Scene,
  selection: Selection,
  strokes: readonly FlowStroke[],
  items: readonly SceneItem[] = movableItems(scene, selection),
): FlowStroke[] {
  const onFrames = strokesOn(scene, items, strokes);
  return strokes.filter((stroke) => selection.strokes.has(stroke.id) || onFrames.has(stroke));
}

/**
 * Maps the strokes that move with these nodes to their frames. A stroke does not store its frame. It belongs to the
 * frame that completely contains it, unless another frame also does, as with a copy that was just pasted on top.
 */
function strokesOn(
  scene: Scene,
  items: readonly SceneItem[],
  strokes: readonly FlowStroke[],
): Map<FlowStroke, SceneItem> {
  const going = withContent(scene, idsOf(items));
  const frames = scene.frames.filter(({ id }) => going.has(id));
  const owned = new Map<FlowStroke, SceneItem>();
  for (const stroke of strokes) {
    const bounds = strokeBounds(stroke);
    if (!frames.some((frame) => contains(frame, bounds))) continue;
    const under = scene.frames.filter((frame) => contains(frame, bounds));
    const innermost = under.filter(({ id }) => !under.some(({ node }) => node.parentId === id));
    if (innermost[0] && innermost.every(({ id }) => going.has(id))) owned.set(stroke, innermost[0]);
  }
  return owned;
}

/**
 * Finds what covers a frame without being part of it, such as a large floor plan that reaches into it. The nodes in
 * `arriving` become part of the frame if they lie in it.
 */
function findCovers(scene: Scene, arriving: readonly { id: string }[] = []): (frame: SceneItem) => SceneItem[] {
  const arrivingIds = new Set(idsOf(arriving));
  const covers = new Map<string, SceneItem[]>();
  return (frame) => {
    const isPart = (item: SceneItem) =>
      arrivingIds.has(item.id) ? liesIn(frame, item.node, item) : isInsideAny(item.node, new Set([frame.id]), scene);
    const isCover = (item: SceneItem) => item.node.type !== 'frameNode' && !isTransparent(item.node) && !isPart(item);
    const found = covers.get(frame.id) ?? itemsOn(scene, frame).filter(isCover);
    covers.set(frame.id, found);
    return found;
  };
}

/** Returns whether the node would be above the cover if it were not in the frame. New nodes are put on top. */
function isAboveOutside({ nodes, byId }: Scene, frame: SceneItem, node: BoardNode, cover: BoardNode): boolean {
  if (node.type !== 'frameNode' && !nodes.includes(node)) return true;
  const around = new Set<string | undefined>([undefined]);
  for (let id: string | undefined = frame.id; id; id = byId.get(id)?.node.parentId) around.add(id);
  // What is in another frame has the layer of that frame.
  let rival: BoardNode | undefined = cover;
  while (rival && !around.has(rival.parentId)) rival = byId.get(String(rival.parentId))?.node;
  return rival !== undefined && (layerOf(node) - layerOf(rival) || nodes.indexOf(node) - nodes.indexOf(rival)) > 0;
}

function liesIn(area: Rect, { type }: BoardNode, place: Rect): boolean {
  if (type === 'frameNode') return contains(area, place) && !contains(place, area);
  return containsPoint(area, middleOf(place));
}

function idsOf(items: readonly { id: string }[]): string[] {
  return items.map(({ id }) => id);
}
