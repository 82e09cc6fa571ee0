import type { Point } from '../../../shared/board/model.ts';

type PointerLike = { clientX?: unknown; clientY?: unknown; getCoalescedEvents?: () => PointerLike[] };

/**
 * Returns every distinct pointer position since the last event, in window coordinates. The browser merges fast
 * movements into one event.
 */
export function coalescedPointerPoints(event: PointerLike | { nativeEvent: PointerLike }): Point[] {
  const native: PointerLike = 'nativeEvent' in event ? event.nativeEvent : event;
  const points: Point[] = [];
  for (const { clientX, clientY } of [...(native.getCoalescedEvents?.() ?? []), native]) {
    if (!Number.isFinite(clientX) || !Number.isFinite(clientY)) continue;
    const point = { x: Number(clientX), y: Number(clientY) };
    const last = points.at(-1);
    if (last?.x !== point.x || last.y !== point.y) points.push(point);
  }
  return points;
}
