import { findFreeNodePosition } from '../../../shared/board/nodes/placement.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { PICTURE_SIDE } from '../nodes/picture/newPicture.ts';
import { addPictures } from './pictures.ts';

const GAP = 24;

/** For pictures that were made of something on the board: they stand to its right, one after the other. */
export function addPictureBeside(canvas: BoardCanvasCore, nodeId: string, picture: File): Promise<boolean> {
  const { scene } = canvas.state.getState();
  const item = scene.byId.get(nodeId);
  const start = item ? { x: item.x + item.width + GAP, y: item.y } : canvas.viewport.visible();
  const taken = scene.items
    .filter((other) => other.node.type !== 'frameNode')
    .map(({ x, y, width, height }) => ({ position: { x, y }, style: { width, height } }));
  const free = findFreeNodePosition(start, taken, PICTURE_SIDE, PICTURE_SIDE, GAP);
  canvas.viewport.reveal({ ...free, width: PICTURE_SIDE, height: PICTURE_SIDE });
  return addPictures(canvas, [picture], { x: free.x + PICTURE_SIDE / 2, y: free.y + PICTURE_SIDE / 2 });
}
