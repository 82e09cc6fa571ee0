/** The channels of the online material library. The modules that read the catalog are loaded with the first request. */
import type { AppWindow, ChannelEvent, Desktop } from '../../../../desktop/contract.ts';
import type { OnlineCopyIntent, OnlineLibraryCalls } from '../../../../shared/channels/onlineLibrary.ts';
import { promptLanguage } from '../../../../shared/constants/closePromptTexts.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { onlineItemName } from '../../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../../shared/library/online/onlineRecords.ts';
import { isRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { type AppChannels, sendEvent } from '../../../bridge/channels.ts';
import { getDb } from '../../../db/index.ts';
import { sendToAllWindows } from '../../../supabase/auth/authPlatform.ts';
import { type AccountScope, authSessionProvider, userIdOf } from '../../../supabase/auth/authSessionProvider.ts';
import { type BoardCanvasTransferRelay, normalizeBoardCanvasTransferRequestId } from '../boardCanvasTransferRelay.ts';
import type { OnlineLibraryServerClient } from './onlineLibraryServerClient.ts';

export interface OnlineLibraryServiceParts {
  desktop: Pick<Desktop, 'application' | 'windows' | 'dialogs'>;
  getMainWindow: () => AppWindow | null;
  relay: BoardCanvasTransferRelay;
}

/**
 * Derived from the channel names, so a new favorites channel in `OnlineLibraryCalls` does not
 * compile until `FAVORITES` has an entry for it.
 */
type FavoritesChannel = Extract<keyof OnlineLibraryCalls, `online-library:favorites-${string}`>;

interface FavoritesOperation {
  /** The allowed fields, in addition to the window's account. */
  fields: readonly string[];
  run: (client: OnlineLibraryServerClient, input: Record<string, unknown>) => Promise<object>;
}

/**
 * `answerFavorites` refuses fields that are not listed here before it calls `run`. The values of
 * the fields are checked later, by the client.
 */
const FAVORITES: Record<FavoritesChannel, FavoritesOperation> = {
  'online-library:favorites-list': { fields: [], run: (client) => client.fetchFavorites() },
  'online-library:favorites-set': {
    fields: ['itemId', 'value'],
    run: (client, input) => client.setFavorite(input),
  },
  'online-library:favorites-import': { fields: ['itemIds'], run: (client, input) => client.importFavorites(input) },
};

export function createOnlineLibraryService({ desktop, getMainWindow, relay }: OnlineLibraryServiceParts) {
  const currentUser = () => userIdOf(authSessionProvider.getCurrentSession());
  // Holds the promise and not its result, so requests that arrive while the modules are still
  // loading wait for the same client, cache and reads instead of creating a second set.
  let opened: ReturnType<typeof open> | null = null;

  async function open() {
    const [
      { createOnlineLibraryServerClient },
      { createOnlineLibraryCache },
      { createOnlineReads },
      { createOnlineMediaCache },
      { createOnlineItemActions },
      { fetchPublicOnlineLibraryMedia: fetchMedia },
      { requireBoardImportTarget: requireTarget },
    ] = await Promise.all([
      import('./onlineLibraryServerClient.ts'),
      import('./onlineCache.ts'),
      import('./onlineReads.ts'),
      import('./mediaCache.ts'),
      import('./itemActions.ts'),
      import('./publicMediaFetch.ts'),
      import('./boardImportTarget.ts'),
    ]);
    const client = createOnlineLibraryServerClient();
    // The database is requested here, with the first use of the library, and not when the service
    // is created.
    const cache = createOnlineLibraryCache(getDb());
    const reads = createOnlineReads({
      client,
      cache,
      sessions: authSessionProvider,
      // A background refresh can end after its request was answered, so its outcome goes out as an
      // event to all windows.
      onRefreshed: (result) => sendToAllWindows('online-library:cache-refreshed', result),
      onRefreshFailed: (failure) => sendToAllWindows('online-library:cache-refresh-failed', failure),
    });
    const media = createOnlineMediaCache();
    // The locale is read whenever a name is needed, not once when the library is opened.
    const nameOf = (item: OnlineLibraryListItem) => onlineItemName(item, promptLanguage(desktop.application.locale));
    const own = { client, relay, getMainWindow, host: desktop, requireTarget, currentUser, nameOf };
    return { client, reads, media, actions: createOnlineItemActions({ reads, media, fetchMedia, ...own }) };
  }

  const library = () => {
    opened ??= open();
    return opened;
  };

  // Answers failures with `success: false` and a code instead of throwing. Each answer carries the
  // account scope it was made for, so a window can tell whose favorites it received.
  async function answerFavorites(channel: FavoritesChannel, payload: unknown) {
    // Captured before the first `await`, so it names the account under which the request began,
    // even if another one signs in meanwhile.
    const accountScope = authSessionProvider.captureAccountScope();
    const isCurrent = () => authSessionProvider.isAccountScopeCurrent(accountScope);
    const isWrite = channel !== 'online-library:favorites-list';
    try {
      if (!currentUser()) throw codedError('not_authenticated');
      const { fields, run } = FAVORITES[channel];
      const request: unknown = payload ?? {};
      if (!isRecord(request)) throw codedError('favorites_input_invalid');
      // The scope is taken out first, because the client's input shapes are strict and would
      // refuse it as an unknown field.
      const { accountScope: given, ...input } = request;
      if (Object.keys(input).some((field) => !fields.includes(field))) throw codedError('favorites_input_invalid');
      // The list may be read without a scope, but a write must name one. A window that still shows
      // the previous account thus cannot change the favorites of the current one.
      const isOfWindow =
        given === undefined ? !isWrite : authSessionProvider.isAccountScopeCurrent(given as AccountScope);
      if (!isOfWindow) throw codedError('auth_account_changed');
      const result = await run((await library()).client, input);
      // Loading the library and waiting for the server both take time in which the account can
      // change. The result is then discarded rather than shown to the new account.
      if (!isCurrent()) throw codedError('auth_account_changed');
      if (isWrite) notifyFavoritesChanged(accountScope, 'changed');
      return { success: true, accountScope, ...result };
    } catch (error) {
      // If another account is signed in by now, the change of account replaces the actual error.
      // If nobody is signed in, the original code is kept, such as `not_authenticated`.
      const code = isCurrent() || !currentUser() ? (codeOf(error) ?? messageOf(error)) : 'auth_account_changed';
      // The server may have carried out the change, so every window reads its favorites again.
      if (isWrite && code === 'favorites_result_unknown') notifyFavoritesChanged(accountScope, 'recheck');
      return { success: false, error: code, accountScope };
    }
  }

  /** Asks the main window to place the item on the open board, and waits for the result. */
  async function requestCopyToBoard(
    request: OnlineLibraryCalls['online-library:request-copy-to-board']['argument'],
    { sender }: Pick<ChannelEvent, 'sender'>,
  ): Promise<OnlineLibraryCalls['online-library:request-copy-to-board']['answer']> {
    const itemId = textOf(request.itemId);
    const requestId = normalizeBoardCanvasTransferRequestId(request.boardTransferRequestId);
    if (!itemId || !requestId) return { success: false, error: 'board_import_request_rejected' };
    const main = getMainWindow();
    if (!main || main.page.destroyed) return { success: false, error: 'Main window not found' };
    // The result arrives through the relay's `onResult`, outside this function, so the promise is
    // created with its `resolve` exposed.
    const settled = Promise.withResolvers<{ success: boolean; assetId?: string; error?: string }>();
    const transfer = { source: sender, target: main.page, handoffStartGuard: true, onResult: settled.resolve };
    // Registered before the intent is sent, so that even an immediate result finds its transfer.
    // If the relay refuses the registration, nothing is sent.
    if (!relay.registerPendingBoardCanvasTransfer(requestId, transfer)) {
      return { success: false, error: 'board_import_request_rejected' };
    }
    // The two optional flags are set for a literal `true` and are otherwise left out, not sent as
    // false.
    const intent: OnlineCopyIntent = {
      itemId,
      boardTransferRequestId: requestId,
      _onlineLibraryCopyIntent: true,
      ...(request.openMaterialTool === true && { _openMaterialTool: true }),
      ...(request.suppressSystemToast === true && { _suppressSystemToast: true }),
    };
    try {
      sendEvent(main.page, 'online-library:add-to-canvas', intent);
    } catch {
      // The wait below continues even though the window got no intent. It relies on the
      // cancellation to deliver a result through `onResult`.
      relay.cancelPendingBoardCanvasTransfer(requestId); // The result explains what went wrong.
    }
    const { success, assetId, error } = await settled.promise;
    // The window may have been closed during the wait, so it is checked again before it is shown.
    if (success && request.openMaterialTool === true && !main.destroyed) {
      main.show();
      main.focus();
    }
    // A failure gets an error code even if the relay gave none, while a success carries no `error`
    // field.
    const failure = success ? {} : { error: error ?? 'board_import_commit_failed' };
    return { success, requestId, ...(assetId && { assetId }), ...failure };
  }

  return {
    register(channels: AppChannels): void {
      // Wraps the channels that need a signed-in user. The check comes before the handler, so
      // without a user no modules are loaded, and the call throws. A missing payload becomes an
      // empty object.
      const handle: AppChannels['handle'] = (name, handler) =>
        channels.handle(name, (payload, event) => {
          if (!currentUser()) throw codedError('not_authenticated');
          return handler((payload ?? {}) as typeof payload, event);
        });
      for (const name of Object.keys(FAVORITES) as FavoritesChannel[]) {
        // Registered without the wrapper, because `answerFavorites` checks the sign-in itself and
        // has to return its failure together with the account scope.
        channels.handle(name, (payload) => answerFavorites(name, payload) as never);
      }
      handle('online-library:browse', async (payload) => (await library()).reads.browse(payload));
      handle('online-library:list-folders', async (payload) => (await library()).reads.listFoldersForUser(payload));
      handle('online-library:list-items', async (payload) => (await library()).reads.listItemsForUser(payload));
      handle('online-library:item-counts', async (payload) => (await library()).reads.itemCountsForUser(payload));
      handle('online-library:detail', async (payload) => (await library()).reads.detail(payload));
      handle('online-library:manifest', async (payload) => (await library()).reads.cacheManifest(payload));
      handle('online-library:cache-media', async (payload) => (await library()).media.cacheMedia(payload));
      // Needs the relay and the main window but not the catalog, so this channel does not load the
      // library.
      handle('online-library:request-copy-to-board', requestCopyToBoard);
      handle('online-library:copy-to-board', async (payload, event) =>
        (await library()).actions.copyItemToBoard(payload, event),
      );
      handle('online-library:materialize-reference', async (payload) =>
        (await library()).actions.materializeReference(payload),
      );
      handle('online-library:download-file', async (payload, event) =>
        (await library()).actions.downloadFile(payload, event),
      );
      // Starts with the registration and not with the first request, so windows hear of account
      // changes even while the library is still unopened.
      notifyAccountChanges();
    },
  };
}

/** Notifies windows of account changes, but not of refreshed tokens. */
function notifyAccountChanges(): void {
  // The account at the start is the baseline and is not announced. An event with the same user and
  // generation, as after a token refresh, is skipped, while a change of either one is announced
  // and becomes the new baseline.
  let known = authSessionProvider.captureAccountScope();
  authSessionProvider.subscribeSessionChanges(() => {
    const scope = authSessionProvider.captureAccountScope();
    if (scope.userId === known.userId && scope.generation === known.generation) return;
    known = scope;
    notifyFavoritesChanged(scope, 'account');
  });
}

/** Notifies all windows. If that fails, they read the favorites again when they are next opened. */
function notifyFavoritesChanged(accountScope: AccountScope, reason: 'changed' | 'recheck' | 'account'): void {
  // An error must not escape. `answerFavorites` calls this after the server has carried out a
  // write, and a throw there would report the finished change as failed.
  try {
    sendToAllWindows('online-library:favorites-changed', { accountScope, reason });
  } catch (error) {
    console.warn('[onlineLibrary] a change of favorites could not be announced:', messageOf(error));
  }
}
