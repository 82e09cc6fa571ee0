import type { AccountCleanup } from '../../../shared/channels/auth.ts';

type Cleanup = (event: AccountCleanup) => void | Promise<void>;

const cleanups = new Set<Cleanup>();

/**
 * Registers a cleanup for data that survives a reload: IndexedDB, local storage, the address. In-memory stores need
 * none, because the window reloads its page when the account is signed out.
 */
export function onAccountCleanup(cleanup: Cleanup): () => void {
  cleanups.add(cleanup);
  return () => cleanups.delete(cleanup);
}

let loadCleanups: () => Promise<unknown> = () => Promise.resolve();

/** Some modules are loaded on demand. `load` imports those that register a cleanup, so that none is missed. */
export function loadBeforeCleanup(load: () => Promise<unknown>): void {
  loadCleanups = load;
}

/** Runs all cleanups, even if one of them fails. */
export async function cleanUpAccount(event: AccountCleanup): Promise<void> {
  await loadCleanups().catch((error) => console.warn('[account] some cleanups are missing:', error));
  const settled = await Promise.allSettled([...cleanups].map(async (cleanup) => cleanup(event)));
  for (const result of settled) {
    if (result.status === 'rejected') console.warn('[account] local cleanup failed:', result.reason);
  }
}
