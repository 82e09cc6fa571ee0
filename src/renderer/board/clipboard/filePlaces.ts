/**
 * Finds one place for files that are added together. Otherwise, each kind of file would look for a free place by itself, and
 * they could end up on different sides of a crowded board.
 */
import { documentKindOf } from '../../../shared/board/assets/boardDocuments.ts';
import { nearestFreePlace } from '../../../shared/board/geometry/freePlace.ts';
import { containsPoint, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { clampNumber } from '../../../shared/records/numbers.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { withRoomForPage } from '../files/documentNode.ts';
import { takenAreas } from '../gestures/freePlace.ts';
import { PICTURE_SIDE } from '../nodes/picture/newPicture.ts';

const GAP = 24;
const MIN_COLUMNS = 4;
const WINDOW_RATIO = 1.5;

export interface FilePlaces {
  /** Returns the top left corner of the file's card. */
  positionOf: (file: File) => Point;
  /** The middle of the first row of images, and the y position under which it starts. */
  images: { at: Point; below: number };
}

/**
 * Places the cards around the given point, in the order of the files, and leaves room for images in rows below them. Also
 * scrolls there.
 */
export function findFilePlaces(
  canvas: BoardCanvasCore,
  cards: readonly File[],
  about: Point,
  imageCount = 0,
): FilePlaces {
  const { size } = BOARD_NODE_KINDS.documentFileNode;
  const heights = cards.map(({ name }) => withRoomForPage({ ...size }, documentKindOf(name)).height);
  const card = { width: size.width, height: Math.max(...heights, 0) };
  const cardRows = sizeOfRows(cards.length, card);
  // The sizes of the images are not known yet.
  const imageRows = sizeOfRows(imageCount, { width: PICTURE_SIDE, height: PICTURE_SIDE });
  const width = Math.max(cardRows.width, imageRows.width);
  const height = cardRows.height + (imageCount && GAP + imageRows.height);
  const area = findFreeArea(canvas, { width, height }, about);
  const middle = area.x + width / 2;
  const [left, top] = [Math.round(middle - cardRows.width / 2), Math.round(area.y)];
  const columns = columnsFor(cards.length);
  const positions = new Map(
    cards.map((file, index) => {
      const x = left + (index % columns) * (card.width + GAP);
      return [file, { x, y: top + Math.floor(index / columns) * (card.height + GAP) }];
    }),
  );
  return {
    positionOf: (file) => positions.get(file) ?? { x: left, y: top },
    images: { at: { x: middle, y: top }, below: top + cardRows.height },
  };
}

/** Finds a free area around the given point, inside the frame there if it fits. Also scrolls there. */
export function findFreeArea(canvas: BoardCanvasCore, { width, height }: Size, about: Point): Rect {
  const wanted = { x: about.x - width / 2, y: about.y - height / 2, width, height };
  const frame = canvas.storedScene().frames.findLast((one) => containsPoint(one, about));
  if (frame && width <= frame.width && height <= frame.height) {
    wanted.x = keepInside(wanted.x, frame.x, frame.width - width);
    wanted.y = keepInside(wanted.y, frame.y, frame.height - height);
  }
  const area = nearestFreePlace(wanted, takenAreas(canvas), GAP);
  canvas.showAdded(area);
  return area;
}

/** Up to four files are arranged in one row, and more in rows with about the proportions of a window. */
export function columnsFor(count: number): number {
  return Math.max(MIN_COLUMNS, Math.ceil(Math.sqrt(count * WINDOW_RATIO)));
}

/** Leaves a margin if there is room for it. */
export function keepInside(position: number, start: number, room: number): number {
  const margin = Math.min(GAP, room / 2);
  return clampNumber(position, start + margin, start + room - margin);
}

function sizeOfRows(count: number, { width, height }: Size): Size {
  const columns = columnsFor(count);
  const lengthOf = (items: number, size: number) => Math.max(0, items * (size + GAP) - GAP);
  return { width: lengthOf(Math.min(count, columns), width), height: lengthOf(Math.ceil(count / columns), height) };
}
