/** A notice that the next load of this window shows, for what is learned while the account leaves it. */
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
