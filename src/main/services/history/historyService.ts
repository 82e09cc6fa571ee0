/** The history functions for the rest of the program. Their modules are loaded with the first call. */
import type { HistoryCalls, HistorySaveAnswer, OfOrganization } from '../../../shared/channels/history.ts';
import type { HistoryEntryDraft } from '../../../shared/history/historyEntry.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { getDb } from '../../db/index.ts';
import { authSessionProvider, userIdOf } from '../../supabase/auth/authSessionProvider.ts';
import { hasUnsentHistory } from './historyOutbox.ts';

const team = async () => (await import('./team/teamHistory.ts')).teamHistory;
const coordinator = async () => (await import('./historyCoordinator.ts')).historyCoordinator;

export const historyService = {
  register(channels: AppChannels): void {
    channels.handle('history:save', save);
    channels.handle('history:update', async (update) => (await coordinator()).updateLatestByNodeId(update));
    channels.handle('history:update-by-id', async (update) =>
      isOfOrganization(update) ? (await team()).attachThumbnail(update) : (await coordinator()).updateById(update),
    );
    channels.handle('history:migrate-legacy-labels', async () => (await coordinator()).migrateLegacyLabels());
    channels.handle('history:get-by-id', async (key) => (await coordinator()).getById(key ?? {}));
    channels.handle('history:get-display-by-id', async (key) =>
      isOfOrganization(key) ? (await team()).readEntry(key) : (await coordinator()).getDisplayById(key ?? {}),
    );
    channels.handle('history:get-own-recipes', async (request) => (await coordinator()).getOwnRecipes(request));
    channels.handle('history:query', async (filters) =>
      isOfOrganization(filters) ? (await team()).readPage(filters) : (await coordinator()).query(filters ?? {}),
    );
    channels.handle('history:stats', async () => (await coordinator()).stats());
    channels.handle('history:delete', async (request) => (await coordinator()).deleteByKey(request ?? {}));
    channels.handle('history:delete-bulk', async (request) => (await coordinator()).deleteByKeys(request ?? {}));
    channels.handle('history:list-months', async () => (await coordinator()).listMonths());
    channels.handle('history:resolve-by-job', historyService.resolveHistoryByJob);
  },

  /**
   * For jobs that end on this computer. Waits for the server, so the caller must have no open transaction, and must
   * save the database afterwards.
   */
  insertHistoryEntry: async (entry: HistoryEntryDraft) => (await coordinator()).insertHistoryEntry(entry),
  /** Sends the entries of earlier runs that the server has not received, now and after every sign-in. */
  startSendingUnsentEntries(): void {
    const send = async (userId: string | null) => {
      if (hasUnsentHistory(userId)) await (await coordinator()).sendUnsentEntries();
    };
    const { subscribeSessionChanges, getCurrentSession } = authSessionProvider;
    subscribeSessionChanges(({ usable, userId }) => void (usable && send(userId)));
    void send(userIdOf(getCurrentSession()));
  },
  /** Returns null if there is no such entry. */
  readTypeOf: async (historyId: string): Promise<string | null> =>
    (await (await coordinator()).getDisplayById({ historyId }))?.type ?? null,
  resolveHistoryByJob: async (request: HistoryCalls['history:resolve-by-job']['argument']) =>
    (await coordinator()).resolveHistoryByJob(request),
  migrate: async () => (await import('./local/olderHistoryFiles.ts')).migrate(),
};

async function save({ entry }: { entry: HistoryEntryDraft }): Promise<HistorySaveAnswer> {
  const { id, persistence } = await historyService.insertHistoryEntry(entry);
  await getDb().save();
  const { success, source, reason, fallbackReason, remote, cache } = persistence;
  return { success, source, reason, fallbackReason, remote, cache, persistence, id };
}

/** A request with an empty organization id must fail. It must never be answered from the account's own history. */
function isOfOrganization<Request extends object>(request: Request): request is Extract<Request, OfOrganization> {
  return Object.hasOwn(request ?? {}, 'organizationId');
}
