import { unionOf } from '../../../shared/board/geometry/rects.ts';
import { FREE_FRAME } from '../../../shared/board/nodes/framePresets.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { selectionBounds } from '../canvas/selection.ts';
import { addNode, type NewNode } from '../gestures/placeGesture.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';
import { newFrame } from '../tools/newNodes.ts';

/** The distance between the frame and its content. */
const MARGIN = 48;

export function hasContentOutsideFrames(canvas: BoardCanvasCore): boolean {
  const { items } = canvas.state.getState().scene;
  return items.some(({ node }) => !node.parentId && node.type !== 'frameNode');
}

/** Adds a frame around the selection, or around everything on the board if nothing is selected. */
export function addFrameAroundContent(canvas: BoardCanvasCore, options?: Pick<NewNode, 'editsText'>): void {
  const { scene, selection } = canvas.state.getState();
  const { flowStrokes } = canvas.content();
  const bounds =
    selectionBounds(scene, flowStrokes, selection) ?? unionOf([...scene.items, ...flowStrokes.map(strokeBounds)]);
  if (!bounds) return;
  const { node } = newFrame({ x: Math.round(bounds.x) - MARGIN, y: Math.round(bounds.y) - MARGIN });
  const style = { width: Math.round(bounds.width) + 2 * MARGIN, height: Math.round(bounds.height) + 2 * MARGIN };
  addNode(canvas, { ...node, data: { ...node.data, presetId: FREE_FRAME }, style }, options);
}
