/** Toasts that are shown after the window has reloaded, for messages that arrive during a sign-out. */
import { addToast, type Toast } from '../ui/index.ts';

const KEY = 'sorn.notice-after-reload';

type StoredNotice = Pick<Toast, 'type' | 'title' | 'message' | 'duration'>;

export function showAfterReload(notice: StoredNotice): void {
  sessionStorage.setItem(KEY, JSON.stringify(notice));
}

export function showNoticeOfLastPage(): void {
  const stored = sessionStorage.getItem(KEY);
  sessionStorage.removeItem(KEY);
  if (stored) addToast(JSON.parse(stored) as StoredNotice);
}
