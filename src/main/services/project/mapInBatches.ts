import { setImmediate } from 'node:timers/promises';
import { slicesOf } from '../../../shared/records/slices.ts';

const ITEMS_PER_TURN = 250;

/**
 * Maps a long list in batches. An account can have thousands of boards, and processing all of them at once would block
 * the event loop.
 */
export async function mapInBatches<Item, Result>(
  items: readonly Item[],
  map: (item: Item) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  for (const slice of slicesOf(items, ITEMS_PER_TURN)) {
    if (results.length) await setImmediate();
    for (const item of slice) results.push(map(item));
  }
  return results;
}
