/** The history as the rest of the program meets it. Nothing of it is loaded before somebody asks. */
import type { HistoryCalls, HistorySaveAnswer, OfOrganization } from '../../../shared/channels/history.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../shared/history/historyEntry.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { getDb } from '../../db/index.ts';

const coordinator = async () => (await import('./historyCoordinator.ts')).historyCoordinator;

export const historyService = {
  register(channels: AppChannels): void {
    channels.handle('history:save', save);
    channels.handle('history:update', async (update) => (await coordinator()).updateLatestByNodeId(update));
    channels.handle('history:update-by-id', async (update) => (await coordinator()).updateById(ofAccount(update)));
    channels.handle('history:migrate-legacy-labels', async () => (await coordinator()).migrateLegacyLabels());
    channels.handle('history:get-by-id', async (key) => (await coordinator()).getById(key ?? {}));
    channels.handle('history:get-display-by-id', async (key) =>
      (await coordinator()).getDisplayById(ofAccount(key ?? {})),
    );
    channels.handle('history:get-own-recipes', async (request) => (await coordinator()).getOwnRecipes(request));
    channels.handle('history:query', async (filters) => (await coordinator()).query(ofAccount(filters ?? {})));
    channels.handle('history:stats', async () => (await coordinator()).stats());
    channels.handle('history:delete', async (request) => (await coordinator()).deleteByKey(request ?? {}));
    channels.handle('history:delete-bulk', async (request) => (await coordinator()).deleteByKeys(request ?? {}));
    channels.handle('history:list-months', async () => (await coordinator()).listMonths());
    channels.handle('history:resolve-by-job', historyService.resolveHistoryByJob);
  },

  /** For jobs that end here. It waits for the server, so the caller must hold no transaction open, and saves afterwards. */
  insertHistoryEntry: async (entry: HistoryEntryDraft) => (await coordinator()).insertHistoryEntry(entry),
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

/** Histories of organisations are not built yet. A request for one is refused, never answered from the account's own. */
function ofAccount<Request extends object>(request: Request): Exclude<Request, OfOrganization> {
  if (Object.hasOwn(request, 'organizationId')) throw codedError('team_history_unavailable');
  return request as Exclude<Request, OfOrganization>;
}
