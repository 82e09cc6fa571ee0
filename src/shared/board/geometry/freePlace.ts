import { overlaps, type Rect } from './rects.ts';

/**
 * Returns the nearest position directly above, below or beside the wanted one where the rectangle overlaps none of the
 * others.
 */
export function nearestFreePlace(wanted: Rect, taken: readonly Rect[], gap: number): Rect {
  const isFree = (rect: Rect) => !taken.some((other) => overlaps(rect, other));
  if (isFree(wanted)) return wanted;
  const beside = taken.flatMap((other): Rect[] => [
    { ...wanted, x: other.x + other.width + gap },
    { ...wanted, x: other.x - gap - wanted.width },
    { ...wanted, y: other.y + other.height + gap },
    { ...wanted, y: other.y - gap - wanted.height },
  ]);
  const distance = ({ x, y }: Rect) => Math.abs(x - wanted.x) + Math.abs(y - wanted.y);
  return beside.toSorted((first, second) => distance(first) - distance(second)).find(isFree) ?? wanted;
}
