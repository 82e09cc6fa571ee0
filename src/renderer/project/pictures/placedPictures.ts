/**
 * Remembers which uploads had their picture on a board that was kept. One that is missing there later was deleted; one
 * that never got there was lost with the window and has to be put back.
 */
import { listOf } from '../../../shared/records/looseValues.ts';
import { type Memory, recall, remember } from '../../bridge/remembered.ts';

const KEY = 'tarvexbrd.placed-pictures';
/** As many as can be on their way at all. */
const MOST = 2_048;

export interface PlacedPictures {
  /** By the operation of their upload. */
  all(): ReadonlySet<string>;
  note(operationIds: readonly string[]): void;
  forget(operationId: string): void;
}

export function createPlacedPictures(memory?: Memory): PlacedPictures {
  // What is forgotten comes back: a deleted picture on its board is better than a lost one.
  const read = () => listOf(recall(KEY, memory)).filter((id) => typeof id === 'string');
  const write = (ids: readonly string[]) => remember(KEY, ids.slice(-MOST), memory);
  return {
    all: () => new Set(read()),
    note: (operationIds: readonly string[]) => write([...new Set([...read(), ...operationIds])]),
    forget: (operationId: string) => write(read().filter((id) => id !== operationId)),
  };
}
