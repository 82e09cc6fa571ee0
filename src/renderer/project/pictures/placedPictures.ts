/**
 * Remembers which uploads had their image on a saved board. If such an image is missing later, the user has deleted it.
 * All other missing images were lost with the window and have to be restored.
 */
import type { BoardId } from '../../../shared/ids.ts';
import { listOf } from '../../../shared/records/looseValues.ts';
import { type Memory, recall, remember } from '../../bridge/remembered.ts';

const KEY = 'tarvexbrd.placed-pictures';
/** The maximum number of simultaneous uploads. */
const MOST = 2_048;

export interface PlacedPictures {
  /** The boards of the images, by the operation id of the upload. Entries of older versions have no board. */
  all(): ReadonlyMap<string, string | undefined>;
  note(operationIds: readonly string[], canvasId: BoardId): void;
  forget(operationId: string): void;
}

export function createPlacedPictures(memory?: Memory): PlacedPictures {
  // If an entry is lost, a deleted image is restored. That is better than losing an image.
  const read = () => listOf(recall(KEY, memory)).filter((entry) => typeof entry === 'string');
  const write = (ids: readonly string[]) => remember(KEY, ids.slice(-MOST), memory);
  return {
    all: () => new Map(read().map(parseEntry)),
    note: (operationIds, canvasId) =>
      write([...new Set([...read(), ...operationIds.map((operationId) => `${operationId} ${canvasId}`)])]),
    forget: (operationId) => write(read().filter((entry) => parseEntry(entry)[0] !== operationId)),
  };
}

function parseEntry(entry: string): [operationId: string, canvasId: BoardId | undefined] {
  const [operationId = '', canvasId] = entry.split(' ');
  return [operationId, canvasId];
}
