/** Edits of the current selection. Each one is a single undo step. */

import { idsOf } from '../../../shared/board/editing/changes.ts';
import {
  type AlignEdge,
  alignNodeToBounds,
  distributeNodes,
  orderNodePair,
  positionChanges,
  quarterTurnBounds,
} from '../../../shared/board/geometry/arranging.ts';
import { changeLayerOrder, type LayerMove } from '../../../shared/board/geometry/layerOrder.ts';
import { measureSelectionBounds } from '../../../shared/board/geometry/measures.ts';
import type { BoardNode, PlainRecord, Point, RecordPatch } from '../../../shared/board/model.ts';
import type { FramePreset } from '../../../shared/board/nodes/framePresets.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import { normalizeStickerStyle, type PaperSticker } from '../../../shared/board/nodes/stickers.ts';
import { dismissToast } from '../../ui/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { layerOf, type SceneItem } from '../canvas/scene.ts';
import { canvasNodeOf, isLocked, movableItems, selectedItems } from '../canvas/selection.ts';
import { countUnfinished } from '../files/boardDocuments.ts';
import { connectNodes } from '../gestures/connectGesture.ts';
import { arrangeEdits, assignToFrames } from '../gestures/frameMembers.ts';
import { moveEdits } from '../gestures/moveGesture.ts';
import { smallestOf } from '../gestures/resizeGesture.ts';
import { resizedRect } from '../gestures/resizeRect.ts';
import { createDrawNode, strokesOfDrawing } from '../nodes/drawing/drawings.ts';
import type { FrameData } from '../nodes/frame/frameOf.ts';
import type { CommonData } from '../nodes/nodeData.ts';
import { resizingOf } from '../nodes/nodeTraits.ts';
import { pictureOf } from '../nodes/picture/pictureOf.ts';
import { stickerOf } from '../nodes/sticker/stickerOf.ts';
import type { BoardEdit, OpenBoard } from '../store/openBoard.ts';
import { fitHeightsToText, growToContent } from '../text/fitHeightToText.ts';
import { sanitizeBoardHtml } from '../text/sanitizeBoardHtml.ts';
import type { TextStyle } from '../text/textStyle.ts';
import { canDeleteNodes } from './teamDeletions.ts';

/**
 * Selects locked items only if there is nothing else, so that a board that was locked as a whole can be unlocked again.
 * Images and documents that are still being added can't be selected yet. Without a notice, a copy would lack them unnoticed.
 */
export function selectAll(canvas: BoardCanvasCore): void {
  const { nodes, flowStrokes: strokes } = canvas.content();
  const free = nodes.filter((node) => !isLocked(node));
  canvas.select({ nodes: idsOf(free.length + strokes.length > 0 ? free : nodes), strokes: idsOf(strokes) });
  const documents = canvas.assets.documents?.arriving.getState() ?? [];
  const count = canvas.state.getState().arriving.length + countUnfinished(documents);
  const notice = 'canvas:notices.notSelectedYet';
  if (count) showBoardNotice(notice, { type: 'warning' }, { count });
  else dismissToast(notice);
}

/** Removes the selected items. The content of a selected frame stays on the board. */
export function removeSelection(canvas: BoardCanvasCore, mayDelete = canDeleteNodes): void {
  const { scene, selection } = canvas.state.getState();
  const nodes = idsOf(selectedItems(scene, selection).filter(({ node }) => !isLocked(node)));
  removeItems(canvas.board, { nodes, edges: [...selection.edges], strokes: [...selection.strokes] }, mayDelete);
}

/** Returns the merge key of the undo step, or null if nothing was removed. */
export function removeItems(
  board: OpenBoard,
  { nodes, edges = [], strokes }: Record<'nodes' | 'strokes', readonly string[]> & { edges?: readonly string[] },
  mayDelete = canDeleteNodes,
): string | null {
  const merge = crypto.randomUUID();
  const edits: BoardEdit[] = [];
  if (nodes.length) edits.push({ type: 'nodes.remove', ids: nodes });
  if (edges.length) edits.push({ type: 'edges.remove', ids: edges });
  if (strokes.length) edits.push({ type: 'strokes.remove', ids: strokes });
  if (!edits.length || !board.edit(edits, { merge }).ok) return null;
  // The items disappear at once, because waiting for the server would make every deletion slow.
  void mayDelete(board.boardId, nodes).then((isAllowed) => {
    if (isAllowed || !board.undo(({ mergeKey }) => mergeKey === merge)?.ok) return;
    showBoardNotice('canvas:notices.deleteForbidden', { type: 'warning' });
  });
  return merge;
}

/**
 * Changes the data of the selected nodes, except locked ones. `Data` is the type of their kind, such as `ShapeData`. It
 * must be given, so that a misspelled key does not compile. Successive changes of the same `setting` are one undo step.
 */
export function changeData<Data extends PlainRecord = never>(
  canvas: BoardCanvasCore,
  data: Partial<NoInfer<Data>>,
  setting?: string,
): void {
  changeEach(canvas, () => data as PlainRecord, setting);
}

/** Merges the given properties into the stored text style. Properties that this release does not know are kept. */
export function changeTextStyle(canvas: BoardCanvasCore, style: Partial<TextStyle>, setting?: string): void {
  changeEach(canvas, ({ data }) => ({ textStyle: { ...(data.textStyle as PlainRecord), ...style } }), setting);
}

function changeEach(
  canvas: BoardCanvasCore,
  dataOf: (node: BoardNode) => PlainRecord,
  setting: string = crypto.randomUUID(),
): void {
  const { scene, selection, mounted } = canvas.state.getState();
  const items = selectedItems(scene, selection).filter(({ node }) => !isLocked(node));
  const patches = items.map(({ id, node }) => ({ id, set: { data: dataOf(node) } }));
  if (!patches.length) return;
  const merge = [setting, ...selection.nodes].join(':');
  canvas.edit([{ type: 'nodes.patch', patches }], { merge });
  // A new font or outline can change the height that the text needs.
  const refitted = patches.filter(({ id, set: { data } }) => (data.textStyle || data.shape) && mounted.has(id));
  fitHeightsToText(canvas, idsOf(refitted), merge);
}

/**
 * Changes the shape of the selected stickers and gives them the default size of that shape. Symbols are skipped because
 * they have no text.
 */
export function changeStickerShape(canvas: BoardCanvasCore, shape: PaperSticker): void {
  const stickers = movable(canvas).filter(
    ({ node }) => node.type === 'stickerNode' && stickerOf(node).stickerShape !== 'symbol',
  );
  const patches = stickers.map(({ id, node }) => {
    const { patch, size } = normalizeStickerStyle(node.data, shape, { sanitize: sanitizeBoardHtml });
    return { id, set: { data: patch, style: { ...size } } };
  });
  if (!patches.length) return;
  const merge = `sticker:${crypto.randomUUID()}`;
  canvas.edit([{ type: 'nodes.patch', patches }], { merge });
  growToContent(canvas, idsOf(patches), merge);
}

export function toggleLock(canvas: BoardCanvasCore): void {
  const { scene, selection } = canvas.state.getState();
  const items = selectedItems(scene, selection);
  if (!items.length) {
    joinStrokes(canvas, true);
    return;
  }
  const locked = !items.every(({ node }) => isLocked(node));
  const patches = items.map(({ id }) => ({ id, set: { data: { locked } satisfies Partial<CommonData> } }));
  canvas.edit([{ type: 'nodes.patch', patches }]);
  // The lock button is also shown while a text is being edited.
  canvas.editText(null);
}

/** Locked items stay in place, so the others are aligned with them. */
export function alignSelection(canvas: BoardCanvasCore, edge: AlignEdge): void {
  const nodes = movable(canvas).map(canvasNodeOf);
  const selected = selectedItems(canvas.storedScene(), canvas.state.getState().selection);
  const locked = selected.filter(({ node }) => isLocked(node)).map(canvasNodeOf);
  const bounds = measureSelectionBounds(locked.length ? locked : nodes);
  if (!bounds) return;
  const positions = nodes.flatMap((node) => {
    const aligned = alignNodeToBounds(node, bounds, edge);
    return aligned ? [[node.id, aligned.position] as const] : [];
  });
  moveNodes(canvas, new Map(positions));
}

export function distributeSelection(canvas: BoardCanvasCore, axis: 'x' | 'y'): void {
  moveNodes(canvas, distributeNodes(movable(canvas).map(canvasNodeOf), axis));
}

/** Moves the selection with the arrow keys. Repeated presses are merged into one undo step. */
export function nudgeSelection(canvas: BoardCanvasCore, travel: Point): void {
  canvas.edit(moveEdits(canvas, canvas.state.getState().selection, travel), mergeKeyOf(canvas, 'nudge'));
}

/** Resizes the selection from the keyboard, as if its right or bottom handle were dragged. */
export function growSelection(canvas: BoardCanvasCore, travel: Point): void {
  const handle = { x: travel.x ? 1 : 0, y: travel.y ? 1 : 0 } as const;
  const items = movable(canvas);
  const patches = items.map((item) => {
    const rules = { minSize: smallestOf(item), keepProportions: resizingOf(item.node).proportional === 'always' };
    const { width, height } = resizedRect(item, handle, travel, rules);
    return { id: item.id, set: { style: { width, height } } };
  });
  const undo = mergeKeyOf(canvas, 'grow');
  arrange(canvas, patches, undo);
  growToContent(canvas, idsOf(patches), undo.merge);
  fitHeightsToText(canvas, idsOf(items.filter(({ node }) => resizingOf(node).followsContent)), undo.merge);
}

/**
 * Frames keep their position. They also keep their width, unless their content needs more space. With the free-form preset,
 * they keep their height, too.
 */
export function changeFramePreset(canvas: BoardCanvasCore, { id: presetId, ratio }: FramePreset): void {
  const frames = movable(canvas).filter(({ node }) => node.type === 'frameNode');
  const { scene } = canvas.state.getState();
  const patches = frames.map(({ id, x, y, width, height }) => {
    const content = scene.childrenOf(id).filter((item) => item.x < x + width && item.y < y + height);
    const right = Math.max(width, ...content.map((item) => item.x + item.width - x));
    const bottom = Math.max(0, ...content.map((item) => item.y + item.height - y));
    const newWidth = ratio ? Math.round(Math.max(right, bottom * ratio)) : width;
    const style = { width: newWidth, height: ratio ? Math.round(newWidth / ratio) : height };
    return { id, set: { data: { presetId } satisfies Partial<FrameData>, style } };
  });
  arrange(canvas, patches);
}

/** Changes the stacking order among nodes of the same frame, or among top-level nodes. */
export function changeSelectionLayer(canvas: BoardCanvasCore, move: LayerMove): void {
  const { scene } = canvas.state.getState();
  const moved = new Set(movable(canvas).map(({ id }) => id));
  const stored = canvas.content().nodes.flatMap(({ id }) => scene.byId.get(id) ?? []);
  const layers = [...Map.groupBy(stored, ({ node }) => node.parentId).values()].flatMap((siblings) => {
    const nodes = siblings.map((item) => ({ id: item.id, layer: layerOf(item.node), rect: item }));
    return siblings.some(({ id }) => moved.has(id)) ? [...changeLayerOrder(nodes, moved, move)] : [];
  });
  const patches = layers.map(([id, layerOrder]) => ({
    id,
    set: { data: { layerOrder } satisfies Partial<CommonData> },
  }));
  if (!patches.length) return;
  const result = canvas.edit([{ type: 'nodes.patch', patches }]);
  if (!result.ok) console.warn('[board-mutation] node layer order rejected:', result.reason);
}

export function canRotate(node: BoardNode): boolean {
  return nodeKindOf(node.type)?.media === true;
}

/** Rotates the selected images around their center. */
export function rotateSelection(canvas: BoardCanvasCore): void {
  const patches = movable(canvas).flatMap(({ id, node, width, height }): RecordPatch[] => {
    const bounds = canRotate(node) && quarterTurnBounds({ ...node, width, height, style: undefined });
    if (!bounds) return [];
    const data = { rotation: ((pictureOf(node).turns + 1) % 4) * 90 } satisfies Partial<CommonData>;
    return [{ id, set: { position: bounds.position, style: { ...bounds.size }, data } }];
  });
  if (patches.length) canvas.edit([{ type: 'nodes.patch', patches }]);
}

export function connectSelection(canvas: BoardCanvasCore): void {
  const { scene, selection } = canvas.state.getState();
  const pair = orderNodePair(selectedItems(scene, selection).map(canvasNodeOf));
  if (pair) connectNodes(canvas, pair[0].id, pair[1].id);
}

/** Converts the selected strokes into one drawing node, which can be resized and locked. */
export function joinStrokes(canvas: BoardCanvasCore, locked = false): void {
  const { selection } = canvas.state.getState();
  const drawing = createDrawNode(canvas.content().flowStrokes.filter(({ id }) => selection.strokes.has(id)));
  if (!drawing) return;
  const node = { ...drawing, data: { ...drawing.data, locked } };
  const { ok } = canvas.edit([
    { type: 'strokes.remove', ids: [...selection.strokes] },
    { type: 'nodes.add', nodes: assignToFrames(canvas, [node]) },
  ]);
  if (ok) canvas.select({ nodes: [node.id] });
}

export function splitDrawings(canvas: BoardCanvasCore): void {
  const drawings = movable(canvas).filter(({ node }) => node.type === 'drawNode');
  const strokes = drawings.flatMap((item) => strokesOfDrawing(item.node, item));
  if (!strokes.length) return;
  const { ok } = canvas.edit([
    { type: 'nodes.remove', ids: drawings.map(({ id }) => id) },
    { type: 'strokes.add', strokes },
  ]);
  if (ok) canvas.select({ strokes: strokes.map(({ id }) => id) });
}

function moveNodes(canvas: BoardCanvasCore, positions: ReadonlyMap<string, Point>): void {
  const targets = new Map([...positions].map(([id, position]) => [id, { position }]));
  const patches = positionChanges(canvas.content().nodes, targets).map(({ nodeId: id, position }) => ({
    id,
    set: { position: { ...position } },
  }));
  arrange(canvas, patches);
}

function arrange(canvas: BoardCanvasCore, patches: readonly RecordPatch[], undo?: { merge: string }): void {
  if (patches.length) canvas.edit(arrangeEdits(canvas, patches), undo);
}

/** Returns a merge key, so that repeating the same edit on the same selection is one undo step. */
function mergeKeyOf(canvas: BoardCanvasCore, doing: string): { merge: string } {
  const { nodes, strokes } = canvas.state.getState().selection;
  return { merge: [doing, ...nodes, ...strokes].join(':') };
}

function movable(canvas: BoardCanvasCore): SceneItem[] {
  return movableItems(canvas.storedScene(), canvas.state.getState().selection);
}
