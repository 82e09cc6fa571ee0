/** Adds a new node to the board. A click uses its default size, a drag defines its area. */
import { type Rect, rectBetween } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import { type BoardCanvasCore, SELECT_TOOL } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { createScene, sizeOf } from '../canvas/scene.ts';
import type { PendingAddition } from '../clipboard/pendingAdditions.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { assignToFrames, memberPatches } from './frameMembers.ts';
import { findFreePlace } from './freePlace.ts';
import { type BeginGesture, CLICK_DISTANCE } from './gesture.ts';

/** The distance between the border of a text node and its first letter. */
const TEXT_PADDING = 4;

export interface NewNode {
  node: BoardNode;
  /** Starts editing the text immediately. */
  editsText?: boolean;
  /** Starts editing the text with the first typed letter. Until then, the keys go to the board. */
  awaitsText?: boolean;
  /** The top left corner of the node is at the pressed point, instead of its center. */
  beginsAtPress?: boolean;
  /** Later edits with the same value are merged into the undo step that adds the node. */
  merge?: string;
}

export type CreateNode = (position: Point) => NewNode;

/** Returns the properties of a tool that adds a node. */
export function placesNode(create: CreateNode, ratio?: () => number | null) {
  return { create, gesture: placeWith(create, ratio) };
}

/** `ratio` returns the fixed width-to-height ratio of the area. Without it, Shift makes the area square. */
function placeWith(create: CreateNode, ratio?: () => number | null): BeginGesture {
  return ({ canvas, point: start }) => {
    if (!canvas.isEditable()) return null;
    let area: Rect | null = null;
    return {
      move(point, { shiftKey }) {
        const kept = ratio?.() ?? (shiftKey ? 1 : null);
        const next = rectBetween(start, kept ? proportionalCorner(start, point, kept) : point);
        const isDrag = Math.max(next.width, next.height) * canvas.viewport.get().zoom > CLICK_DISTANCE;
        area = isDrag ? next : null;
        canvas.setDraft(area && { area });
      },
      end() {
        canvas.setDraft(null);
        const created = create(area ?? start);
        const { node, editsText } = created;
        const placed = area ? drawnInto(node, area) : placedAt(created, start);
        // Frames are often larger than the window. Show the whole frame, so that its name field is visible.
        if (!area && node.type === 'frameNode') canvas.viewport.show({ ...placed.position, ...sizeOf(placed) });
        addNode(canvas, placed, created);
        // Changing the tool ends editing, so start it again.
        canvas.setTool(SELECT_TOOL);
        if (editsText) canvas.editText(node.id);
      },
      cancel: () => canvas.setDraft(null),
    };
  };
}

/** Adds a node near the center of the visible area and shows it whole, for commands without a pointer position. */
export function placeInView(canvas: BoardCanvasCore, create: CreateNode): void {
  const { viewport } = canvas;
  const created = create({ x: 0, y: 0 });
  const { node } = created;
  const size = sizeOf(node);
  const position = findFreePlace(canvas, size);
  viewport.show({ ...position, ...size });
  addNode(canvas, { ...node, position }, created);
}

export interface AddOptions extends Pick<NewNode, 'editsText' | 'awaitsText' | 'merge'> {
  /** For nodes of a pending addition. */
  undo?: PendingAddition['undo'];
  /** For nodes that are added after a wait, use `selectAdded`: it doesn't interrupt what the user does meanwhile. */
  select?: BoardCanvasCore['select'];
}

/** Adds and selects a node. It joins the frame under it; a new frame takes in the nodes inside its area. */
export function addNode(
  canvas: BoardCanvasCore,
  node: BoardNode,
  { editsText = false, awaitsText = false, merge, undo, select = canvas.select }: AddOptions = {},
): void {
  const [placed = node] = assignToFrames(canvas, [node]);
  const edits: BoardEdit[] = [{ type: 'nodes.add', nodes: [placed] }];
  if (node.type === 'frameNode') {
    // Nodes that other users are dragging join the frame when they are released.
    const scene = createScene([...canvas.content().nodes, placed], canvas.storedScene());
    const patches = scene.frames.filter(({ id }) => id === node.id).flatMap((frame) => memberPatches(scene, frame));
    if (patches.length) edits.push({ type: 'nodes.patch', patches });
  }
  // A new text and its first words are one undo step.
  const step = merge ?? (editsText && node.type === 'textNode' ? `text:${node.id}` : undefined);
  const { ok } = canvas.edit(edits, undo ?? (step ? { merge: step } : undefined));
  // The cards of uploaded files are added when a closed board opens again.
  if (!ok && !canvas.board.isClosed()) showBoardNotice('canvas:notices.notAdded', { type: 'warning' });
  if (ok) select({ nodes: [node.id] });
  if (ok && node.type === 'tableNode') canvas.selectCells(node.id, { row: 0, column: 0 });
  if (ok && editsText) canvas.editText(node.id);
  if (ok && awaitsText) canvas.awaitText(node.id);
}

function proportionalCorner(start: Point, { x, y }: Point, ratio: number): Point {
  const width = Math.max(Math.abs(x - start.x), Math.abs(y - start.y) * ratio);
  return { x: start.x + (x < start.x ? -width : width), y: start.y + (y < start.y ? -width : width) / ratio };
}

/** The node is never smaller than its minimum size. */
function drawnInto(node: BoardNode, { x, y, width, height }: Rect): BoardNode {
  const { minSize } = nodeKindOf(node.type) ?? { minSize: { width: 1, height: 1 } };
  const size = { width: Math.max(minSize.width, width), height: Math.max(minSize.height, height) };
  const position = { x: Math.round(x - (size.width - width) / 2), y: Math.round(y - (size.height - height) / 2) };
  const style = { ...node.style, width: Math.round(size.width), height: Math.round(size.height) };
  return { ...node, position, style };
}

function placedAt({ node, beginsAtPress }: NewNode, { x, y }: Point): BoardNode {
  const { width, height } = sizeOf(node);
  const left = beginsAtPress ? x - TEXT_PADDING : x - width / 2;
  return { ...node, position: { x: Math.round(left), y: Math.round(y - height / 2) } };
}
