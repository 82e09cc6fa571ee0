import type { AppWindow } from '../../../desktop/contract.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';

/**
 * Closes an auxiliary window as soon as the account changes or signs out. The window is destroyed without questions,
 * because its content belongs to the previous user.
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
