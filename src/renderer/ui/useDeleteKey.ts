import { useRef } from 'react';

/** Nobody notices faster that another item has the focus. */
const REACTION_MS = 300;

/**
 * For lists that focus the next item after a deletion. A held or quickly repeated Delete key would also remove that
 * item.
 */
export function useDeleteKey() {
  const blockedAt = useRef(Number.NEGATIVE_INFINITY);
  return {
    /** Call this when the next item gets the focus. */
    block(): void {
      blockedAt.current = performance.now();
    },
    isBlocked: ({ repeat }: { repeat: boolean }): boolean =>
      repeat || performance.now() - blockedAt.current < REACTION_MS,
  };
}
