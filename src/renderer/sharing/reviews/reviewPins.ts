/** Calculates the positions of the comment pins on a board, and of the card beside an open pin. */

import type { Point, Size } from '../../../shared/board/model.ts';
import type { BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import type { BoardId } from '../../../shared/ids.ts';
import { findItem, type Scene } from '../../board/canvas/scene.ts';
import type { Viewport } from '../../board/canvas/viewportControl.ts';

export interface Spot extends Point {
  /** The width of the node, whose upper right corner has the pin; null for a free position. */
  width: number | null;
}

export interface Pin {
  thread: BoardReviewThread;
  spot: Spot;
  /** The index among the pins of the same node, which are stacked vertically. */
  step: number;
}

interface ShownBoard {
  scene: Scene;
  canvasId: BoardId;
}

/** In window pixels, like the following sizes. */
const PIN = 28;
const INSET = 6;
const GAP = 8;
const CARD = { width: 320, least: 260 };
/** The space for the toolbars that cover the edges of the board. */
const EDGES = { top: 60, left: 96, right: 12, bottom: 12 };

/** Leaves out resolved threads, except for the one that is open. */
export function pinsOf(threads: readonly BoardReviewThread[], openedId: string | null, shown: ShownBoard): Pin[] {
  const steps = new Map<string, number>();
  return threads
    .filter(({ status, id }) => status === 'open' || id === openedId)
    .toSorted((a, b) => a.createdAt.localeCompare(b.createdAt))
    .flatMap((thread) => {
      const spot = spotOf(thread, shown);
      if (!spot) return [];
      const { nodeId } = thread.anchor;
      const key = (nodeId && findItem(shown.scene, nodeId)?.id) ?? thread.id;
      const step = steps.get(key) ?? 0;
      steps.set(key, step + 1);
      return { thread, spot, step };
    });
}

/** Returns null if the position is on another board, or the node is on another board or deleted. */
export function spotOf(
  { anchor, canvasId }: Pick<BoardReviewThread, 'anchor' | 'canvasId'>,
  shown: ShownBoard,
): Spot | null {
  if (anchor.kind === 'board') return canvasId === shown.canvasId ? { x: anchor.x, y: anchor.y, width: null } : null;
  const item = findItem(shown.scene, anchor.nodeId);
  return item ? { x: item.x, y: item.y, width: item.width } : null;
}

/**
 * Returns the distance from the board's origin in window pixels. The pin stays inside its node, because outside it
 * would cover a neighbor.
 */
export function pinLeft({ x, width }: Spot, zoom: number): number {
  return width === null ? x * zoom : x * zoom + Math.max(width * zoom, PIN + 2 * INSET);
}

/**
 * Places the card to the right of the node, or to the left if there is no room. Without a pin, it is at the edge of the
 * board.
 */
export function cardPlace(spot: Spot | null, { x, y, zoom }: Viewport, { width, height }: Size): Point {
  const most = { x: width - CARD.width - EDGES.right, y: height - CARD.least - EDGES.bottom };
  if (!spot) return { x: most.x, y: EDGES.top };
  const corner = { x: spot.x * zoom + x, y: spot.y * zoom + y };
  const isPlace = spot.width === null;
  const right = corner.x + (spot.width === null ? PIN : spot.width * zoom) + GAP;
  const left = corner.x - GAP - CARD.width;
  return {
    x: clamp(right > most.x && left >= EDGES.left ? left : right, EDGES.left, most.x),
    y: clamp(corner.y - (isPlace ? PIN : 0), EDGES.top, most.y),
  };
}

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
