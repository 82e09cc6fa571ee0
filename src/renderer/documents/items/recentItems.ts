/** Remembers when the account last opened its slides on this computer, so that lists show recent ones first. */
import { recordOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';

type OpenedTimes = Readonly<Record<string, number>>;

const MOST_ITEMS = 100;

const keyOf = (userId: string) => `sorn.recentSlides.${userId}`;

export function recentItems(userId = currentExpectedUserId()): OpenedTimes {
  if (!userId) return {};
  try {
    const stored = Object.entries(recordOf(JSON.parse(localStorage.getItem(keyOf(userId)) ?? '{}')));
    return Object.fromEntries(stored.filter((entry): entry is [string, number] => Number.isFinite(entry[1])));
  } catch {
    return {}; // Lists are then sorted by the last change.
  }
}

export function touchRecentItem(id: string, now = Date.now(), userId = currentExpectedUserId()): void {
  if (!userId || !id || !Number.isFinite(now)) return;
  const newest = Object.entries({ ...recentItems(userId), [id]: now })
    .sort(([, a], [, b]) => b - a)
    .slice(0, MOST_ITEMS);
  try {
    localStorage.setItem(keyOf(userId), JSON.stringify(Object.fromEntries(newest)));
  } catch {
    // The storage is full. Only the order of lists depends on it.
  }
}

/** Compares by the last opening or change, whichever is later. The latest comes first. */
export function byLastUse(opened: OpenedTimes) {
  const time = ({ id, updatedAt }: { id: string; updatedAt: string | null }) =>
    Math.max(Date.parse(updatedAt ?? '') || 0, memberOf(opened, id) ?? 0);
  return (a: { id: string; updatedAt: string | null }, b: { id: string; updatedAt: string | null }) =>
    time(b) - time(a);
}
