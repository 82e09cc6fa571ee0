/** The online items that the account used recently, and the favorites that older versions stored on this computer. */
import { isRecord, listOf } from '../../../shared/records/looseValues.ts';
import { isUuid } from '../../../shared/records/shapes.ts';
import { type Memory, recall, remember } from '../../bridge/remembered.ts';

export interface RecentItem {
  itemId: string;
  lastUsedAt: number;
}

const MOST_RECENT = 30;
const recentKey = (userId: string) => `sorn.onlineLibrary.recent.${userId}`;
const LEGACY_FAVORITES = 'sorn.onlineLibrary.favorites';
const handledKey = (userId: string) => `sorn.onlineLibrary.favoritesImported.${userId}`;

/** Returns the recently used items, newest first. */
export function readRecentItems(userId: string, memory?: Memory): RecentItem[] {
  const entries = listOf(recall(recentKey(userId), memory)).flatMap((entry) => {
    const { itemId, lastUsedAt } = isRecord(entry) ? entry : {};
    const isSound = typeof itemId === 'string' && typeof lastUsedAt === 'number' && Number.isFinite(lastUsedAt);
    return isSound ? [{ itemId, lastUsedAt }] : [];
  });
  const latestFirst = entries.sort((one, other) => other.lastUsedAt - one.lastUsedAt);
  return [...Map.groupBy(latestFirst, ({ itemId }) => itemId).values()]
    .flatMap(([first]) => first ?? [])
    .slice(0, MOST_RECENT);
}

export function noteUsedItems(userId: string, itemIds: readonly string[], memory?: Memory): void {
  const lastUsedAt = Date.now();
  const used = itemIds.map((itemId) => ({ itemId, lastUsedAt }));
  remember(
    recentKey(userId),
    [...used, ...readRecentItems(userId, memory)].slice(0, MOST_RECENT + used.length),
    memory,
  );
}

export interface LegacyFavorites {
  count: number;
  ids: string[];
  invalid: number;
}

/** Returns null if there are none or if the account has already imported them. */
export function findLegacyFavorites(userId: string | null, memory?: Memory): LegacyFavorites | null {
  if (!userId || recall(handledKey(userId), memory)) return null;
  const entries = [...new Set(listOf(recall(LEGACY_FAVORITES, memory)))];
  if (!entries.length) return null;
  const ids = new Set(entries.map((entry) => String(entry).toLowerCase()).filter(isUuid));
  const invalid = entries.filter((entry) => !isUuid(String(entry).toLowerCase())).length;
  return { count: entries.length, ids: [...ids], invalid };
}

export function markLegacyFavoritesHandled(userId: string, memory?: Memory): void {
  remember(handledKey(userId), true, memory);
}
