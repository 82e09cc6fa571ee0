import type { AppWindow } from '../../../desktop/contract.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';

/**
 * Closes an auxiliary window as soon as the account changes or signs out. The window is destroyed without questions,
 * because its content belongs to the previous user. With `keepWhenExpired`, it stays open if the session has only
 * expired, so that the same user can sign in again and continue.
 */
export function closeOnAccountChange(
  window: AppWindow | null | undefined,
  {
    userId = authSessionProvider.captureAccountScope().userId,
    keepWhenExpired = false,
  }: { userId?: string | null; keepWhenExpired?: boolean } = {},
): () => void {
  if (!window || window.destroyed) return () => {};
  const unsubscribe = authSessionProvider.subscribeSessionChanges((change) => {
    if (window.destroyed) return unsubscribe();
    const canContinue = keepWhenExpired && authSessionProvider.getReauthState()?.userId === userId;
    if ((change.userId ?? null) !== userId && !canContinue) window.destroy();
  });
  window.once('closed', unsubscribe);
  return unsubscribe;
}
