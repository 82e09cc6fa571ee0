import type { AccountCleanup } from '../../../shared/channels/auth.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';

/**
 * Removes what local storage holds for an account that was deleted, such as names of clients and of saved files. The key of
 * such an entry contains the user id. After a sign-out it stays, because the same person comes back to it.
 */
export function clearStorageOfDeletedAccount({ reason }: AccountCleanup): void {
  const userId = currentExpectedUserId();
  if (reason !== 'account-deleted' || !userId) return;
  for (const key of Object.keys(localStorage)) if (key.includes(userId)) localStorage.removeItem(key);
}
