/**
 * Decides which frame a node belongs to. A node belongs to the frame under its center; a frame belongs to a larger
 * frame only if it lies completely inside.
 */
import { applyRecordPatch } from '../../../shared/board/editing/commands.ts';
import { contains, containsPoint, overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke, RecordPatch } from '../../../shared/board/model.ts';
import { reparentPatches } from '../../../shared/board/nodes/nodeTree.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import { createScene, layerOf, type Scene, type SceneItem, sizeOf } from '../canvas/scene.ts';
import { isInsideAny, isLocked, movableItems, withContent } from '../canvas/selection.ts';
import type { CommonData } from '../nodes/nodeData.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { strokeBounds, strokePoints } from '../strokes/flowStrokes.ts';
import { lockedItemOf, type Marks, markFollowing } from '../strokes/marks.ts';
import { captionPatches } from '../text/captionColor.ts';

/** Returns the innermost frame for a node at this place, or null. */
export function frameFor(scene: Scene, node: BoardNode, place: Rect): SceneItem | null {
  return createFrameFinder(scene)(node, place);
}

/** For many nodes of the same scene. */
function createFrameFinder(scene: Scene): (node: BoardNode, place: Rect) => SceneItem | null {
  const covers = new Map<SceneItem, ReturnType<typeof createCoverCheck>>();
  const isCovered = (frame: SceneItem, node: BoardNode, place: Rect) => {
    const staysOutside = (item: SceneItem) => isLocked(item.node) || !liesIn(frame, item.node, item);
    const check = covers.get(frame) ?? createCoverCheck(scene, frame.node, staysOutside);
    covers.set(frame, check);
    return check(node, place);
  };
  return (node, place) =>
    scene.frames.findLast((frame) => liesIn(frame, node, place) && !isCovered(frame, node, place)) ?? null;
}

/** Assigns new nodes to the frames under them and puts them above the existing nodes there. */
export function assignToFrames(canvas: BoardCanvasCore, nodes: readonly BoardNode[]): BoardNode[] {
  const { scene } = canvas.state.getState();
  const findFrame = createFrameFinder(scene);
  const members = Map.groupBy(nodes, ({ parentId }) => parentId);
  // Frames are below other items. A pasted frame would hide its content behind the photos that are already there.
  const isContentHidden = (node: BoardNode) => {
    const content = members.get(node.id);
    if (node.parentId || !content) return false;
    const { x, y } = node.position;
    const place = { x, y, ...sizeOf(node) };
    const places = content.map((member) => ({
      x: x + member.position.x,
      y: y + member.position.y,
      ...sizeOf(member),
    }));
    const outerId = findFrame(node, place)?.id;
    const isAbove = (item: SceneItem) => item.node.parentId === outerId && layerOf(item.node) > layerOf(node);
    return scene.items.some((item) => isAbove(item) && places.some((inside) => overlaps(item, inside)));
  };
  const raisesFrames = nodes.some(isContentHidden);
  const isLoose = ({ parentId, type }: BoardNode) => !parentId && (raisesFrames || type !== 'frameNode');
  const lowest = nodes.filter(isLoose).reduce((layer, node) => Math.min(layer, layerOf(node)), Infinity);
  // Items are sorted from bottom to top, so the last entry for each frame is its topmost layer.
  const highest = new Map(scene.items.map(({ node }) => [node.parentId, layerOf(node)]));
  return nodes.map((node) => {
    if (node.parentId) return node;
    const { x, y } = node.position;
    const frame = findFrame(node, { x, y, ...sizeOf(node) });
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
 * resized frames take in the nodes that they now cover, moved frames take their strokes along, and texts that are now on
 * a photo keep their color. `marks` are strokes that follow their nodes, too.
 */
export function arrangeEdits(
  canvas: BoardCanvasCore,
  patches: readonly RecordPatch[],
  marks: Marks = new Map(),
): BoardEdit[] {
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
  const findFrame = createFrameFinder(after);
  const homes = Map.groupBy(moved, (item) => findFrame(item.node, item)?.id);
  const members = [
    ...outermost.filter(isResizedFrame).flatMap((frame) => memberPatches(after, arranged, frame.node, frame)),
    ...[...homes].flatMap(([frameId, items]) => changeFrame(after, arranged, items, frameId)),
  ];
  const following = new Map([...strokesOn(before, moved.map(formerOf), flowStrokes), ...marks]);
  const strokes = [...following].map(([stroke, item]) => markFollowing(stroke, item, after.byId.get(item.id) ?? item));
  return [
    { type: 'nodes.patch', patches: [...patches, ...members, ...captionPatches(canvas, moved, before, after)] },
    { type: 'strokes.patch', patches: strokes },
  ];
}

/**
 * Updates the members of a new or resized frame. Nodes inside `area` join the frame, the others leave it. `nodes` must
 * already contain the frame in its new state.
 */
export function memberPatches(scene: Scene, nodes: readonly BoardNode[], frame: BoardNode, area: Rect): RecordPatch[] {
  // A frame around a detail of a locked floor plan must not take the plan along, even if it contains the plan's center.
  const canJoin = (item: SceneItem) => liesIn(area, item.node, item) && (!isLocked(item.node) || contains(area, item));
  const isCovered = createCoverCheck(scene, frame, (item) => !canJoin(item));
  const arriving = scene.items.filter(
    (item) =>
      item.id !== frame.id && item.node.parentId === frame.parentId && canJoin(item) && !isCovered(item.node, item),
  );
  // A locked floor plan that left while it still overlaps the frame would cover the other items there.
  const isHeld = (item: SceneItem) => isLocked(item.node) && overlaps(area, item);
  const leaving = scene.items.filter(
    (item) => item.node.parentId === frame.id && !liesIn(area, item.node, item) && !isHeld(item),
  );
  return [...reparentPatches(nodes, idsOf(arriving), frame.id), ...changeFrame(scene, nodes, leaving, frame.parentId)];
}

/**
 * Moves items into another frame, or onto the board if `frameId` is undefined. Items that leave a frame stay above it:
 * it would cover them where they still overlap.
 */
function changeFrame(
  scene: Scene,
  nodes: readonly BoardNode[],
  items: readonly SceneItem[],
  frameId: string | undefined,
): RecordPatch[] {
  if (items.every(({ node }) => node.parentId === frameId)) return [];
  const raised = items.flatMap(({ id, node }, index): RecordPatch[] => {
    let left = scene.byId.get(node.parentId ?? '');
    while (left && left.node.parentId !== frameId) left = scene.byId.get(left.node.parentId ?? '');
    const layer = left && layerOf(left.node);
    if (layer === undefined || layerOf(node) > layer) return [];
    // Between the frame and the next whole layer, in the same order as before.
    const layerOrder = layer + ((Math.floor(layer) + 1 - layer) * (index + 1)) / (items.length + 1);
    return [{ id, set: { data: { layerOrder } satisfies Partial<CommonData> } }];
  });
  return [...reparentPatches(nodes, idsOf(items), frameId ?? null), ...raised];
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
 * Maps the strokes that belong to these nodes to their frames. A stroke does not store its frame. It belongs to the
 * frame that contains all or most of it. If several frames do, it only belongs to one of them if these are copies. A mark that
 * is locked belongs to its node.
 */
export function strokesOn(
  scene: Scene,
  items: readonly SceneItem[],
  strokes: readonly FlowStroke[],
): Map<FlowStroke, SceneItem> {
  if (!strokes.length) return new Map();
  const going = withContent(scene, idsOf(items));
  const frames = scene.frames.filter(({ id }) => going.has(id));
  const owned = new Map<FlowStroke, SceneItem>();
  for (const stroke of strokes) {
    const item = lockedItemOf(scene, stroke);
    if (item) {
      if (going.has(item.id)) owned.set(stroke, item);
      continue;
    }
    const bounds = strokeBounds(stroke);
    if (!frames.some((frame) => overlaps(frame, bounds))) continue;
    const under = framesAround(scene.frames, stroke, bounds);
    const innermost = under.filter(({ id }) => !under.some(({ node }) => node.parentId === id));
    const frame = innermost.length > 1 ? frameAmongCopies(innermost, bounds, strokes) : innermost[0];
    if (frame && going.has(frame.id)) owned.set(stroke, frame);
    else if (innermost[0] && innermost.every(({ id }) => going.has(id))) owned.set(stroke, innermost[0]);
  }
  return owned;
}

/** A circle around a detail at the edge of a frame often reaches over the edge. */
function framesAround(frames: readonly SceneItem[], stroke: FlowStroke, bounds: Rect): SceneItem[] {
  const touched = frames.filter((frame) => overlaps(frame, bounds));
  const whole = touched.filter((frame) => contains(frame, bounds));
  if (whole.length > 0 || touched.length === 0) return whole;
  const points = strokePoints(stroke);
  return touched.filter((frame) => points.filter((point) => containsPoint(frame, point)).length > points.length / 2);
}

/**
 * A copied frame still overlaps its original, so each of them can contain the strokes of both. In its own frame, a stroke
 * has the same place as its copy has in the other frame. Returns undefined if that is true for none or for several frames.
 */
function frameAmongCopies(
  frames: readonly SceneItem[],
  place: Rect,
  strokes: readonly FlowStroke[],
): SceneItem | undefined {
  const isStrokeAt = (wanted: Rect) => strokes.some((stroke) => isSameRect(strokeBounds(stroke), wanted));
  const counts = frames.map(
    ({ x, y }) =>
      frames.filter((other) => isStrokeAt({ ...place, x: place.x + other.x - x, y: place.y + other.y - y })).length,
  );
  const most = Math.max(...counts);
  return counts.indexOf(most) === counts.lastIndexOf(most) ? frames[counts.indexOf(most)] : undefined;
}

/** Points are rounded when they are moved. */
function isSameRect(a: Rect, b: Rect): boolean {
  return (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(a[side] - b[side]) < 0.1);
}

function liesIn(area: Rect, { type }: BoardNode, place: Rect): boolean {
  if (type === 'frameNode') return contains(area, place) && !contains(place, area);
  return containsPoint(area, { x: place.x + place.width / 2, y: place.y + place.height / 2 });
}

/**
 * Returns a function that tells whether something under a node covers the frame, for example a locked floor plan. The
 * node would disappear behind it if it joined the frame.
 */
function createCoverCheck(
  scene: Scene,
  frame: BoardNode,
  staysOutside: (item: SceneItem) => boolean,
): (node: BoardNode, place: Rect) => boolean {
  const covers = scene.items.filter(
    (item) =>
      item.node.type !== 'frameNode' &&
      item.node.parentId === frame.parentId &&
      layerOf(item.node) > layerOf(frame) &&
      staysOutside(item),
  );
  if (covers.length === 0) return () => false;
  const order = new Map(scene.items.map(({ id }, index) => [id, index]));
  const orderOf = ({ id }: { id: string }) => order.get(id) ?? Infinity; // New nodes are placed on top.
  return (node, place) => covers.some((cover) => orderOf(cover) < orderOf(node) && liesIn(cover, node, place));
}

function idsOf(items: readonly SceneItem[]): string[] {
  return items.map(({ id }) => id);
}
