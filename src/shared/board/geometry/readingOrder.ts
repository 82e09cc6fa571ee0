/** Sorts cards in reading order: row by row, and from left to right within a row. */

interface Card {
  id: string;
  x: number;
  y: number;
  height?: number;
}

export function readingOrderIds(cards: readonly Card[]): string[] {
  return readingRows(cards).flatMap((row) => row.map(({ id }) => id));
}

/** A card belongs to a row if its top is above the middle of the row. */
export function readingRows<Item extends Card>(cards: readonly Item[]): Item[][] {
  const rows: { top: number; height: number; cards: Item[] }[] = [];
  const placed = cards.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y));
  for (const card of placed.toSorted((first, second) => first.y - second.y || first.x - second.x)) {
    const row = rows.at(-1);
    const height = card.height ?? 0;
    if (row && card.y < row.top + row.height / 2) {
      row.cards.push(card);
      row.height = Math.max(row.height, height);
    } else {
      rows.push({ top: card.y, height, cards: [card] });
    }
  }
  return rows.map((row) => row.cards.toSorted((first, second) => first.x - second.x));
}
