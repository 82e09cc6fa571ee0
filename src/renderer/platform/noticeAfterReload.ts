/** Toasts that are shown after the window has reloaded, for messages that arrive during a sign-out. */
import { currentAccount, subscribeAccount } from '../bridge/index.ts';
import { addToast, dismissToast, type Toast } from '../ui/index.ts';

const KEY = 'sorn.notice-after-reload';

type StoredNotice = Pick<Toast, 'type' | 'title' | 'message' | 'duration'>;

export function showAfterReload(notice: StoredNotice): void {
  sessionStorage.setItem(KEY, JSON.stringify(notice));
}

export function showNoticeOfLastPage(): void {
  const stored = sessionStorage.getItem(KEY);
  sessionStorage.removeItem(KEY);
  if (!stored) return;
  addToast({ ...(JSON.parse(stored) as StoredNotice), replaceKey: KEY });
  // The notice is about the account that has signed out. The next user would take it for their own work.
  const unsubscribe = subscribeAccount(() => {
    if (!currentAccount().signedIn) return;
    dismissToast(KEY);
    unsubscribe();
  });
}
