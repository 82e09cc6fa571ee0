/** The favorite results of the account, which are synced between its computers. */
import { createStore } from 'zustand/vanilla';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

interface Favorites {
  status: 'loading' | 'failed' | 'ready';
  /** Sorted by time, newest first. */
  ids: readonly string[];
}

export const favorites = createStore<Favorites>(() => ({ status: 'loading', ids: [] }));

export async function loadFavorites(): Promise<void> {
  try {
    const answer = await invokeMain('history:list-favorites');
    if (!answer.success) throw codedError(answer.error);
    favorites.setState({ status: 'ready', ids: answer.historyIds });
  } catch (error) {
    console.warn('[History] the favorites could not be read:', messageOf(error));
    favorites.setState((before) => (before.status === 'ready' ? before : { status: 'failed', ids: [] }));
  }
}

/** Updates the star at once, and reverts it if the server does not save the change. */
export async function setFavorites(historyIds: readonly string[], isFavorite: boolean): Promise<void> {
  const { ids } = favorites.getState();
  const changed = historyIds.filter((id) => ids.includes(id) !== isFavorite);
  mark(historyIds, isFavorite);
  try {
    const answer = await invokeMain('history:set-favorites', { historyIds, isFavorite });
    if (!answer.success) throw codedError(answer.error);
    // The server ignores entries that were never uploaded.
    const isSaved = historyIds.every((id) => answer.historyIds.includes(id) === isFavorite);
    if (!isSaved) throw codedError('history_entry_missing');
  } catch (error) {
    console.warn('[History] the favorites could not be saved:', messageOf(error));
    mark(changed, !isFavorite);
    addToast({ type: 'error', message: textOf('history:favoriteFailed') });
  }
}

function mark(historyIds: readonly string[], isFavorite: boolean): void {
  favorites.setState(({ ids }) => {
    const others = ids.filter((id) => !historyIds.includes(id));
    return { ids: isFavorite ? [...historyIds, ...others] : others };
  });
}
