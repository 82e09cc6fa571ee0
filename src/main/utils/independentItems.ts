import { codeOf, messageOf } from '../../shared/errors/codedError.ts';

/**
 * Runs the task for one item after the other. An error is only logged, so that one file that another program has locked
 * doesn't stop the work on all items after it.
 */
export async function forEachIndependently<Item>(
  items: Iterable<Item>,
  log: string,
  task: (item: Item) => Promise<unknown>,
): Promise<void> {
  for (const item of items) {
    try {
      await task(item);
    } catch (error) {
      console.warn(log, codeOf(error) ?? messageOf(error));
    }
  }
}
