/** Resizes the selection with one of its handles. */
import { resizeScaleLimits } from '../../../shared/board/geometry/groupResize.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import { beginReflowLayout, computeReflowPositions } from '../../../shared/board/geometry/reflow.ts';
import type { FlowStroke, PlainRecord, Point, RecordPatch, Size } from '../../../shared/board/model.ts';
import { DEFAULT_NODE_SIZE, nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import { withFontSizes } from '../../../shared/board/table/tableModel.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';
import { canvasNodeOf, isLocked, itemsWithContent, movableItems, selectedItems } from '../canvas/selection.ts';
import { measureRenderedNodeHeight } from '../nodes/measureRenderedNodeHeight.ts';
import { resizingOf, traitsOf } from '../nodes/nodeTraits.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { strokePoints } from '../strokes/flowStrokes.ts';
import { growToContent, heightForText } from '../text/fitHeightToText.ts';
import { textStyleOf } from '../text/textStyle.ts';
import { arrangeEdits, strokesOfSelection } from './frameMembers.ts';
import { type Gesture, shiftedBy } from './gesture.ts';
import { type ResizeHandle, resizedRect } from './resizeRect.ts';

const SMALLEST_SCALE = 0.02;
const SMALLEST_SIDE = 4;

export function beginResize(canvas: BoardCanvasCore, start: Point, handle: ResizeHandle): Gesture | null {
  const { scene, selection } = canvas.state.getState();
  const items = movableItems(scene, selection);
  const [item] = items;
  if (!item || !canvas.isEditable()) return null;
  const isCorner = handle.x !== 0 && handle.y !== 0;
  // A frame that is selected together with its content is a group, too.
  const isGroup = selectedItems(scene, selection).filter(({ node }) => !isLocked(node)).length > 1;
  if (isGroup && isCorner) return beginScale(canvas, items, start, handle);
  if (items.length > 1) return beginReflow(canvas, items, start);
  const { proportional } = resizingOf(item.node);
  const minSize = smallestOf(item);
  return rectGesture(canvas, start, (travel, event) => {
    const keepProportions = proportional === 'always' || (isCorner && (proportional === 'corners') !== event.shiftKey);
    const rules = { minSize, keepProportions, aboutCenter: event.altKey };
    return new Map([[item.id, resizedRect(item, handle, travel, rules)]]);
  });
}

/** Scales all selected nodes together, including their texts and the content of frames. */
function beginScale(canvas: BoardCanvasCore, held: readonly SceneItem[], start: Point, handle: ResizeHandle): Gesture {
  const bounds = unionOf(held) ?? (held[0] as SceneItem);
  const { scene, selection } = canvas.state.getState();
  const items = itemsWithContent(scene, held);
  const smallest = Math.min(1, Math.max(...items.map(smallestScaleOf)));
  const minSize = { width: bounds.width * smallest, height: bounds.height * smallest };
  let next: Rect = bounds;
  const scaleOf = () => next.width / bounds.width;
  const scaled = ({ x, y }: Point) => shiftedBy(next, { x: (x - bounds.x) * scaleOf(), y: (y - bounds.y) * scaleOf() });
  const rectsAfter: RectsAfter = (travel, { altKey }) => {
    next = resizedRect(bounds, handle, travel, { minSize, keepProportions: true, aboutCenter: altKey });
    const rectOf = (item: Rect) => ({
      ...scaled(item),
      width: item.width * scaleOf(),
      height: item.height * scaleOf(),
    });
    return new Map(items.map((item) => [item.id, rectOf(item)]));
  };
  const strokesAfter = () =>
    strokesOfSelection(scene, selection, canvas.content().flowStrokes).map((stroke) => ({
      ...stroke,
      points: strokePoints(stroke).map(scaled),
    }));
  return rectGesture(canvas, start, rectsAfter, { strokesAfter, scalesText: true });
}

/** Compares the longer sides. Otherwise a thin line or a single line of text would keep the whole group from shrinking. */
function smallestScaleOf(item: SceneItem): number {
  const longerSide = ({ width, height }: Size) => ({ width: Math.max(width, height), height: Math.max(width, height) });
  const { width: minWidth } = longerSide(smallestOf(item));
  return resizeScaleLimits({ bounds: longerSide(item), resizeLimits: { minWidth } }, SMALLEST_SCALE, SMALLEST_SIDE)
    .minScale;
}

/** Dragging a side of several nodes rearranges them into rows of the new width. */
function beginReflow(canvas: BoardCanvasCore, items: readonly SceneItem[], start: Point): Gesture | null {
  // Keep the current gaps. Otherwise the nodes would jump when the drag starts.
  const layout = beginReflowLayout(items.map(canvasNodeOf), { fallback: DEFAULT_NODE_SIZE, minColumnGap: 0 });
  if (!layout) return null;
  const { scene } = canvas.state.getState();
  const groups = items.map((item) => ({
    id: item.id,
    position: item.node.position,
    members: item.node.type === 'frameNode' ? itemsWithContent(scene, [item]) : [item],
  }));
  return rectGesture(canvas, start, ({ x: deltaBoardX }) => {
    const places = computeReflowPositions(layout, { deltaBoardX });
    const rects = groups.flatMap(({ id, position, members }) => {
      // Positions inside a frame are relative to the frame.
      const place = places.get(id) ?? position;
      const [dx, dy] = [place.x - position.x, place.y - position.y];
      return members.map(({ id, x, y, width, height }) => [id, { x: x + dx, y: y + dy, width, height }] as const);
    });
    return new Map(rects);
  });
}

type RectsAfter = (travel: Point, keys: { shiftKey: boolean; altKey: boolean }) => ReadonlyMap<string, Rect>;

function rectGesture(
  canvas: BoardCanvasCore,
  start: Point,
  rectsAfter: RectsAfter,
  {
    strokesAfter = () => [],
    scalesText = false,
  }: { strokesAfter?: () => (FlowStroke & { points: Point[] })[]; scalesText?: boolean } = {},
): Gesture {
  const { scene: before } = canvas.state.getState();
  let rects: ReadonlyMap<string, Rect> = new Map();
  return {
    move(point, event) {
      rects = rectsAfter({ x: point.x - start.x, y: point.y - start.y }, event);
      const strokes = strokesAfter().map((stroke) => [stroke.id, stroke] as const);
      canvas.setDraft({ rects, ...(strokes.length > 0 && { strokes: new Map(strokes) }) });
    },
    end() {
      const patches = resizePatches(canvas, before, rects, scalesText);
      const merge = `resize:${crypto.randomUUID()}`;
      if (patches.length) {
        const strokes = strokesAfter().map(({ id, points }) => ({ id, set: { points } }));
        canvas.edit([...arrangeEdits(canvas, patches), { type: 'strokes.patch', patches: strokes }], { merge });
        const resizedIds = patches.flatMap(({ id, set }) => (set?.style ? id : []));
        growToContent(canvas, resizedIds, merge);
      }
      canvas.setDraft(null);
    },
    cancel: () => canvas.setDraft(null),
  };
}

/**
 * The content of a frame keeps its absolute position when the frame's corner moves, unless it is resized too. `before` is
 * the scene at the start of the drag. Another user may have moved the nodes or their frame since: absolute positions would
 * revert that, and the nodes would fall out of their frame.
 */
function resizePatches(
  canvas: BoardCanvasCore,
  before: Scene,
  rects: ReadonlyMap<string, Rect>,
  scalesText: boolean,
): RecordPatch[] {
  const now = canvas.storedScene();
  const travelOf = (id = '') => {
    const [from, to] = [before.byId.get(id) ?? now.byId.get(id), rects.get(id)];
    return from && to ? { x: to.x - from.x, y: to.y - from.y } : { x: 0, y: 0 };
  };
  return now.items.flatMap((item): RecordPatch[] => {
    const { id, node } = item;
    const [rect, own, around] = [rects.get(id), travelOf(id), travelOf(node.parentId)];
    if (!rect && !around.x && !around.y) return [];
    const position = shiftedBy(node.position, { x: own.x - around.x, y: own.y - around.y });
    const isResized = rect && (rect.width !== item.width || rect.height !== item.height);
    const text = isResized && (scalesText || resizingOf(node).scalesText) ? scaledText(item, rect) : null;
    const size = isResized && { style: sizeAfter(canvas, item, rect, text !== null), ...(text && { data: text }) };
    return [{ id, set: { position, ...size } }];
  });
}

/**
 * The height of a text node follows from its text at the new width. If the font size is scaled too, the height is scaled
 * with it: the text is still rendered in the old size, which would need more lines.
 */
function sizeAfter(canvas: BoardCanvasCore, item: SceneItem, rect: Rect, isTextScaled: boolean): Size {
  const { id, node } = item;
  const { width, height } = rect;
  const isWidthAlone = height === item.height;
  const needed =
    resizingOf(node).followsContent &&
    !isTextScaled &&
    (isWidthAlone ? heightForText(node) : measureRenderedNodeHeight(id, canvas.viewport.get()));
  return {
    width: Math.max(1, Math.round(width)),
    height: Math.max(1, needed ? Math.ceil(needed) : Math.round(height)),
  };
}

/** Returns null if the node has no text of its own, or doesn't keep its proportions. */
function scaledText({ node, width, height }: SceneItem, rect: Rect): PlainRecord | null {
  const scale = rect.width / width;
  const isProportional = Math.abs(rect.height / height - scale) < 0.01;
  if (scale === 1 || !isProportional) return null;
  const scaled = (fontSize: number) => Math.round(fontSize * scale * 10) / 10;
  const table = node.type === 'tableNode' ? tableOfNode(node) : null;
  if (table) return { table: withFontSizes(table, scaled) };
  const hasText = resizingOf(node).scalesText || traitsOf(node).growsWith === 'text';
  if (!hasText) return null;
  return { textStyle: { ...recordOf(node.data.textStyle), fontSize: scaled(textStyleOf(node).fontSize) } };
}

/**
 * Returns the minimum size, or the current size if that is smaller. Otherwise a narrow strip of an image would jump
 * when the drag starts.
 */
export function smallestOf({ node, width, height }: SceneItem): Size {
  const limit = nodeKindOf(node.type)?.minSize ?? { width: SMALLEST_SIDE, height: SMALLEST_SIDE };
  return { width: Math.min(limit.width, width), height: Math.min(limit.height, height) };
}
