import type { AppWindow } from '../../../desktop/contract.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';

/**
 * Closes an auxiliary window as soon as another account, or none, is signed in. Destroying it skips every question:
 * what the window shows belongs to somebody who is no longer here.
 */
export function closeOnAccountChange(
  window: AppWindow | null | undefined,
  { userId = authSessionProvider.captureAccountScope().userId }: { userId?: string | null } = {},
): () => void {
  if (!window || window.destroyed) return () => {};
  const unsubscribe = authSessionProvider.subscribeSessionChanges((change) => {
    if (window.destroyed) unsubscribe();
    else if ((change.userId ?? null) !== userId) window.destroy();
  });
  window.once('closed', unsubscribe);
  return unsubscribe;
}
