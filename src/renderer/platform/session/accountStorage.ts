import type { AccountCleanup } from '../../../shared/channels/auth.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';

/**
 * Removes the entries of a deleted account from local storage, such as names of clients and of saved files. Their keys
 * contain the user id. After a sign-out they stay, because the same user may sign in again.
 */
export function clearStorageOfDeletedAccount({ reason }: AccountCleanup): void {
  const userId = currentExpectedUserId();
  if (reason !== 'account-deleted' || !userId) return;
  for (const key of Object.keys(localStorage)) if (key.includes(userId)) localStorage.removeItem(key);
}
