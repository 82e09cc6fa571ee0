/**
 * The entries that the user has starred. They are in a separate list on the server, because the column `is_favorite` is
 * for administrators and is never shown to users.
 */
import type { HistoryCalls, HistoryFavoritesAnswer } from '../../../../shared/channels/history.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { type AccountSessions, createAccountGuard } from '../../../supabase/auth/accountGuard.ts';
import { type RequestJson, requestJson as sendJson } from '../../ai/server/paidAiServerClient.ts';

const ROUTE = '/api/history/favorites';
const IDS_PER_REQUEST = 200;

export function createHistoryFavorites({
  sessions,
  requestJson = sendJson,
}: {
  sessions?: AccountSessions;
  requestJson?: RequestJson;
} = {}) {
  // Serves both calls. With no ids the loop sends nothing, so `list` is just the final GET. With
  // 450 ids, `set` sends POSTs of 200, 200 and 50 one after another, then reads the list again to
  // return what the server now holds. If a later request fails, the answer is an error although
  // the earlier batches were already accepted.
  async function answer(historyIds: readonly string[], isFavorite: boolean): Promise<HistoryFavoritesAnswer> {
    const account = createAccountGuard({ sessions });
    if (!account.scope.userId) return { success: false, error: 'not_authenticated' };
    // Without a body this is the GET that reads the list.
    const send = (body?: object) =>
      account.run(() =>
        requestJson(ROUTE, { method: body ? 'POST' : 'GET', body, expectedAccountScope: account.scope }),
      );
    try {
      for (const slice of slicesOf(historyIds, IDS_PER_REQUEST)) await send({ historyIds: slice, isFavorite });
      const ids = listOf(recordOf(await send()).historyIds).map(textOf);
      return { success: true, historyIds: ids.filter(Boolean) };
    } catch (error) {
      return { success: false, error: codeOf(error) ?? 'history_favorites_failed' };
    }
  }

  return {
    list: () => answer([], false),
    // The argument is read loosely: empty ids are dropped, and anything but `true` removes the
    // star.
    set: ({ historyIds, isFavorite }: HistoryCalls['history:set-favorites']['argument']) =>
      answer(listOf(historyIds).map(textOf).filter(Boolean), isFavorite === true),
  };
}

export const historyFavorites = createHistoryFavorites();
