/**
 * Remembers which uploads had their image on a saved board. If such an image is missing later, the user has deleted it.
 * All other missing images were lost with the window and have to be restored.
 */
import { listOf } from '../../../shared/records/looseValues.ts';
import { type Memory, recall, remember } from '../../bridge/remembered.ts';

const KEY = 'tarvexbrd.placed-pictures';
/** The maximum number of simultaneous uploads. */
const MOST = 2_048;

export interface PlacedPictures {
  /** The operation ids of the uploads. */
  all(): ReadonlySet<string>;
  note(operationIds: readonly string[]): void;
  forget(operationId: string): void;
}

export function createPlacedPictures(memory?: Memory): PlacedPictures {
  // If an entry is lost, a deleted image is restored. That is better than losing an image.
  const read = () => listOf(recall(KEY, memory)).filter((id) => typeof id === 'string');
  const write = (ids: readonly string[]) => remember(KEY, ids.slice(-MOST), memory);
  return {
    all: () => new Set(read()),
    note: (operationIds: readonly string[]) => write([...new Set([...read(), ...operationIds])]),
    forget: (operationId: string) => write(read().filter((id) => id !== operationId)),
  };
}
