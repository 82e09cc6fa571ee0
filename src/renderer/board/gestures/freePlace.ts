import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import { findFreeNodePosition } from '../../../shared/board/nodes/placement.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { documentOf, withRoomForPage } from '../files/documentNode.ts';

const GAP = 24;

/** Finds a free place for a new node near the center of the visible area, or near `about`. */
export function findFreePlace(canvas: BoardCanvasCore, size: Size, about?: Point): Point {
  const shown = canvas.viewport.visible();
  const { x, y } = about ?? { x: shown.x + shown.width / 2, y: shown.y + shown.height / 2 };
  const taken = takenAreas(canvas).map(({ x: left, y: top, width, height }) => ({
    position: { x: left, y: top },
    style: { width, height },
  }));
  const start = { x: x - size.width / 2, y: y - size.height / 2 };
  return findFreeNodePosition(start, taken, size.width, size.height, GAP);
}

/**
 * Returns the areas that new nodes must not cover. After the user has left the board, only `storedScene` contains the nodes
 * that were added since.
 */
export function takenAreas(canvas: BoardCanvasCore): Rect[] {
  const nodes = canvas.storedScene().items.filter(({ node }) => node.type !== 'frameNode');
  return [
    ...nodes.map((item) => {
      const document = documentOf(item.node);
      return document?.previewAssetId === null ? withRoomForPage(item, document.kind) : item;
    }),
    ...arrivingAreas(canvas),
  ];
}

/** Returns the areas of the images and documents that are still being added to the board. */
export function arrivingAreas({ state, assets }: BoardCanvasCore): Rect[] {
  const images = state.getState().arriving.map(({ item }) => item);
  const documents = assets.documents?.arriving.getState() ?? [];
  return [...images, ...documents.map((document) => withRoomForPage(document, document.kind))];
}
