/** Changing the size of what is selected at one of its handles. */
import { applyNodeLayoutPatches } from '../../../shared/board/geometry/arranging.ts';
import { resizeScaleLimits } from '../../../shared/board/geometry/groupResize.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import { beginReflowLayout, computeReflowPositions } from '../../../shared/board/geometry/reflow.ts';
import type { PlainRecord, Point, RecordPatch, Size } from '../../../shared/board/model.ts';
import { DEFAULT_NODE_SIZE, nodeKindOf } from '../../../shared/board/nodeKinds.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { canvasNodeOf, movableItems } from '../canvas/selection.ts';
import { measureRenderedNodeHeight } from '../nodes/measureRenderedNodeHeight.ts';
import { resizingOf } from '../nodes/resizing.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { growToContent, heightForWords } from '../text/fitToWords.ts';
import { memberPatches } from './frameMembers.ts';
import { type Gesture, shiftedBy } from './gesture.ts';
import { type ResizeHandle, resizedRect } from './resizeRect.ts';

const SMALLEST_SCALE = 0.02;
const SMALLEST_SIDE = 4;

export function beginResize(canvas: BoardCanvasCore, start: Point, handle: ResizeHandle): Gesture | null {
  const { scene, selection } = canvas.state.getState();
  const items = movableItems(scene, selection);
  const [item] = items;
  if (!item || !canvas.isEditable()) return null;
  if (items.length > 1)
    return handle.x && handle.y ? beginScale(canvas, items, start, handle) : beginReflow(canvas, items, start);
  const { proportional } = resizingOf(item.node);
  const minSize = smallestOf(item);
  return rectGesture(canvas, items, start, (travel, event) => {
    const isCorner = handle.x !== 0 && handle.y !== 0;
    const keepProportions = proportional === 'always' || (isCorner && (proportional === 'corners') !== event.shiftKey);
    const rules = { minSize, keepProportions, aboutCentre: event.altKey };
    return new Map([[item.id, resizedRect(item, handle, travel, rules)]]);
  });
}

/** All together, as one picture. */
function beginScale(canvas: BoardCanvasCore, items: readonly SceneItem[], start: Point, handle: ResizeHandle): Gesture {
  const bounds = unionOf(items) ?? (items[0] as SceneItem);
  const limits = items.map((item) => {
    const { width: minWidth, height: minHeight } = smallestOf(item);
    return resizeScaleLimits({ bounds: item, resizeLimits: { minWidth, minHeight } }, SMALLEST_SCALE, SMALLEST_SIDE);
  });
  const smallest = Math.min(1, Math.max(...limits.map(({ minScale }) => minScale)));
  const minSize = { width: bounds.width * smallest, height: bounds.height * smallest };
  return rectGesture(canvas, items, start, (travel, { altKey }) => {
    const next = resizedRect(bounds, handle, travel, { minSize, keepProportions: true, aboutCentre: altKey });
    const scale = next.width / bounds.width;
    const rectOf = ({ x, y, width, height }: SceneItem): Rect => ({
      x: next.x + (x - bounds.x) * scale,
      y: next.y + (y - bounds.y) * scale,
      width: width * scale,
      height: height * scale,
    });
    return new Map(items.map((item) => [item.id, rectOf(item)]));
  });
}

/** A side of several nodes lets them flow into rows of that width. */
function beginReflow(canvas: BoardCanvasCore, items: readonly SceneItem[], start: Point): Gesture | null {
  // The gaps stay as they are, or all would jump at the first touch.
  const layout = beginReflowLayout(items.map(canvasNodeOf), { fallback: DEFAULT_NODE_SIZE, minColumnGap: 0 });
  if (!layout) return null;
  return rectGesture(canvas, items, start, ({ x }) => {
    const places = computeReflowPositions(layout, { deltaBoardX: x });
    // Places in a frame are the frame's own.
    const rectOf = ({ id, node, x: left, y: top, width, height }: SceneItem): Rect => {
      const place = places.get(id) ?? node.position;
      return { x: left + place.x - node.position.x, y: top + place.y - node.position.y, width, height };
    };
    return new Map(items.map((item) => [item.id, rectOf(item)]));
  });
}

function rectGesture(
  canvas: BoardCanvasCore,
  items: readonly SceneItem[],
  start: Point,
  rectsAfter: (travel: Point, keys: { shiftKey: boolean; altKey: boolean }) => ReadonlyMap<string, Rect>,
): Gesture {
  let rects: ReadonlyMap<string, Rect> = new Map();
  return {
    move(point, event) {
      rects = rectsAfter({ x: point.x - start.x, y: point.y - start.y }, event);
      canvas.setDraft({ rects });
    },
    end() {
      const patches = resizePatches(canvas, items, rects);
      const merge = `resize:${crypto.randomUUID()}`;
      if (patches.length) {
        canvas.edit([{ type: 'nodes.patch', patches }, ...newMembers(canvas, items, rects, patches)], { merge });
        for (const { id } of items) growToContent(canvas, id, merge);
      }
      canvas.setDraft(null);
    },
    cancel: () => canvas.setDraft(null),
  };
}

/** Who lies in a frame that got another size. */
function newMembers(
  canvas: BoardCanvasCore,
  [item, ...others]: readonly SceneItem[],
  rects: ReadonlyMap<string, Rect>,
  resized: readonly RecordPatch[],
): BoardEdit[] {
  const area = item && rects.get(item.id);
  if (!area || others.length || item.node.type !== 'frameNode') return [];
  const moved = resized.map(({ id, set }) => [id, { position: set?.position as Point }] as const);
  const nodes = applyNodeLayoutPatches(canvas.content().nodes, new Map(moved));
  const patches = memberPatches(canvas.state.getState().scene, nodes, item.node, area);
  return patches.length ? [{ type: 'nodes.patch', patches }] : [];
}

/** What lies in a frame stays where it is on the board when the frame's corner moves. */
export function resizePatches(
  canvas: BoardCanvasCore,
  items: readonly SceneItem[],
  rects: ReadonlyMap<string, Rect>,
): RecordPatch[] {
  const { scene } = canvas.state.getState();
  return items.flatMap((item): RecordPatch[] => {
    const rect = rects.get(item.id);
    if (!rect) return [];
    const { node } = item;
    const corner = { x: rect.x - item.x, y: rect.y - item.y };
    const set: PlainRecord = { position: { ...shiftedBy(node.position, corner) }, ...scaledText(item, rect) };
    if (rect.width !== item.width || rect.height !== item.height) set.style = { ...sizeAfter(canvas, item, rect) };
    const content = scene.childrenOf(item.id).filter(({ id }) => !rects.has(id));
    const back = { x: -corner.x, y: -corner.y };
    return [
      { id: item.id, set },
      ...(corner.x || corner.y ? content : []).map(({ id, node: inner }) => ({
        id,
        set: { position: { ...shiftedBy(inner.position, back) } },
      })),
    ];
  });
}

/** A text is as high as its words need at the new width. */
function sizeAfter(canvas: BoardCanvasCore, item: SceneItem, { width, height }: Rect): Size {
  const { id, node } = item;
  const isWidthAlone = height === item.height;
  const needed =
    resizingOf(node).followsContent &&
    (isWidthAlone ? heightForWords(node) : measureRenderedNodeHeight(id, canvas.viewport.get()));
  return { width: Math.round(width), height: needed ? Math.ceil(needed) : Math.round(height) };
}

/** Letters grow with a node that keeps its proportions. */
function scaledText({ node, width, height }: SceneItem, rect: Rect): PlainRecord {
  const { textStyle } = node.data;
  const fontSize = (textStyle as PlainRecord | undefined)?.fontSize;
  const scale = rect.width / width;
  const isProportional = Math.abs(rect.height / height - scale) < 0.01;
  if (!resizingOf(node).scalesText || typeof fontSize !== 'number' || scale === 1 || !isProportional) return {};
  return { data: { textStyle: { ...(textStyle as PlainRecord), fontSize: Math.round(fontSize * scale * 10) / 10 } } };
}

function smallestOf({ node }: SceneItem): Size {
  return nodeKindOf(node.type)?.minSize ?? { width: SMALLEST_SIDE, height: SMALLEST_SIDE };
}
