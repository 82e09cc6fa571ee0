/** The account's favorites. The server stores them, and the last known list is cached for offline starts. */
import { createStore } from 'zustand/vanilla';
import type { OnlineLibraryCalls } from '../../../shared/channels/onlineLibrary.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { listOf } from '../../../shared/records/looseValues.ts';
import { currentAccount, invokeMain } from '../../bridge/index.ts';
import { recall, remember } from '../../bridge/remembered.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { addToast } from '../../ui/index.ts';
import { findLegacyFavorites, markLegacyFavoritesHandled } from './usedItems.ts';

/**
 * Takes the type from the successful answer, so it follows the channel definition.
 */
type AccountScope = Extract<
  OnlineLibraryCalls['online-library:favorites-list']['answer'],
  { success: true }
>['accountScope'];

export interface OnlineFavorites {
  /** Sorted by time, newest first. */
  ids: readonly string[];
  /** The account scope of the main process. Changes are only accepted for this account. */
  scope: AccountScope | null;
}

/**
 * The refusals that have a text of their own; other codes use the text for 'other'.
 */
const FAILURES = ['favorites_limit_reached', 'favorites_item_unavailable'] as const;
/**
 * The most ids sent in one import.
 */
const MOST_IMPORTED = 500;

export const onlineFavorites = createStore<OnlineFavorites>(() => ({ ids: [], scope: null }));

/**
 * Contains the user id, so accounts on the same computer do not share a cached list.
 */
const memoryKey = () => `sorn.onlineLibrary.knownFavorites.${currentAccount().userId}`;

export async function readFavorites(): Promise<void> {
  const answer = await invokeMain('online-library:favorites-list', {});
  if (answer.success) {
    // Favorites that are no longer available are left out of both the store and the cache.
    const ids = answer.favorites.filter(({ available }) => available).map(({ itemId }) => itemId);
    onlineFavorites.setState({ ids, scope: answer.accountScope });
    remember(memoryKey(), ids);
    return;
  }
  console.warn('[library] the favorites could not be read:', answer.error);
  // After a refusal, a list already in memory is preferred to the cached one, which mainly serves
  // a start without a connection.
  const { ids } = onlineFavorites.getState();
  // The cached value is not trusted to have the right shape: a non-list or entries that are not
  // strings must not reach the store.
  const known = listOf(recall(memoryKey())).filter((id) => typeof id === 'string');
  onlineFavorites.setState({ ids: ids.length ? ids : known, scope: answer.accountScope });
}

/** Updates the list at once, and reverts it if the server refuses the change. */
export async function toggleFavorite(itemId: string): Promise<void> {
  const { ids, scope } = onlineFavorites.getState();
  const value = !ids.includes(itemId);
  // Reads the store at each call instead of using the `ids` from above, so changes to other items
  // during the request survive a revert. An added item goes to the front, as the newest.
  const withItem = (isIn: boolean) => {
    const others = onlineFavorites.getState().ids.filter((id) => id !== itemId);
    onlineFavorites.setState({ ids: isIn ? [itemId, ...others] : others });
  };
  withItem(value);
  // A rejected call is turned into the same form as a refusal, so both are reverted and reported
  // below. The scope is only sent if it is known.
  const answer = await invokeMain('online-library:favorites-set', {
    itemId,
    value,
    ...(scope && { accountScope: scope }),
  }).catch((error) => ({ success: false as const, error: messageOf(error) }));
  if (answer.success) return;
  withItem(!value);
  const failure = FAILURES.find((code) => code === answer.error) ?? 'other';
  const message = commonFailureTextOr(answer.error, i18n.t(`library:online.favoriteFailures.${failure}`));
  addToast({ type: 'error', message });
}

/** Runs once for each account. */
export async function importLegacyFavorites(): Promise<void> {
  const { userId } = currentAccount();
  const { scope } = onlineFavorites.getState();
  const found = findLegacyFavorites(userId);
  // Without an account, older favorites or a scope, nothing is marked as handled, so a later call
  // can try again.
  if (!userId || !found || !scope) return;
  const itemIds = found.ids.slice(0, MOST_IMPORTED);
  // If none of the found ids can be sent, the request is skipped, but the rest still runs and
  // reports them as skipped.
  const answer = itemIds.length
    ? await invokeMain('online-library:favorites-import', { itemIds, accountScope: scope })
    : { success: true as const, imported: 0, alreadyPresent: 0 };
  // Returns before the mark is set, so a failed import is tried again later.
  if (!answer.success) return console.warn('[library] older favorites could not be imported:', answer.error);
  markLegacyFavoritesHandled(userId);
  // Everything found but neither imported nor already present, including invalid ids and those
  // beyond the limit. With 2 found, 1 imported and 0 present, 1 was skipped.
  const skipped = found.count - answer.imported - answer.alreadyPresent;
  const message = i18n.t('library:online.favoritesImported', { imported: answer.imported, skipped });
  addToast({ type: skipped ? 'warning' : 'success', message });
}
