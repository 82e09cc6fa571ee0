import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { freeBeside, freeInView, zoomOutToShowBoth } from '../canvas/freePlaces.ts';
import { PICTURE_SIDE } from '../nodes/picture/newPicture.ts';
import { addPictures, type PictureImport } from './pictures.ts';

const SIZE = { width: PICTURE_SIDE, height: PICTURE_SIDE };

/** Adds images that were made from a node, next to that node. They cover no other node, and both stay visible. */
export function addPicturesBeside(
  canvas: BoardCanvasCore,
  nodeId: string,
  pictures: readonly File[],
  options?: PictureImport,
): Promise<boolean> {
  // The scene of `state` is no longer updated after the user has left the board.
  const scene = canvas.storedScene();
  const source = scene.byId.get(nodeId);
  const free = source ? freeBeside(scene, source, SIZE) : freeInView(canvas, SIZE);
  if (source) zoomOutToShowBoth(canvas, source, free);
  return addPictures(canvas, pictures, { x: free.x + PICTURE_SIDE / 2, y: free.y + PICTURE_SIDE / 2 }, options);
}
