type Cleanup = () => void | Promise<void>;

const cleanups = new Set<Cleanup>();

/** A store that keeps something of the account clears it here when the account leaves this window. */
export function onAccountCleanup(cleanup: Cleanup): () => void {
  cleanups.add(cleanup);
  return () => cleanups.delete(cleanup);
}

/** One store that fails to clear does not keep the others from it. */
export async function cleanUpAccount(): Promise<void> {
  const settled = await Promise.allSettled([...cleanups].map(async (cleanup) => cleanup()));
  for (const result of settled) {
    if (result.status === 'rejected') console.warn('[account] local cleanup failed:', result.reason);
  }
}
