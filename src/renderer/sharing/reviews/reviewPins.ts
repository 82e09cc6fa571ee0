/** Where threads are pinned on a board, and where a card stands beside its pin. */
import type { Point, Size } from '../../../shared/board/model.ts';
import type { BoardReviewAnchor, BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import type { Scene } from '../../board/canvas/scene.ts';
import type { Viewport } from '../../board/canvas/viewportControl.ts';

export interface Spot extends Point {
  /** Of the thing that carries the pin in its upper right corner; null for a place, which the pin points at. */
  width: number | null;
}

export interface Pin {
  thread: BoardReviewThread;
  spot: Spot;
  /** Several threads at one thing stand below each other. */
  step: number;
}

interface Ground {
  scene: Scene;
  takesPlaces: boolean;
}

/** In window pixels. */
const PIN = 28;
const INSET = 6;
const GAP = 8;
const CARD = { width: 320, least: 260 };
/** What floats over the board at its edges. */
const EDGES = { top: 60, left: 96, right: 12, bottom: 12 };

/** Resolved threads are out of the way until somebody opens one from the list. */
export function pinsOf(threads: readonly BoardReviewThread[], openedId: string | null, ground: Ground): Pin[] {
  const steps = new Map<string, number>();
  return threads
    .filter(({ status, id }) => status === 'open' || id === openedId)
    .toSorted((a, b) => a.createdAt.localeCompare(b.createdAt))
    .flatMap((thread) => {
      const spot = spotOf(thread.anchor, ground);
      if (!spot) return [];
      const key = thread.anchor.nodeId ?? thread.id;
      const step = steps.get(key) ?? 0;
      steps.set(key, step + 1);
      return { thread, spot, step };
    });
}

/** Null when what it was pinned to is gone, or lies on another board. */
export function spotOf({ kind, x, y, nodeId }: BoardReviewAnchor, { scene, takesPlaces }: Ground): Spot | null {
  if (kind === 'board') return takesPlaces ? { x, y, width: null } : null;
  const item = scene.byId.get(nodeId);
  return item ? { x: item.x, y: item.y, width: item.width } : null;
}

/** From the board's left edge to what the pin hangs on, in window pixels. Outside of its thing it would lie on a neighbor. */
export function pinLeft({ x, width }: Spot, zoom: number): number {
  return width === null ? x * zoom : x * zoom + Math.max(width * zoom, PIN + 2 * INSET);
}

/** Right of what is talked about, or left of it where the window ends; without a pin at the edge of the board. */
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
