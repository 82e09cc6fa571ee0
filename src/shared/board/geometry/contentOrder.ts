/**
 * Sorts different items for programs that show them below each other. Rows as in `readingOrder.ts` only suit cards of a
 * similar height: beside a tall photo, a column of notes would become one row.
 */
import type { Rect } from './rects.ts';

export interface ContentItem extends Rect {
  isImage: boolean;
}

/** Items that were arranged by hand can overlap by this part of their size, and still be in different rows or columns. */
const OVERLAP = 0.1;

/** Separates rows and columns where there is empty space, until only single items are left. */
export function inContentOrder<Item extends ContentItem>(items: readonly Item[]): readonly Item[] {
  const order: Item[] = [];
  // If each removed item was followed by sorting again, copying a large board would freeze the window for seconds.
  let fromTop = items.toSorted((one, other) => one.y - other.y || one.x - other.x);
  let fromLeft = sortedBy(items, 'x');
  while (fromTop.length > 1) {
    const rows = split(fromTop, 'y', 'height');
    const parts = rows.length > 1 ? withCaptions(rows) : split(fromLeft, 'x', 'width');
    if (parts.length > 1) return [...order, ...parts.flatMap(inContentOrder)];
    // Everything overlaps, such as texts on a photo.
    const [first] = fromTop;
    if (first) order.push(first);
    fromTop = fromTop.slice(1);
    fromLeft = fromLeft.filter((item) => item !== first);
  }
  return [...order, ...fromTop];
}

const sortedBy = <Item extends Rect>(items: readonly Item[], start: 'x' | 'y') =>
  items.toSorted((one, other) => one[start] - other[start]);

/** The items must be sorted by `start`. */
function split<Item extends Rect>(items: readonly Item[], start: 'x' | 'y', size: 'width' | 'height'): Item[][] {
  const parts: Item[][] = [];
  let end = 0;
  for (const item of items) {
    const itemEnd = item[start] + item[size] * (1 - OVERLAP);
    const part = parts.at(-1);
    if (part && item[start] < end) {
      part.push(item);
      end = Math.max(end, itemEnd);
    } else {
      parts.push([item]);
      end = itemEnd;
    }
  }
  return parts;
}

/**
 * If each photo of a row has a text below or above it, returns each photo with its text instead of the two rows. Otherwise,
 * the photos would be separated from their captions.
 */
function withCaptions<Item extends ContentItem>(rows: readonly Item[][]): Item[][] {
  const parts: Item[][] = [];
  let index = 0;
  while (index < rows.length) {
    const [row = [], next = [], following = []] = rows.slice(index, index + 3);
    const columns = split(sortedBy([...row, ...next], 'x'), 'x', 'width');
    const hasCaptions =
      columns.length > 1 &&
      row.every(({ isImage }) => isImage === row[0]?.isImage) &&
      columns.every(([one, other, ...more]) => other && one?.isImage !== other.isImage && more.length === 0) &&
      // A text between two photos belongs to the closer one.
      gapBetween(row, next) <= gapBetween(next, following);
    parts.push(...(hasCaptions ? columns : [row]));
    index += hasCaptions ? 2 : 1;
  }
  return parts;
}

function gapBetween(above: readonly Rect[], below: readonly Rect[]): number {
  return Math.min(...below.map(({ y }) => y)) - Math.max(...above.map(({ y, height }) => y + height));
}
