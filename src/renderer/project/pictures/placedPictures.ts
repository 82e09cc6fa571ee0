/**
 * Remembers which uploads had their picture on a board that was kept. One that is missing there later was deleted; one
 * that never got there was lost with the window and has to be put back.
 */
const KEY = 'tarvexbrd.placed-pictures';
/** As many as can be on their way at all. */
const MOST = 2_048;

export interface PlacedPictures {
  /** By the operation of their upload. */
  all(): ReadonlySet<string>;
  note(operationIds: readonly string[]): void;
  forget(operationId: string): void;
}

export function createPlacedPictures(storage: () => Pick<Storage, 'getItem' | 'setItem'> = () => localStorage) {
  function read(): string[] {
    try {
      const stored: unknown = JSON.parse(storage().getItem(KEY) ?? '[]');
      return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
    } catch {
      return []; // A deleted picture that comes back is better than one that is lost.
    }
  }
  function write(ids: readonly string[]): void {
    try {
      storage().setItem(KEY, JSON.stringify(ids.slice(-MOST)));
    } catch {
      // As above.
    }
  }
  return {
    all: () => new Set(read()),
    note: (operationIds: readonly string[]) => write([...new Set([...read(), ...operationIds])]),
    forget: (operationId: string) => write(read().filter((id) => id !== operationId)),
  } satisfies PlacedPictures;
}
