import type { Size } from '../../../../shared/board/model.ts';

/** Yields the pixels of each connected area. Pixels that only touch at their corners are connected, too. */
export function* connectedAreas(isInside: Uint8Array, { width, height }: Size): Generator<number[]> {
  const isSeen = new Uint8Array(isInside.length);
  for (let start = 0; start < isInside.length; start += 1) {
    if (!isInside[start] || isSeen[start]) continue;
    const area = [start];
    isSeen[start] = 1;
    // The list grows during this loop.
    for (const pixel of area) {
      const x = pixel % width;
      const y = (pixel - x) / width;
      for (let row = Math.max(0, y - 1); row <= Math.min(height - 1, y + 1); row += 1) {
        for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column += 1) {
          const next = row * width + column;
          if (!isInside[next] || isSeen[next]) continue;
          isSeen[next] = 1;
          area.push(next);
        }
      }
    }
    yield area;
  }
}
