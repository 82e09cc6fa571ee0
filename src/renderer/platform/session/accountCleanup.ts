import type { AccountCleanup } from '../../../shared/channels/auth.ts';

type Cleanup = (event: AccountCleanup) => void | Promise<void>;

const cleanups = new Set<Cleanup>();

/**
 * For what outlives the page: files of the browser, local storage, the address. Stores in memory need nothing, because
 * the window loads its page anew when the account leaves it.
 */
export function onAccountCleanup(cleanup: Cleanup): () => void {
  cleanups.add(cleanup);
  return () => cleanups.delete(cleanup);
}

let loadCleanups: () => Promise<unknown> = () => Promise.resolve();

/** Some modules are loaded late, and clean up only once they are there. */
export function loadBeforeCleanup(load: () => Promise<unknown>): void {
  loadCleanups = load;
}

/** One store that fails to clear does not keep the others from it. */
export async function cleanUpAccount(event: AccountCleanup): Promise<void> {
  await loadCleanups().catch((error) => console.warn('[account] some cleanups are missing:', error));
  const settled = await Promise.allSettled([...cleanups].map(async (cleanup) => cleanup(event)));
  for (const result of settled) {
    if (result.status === 'rejected') console.warn('[account] local cleanup failed:', result.reason);
  }
}
