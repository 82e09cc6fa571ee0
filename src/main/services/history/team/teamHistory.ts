/** The channels for the history of organizations. This computer stores none of it. */
import type { HistoryCalls, OfOrganization } from '../../../../shared/channels/history.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type {
  TeamHistoryCursor,
  TeamHistoryDetailItem,
  TeamHistoryPage,
  TeamThreeDThumbnailReceipt,
} from '../../../../shared/history/teamHistory.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext } from '../../../supabase/userDataClient.ts';
import { createTeamHistoryRepository, type TeamHistoryRepository } from './teamHistoryRepository.ts';

/**
 * The limit for the list request, and thus also for the number of ids in the request for details
 * that follows.
 */
const PAGE_ENTRIES = 20;

/**
 * The update channel also accepts other arguments. Only the variant that names an organization
 * belongs here.
 */
type ThumbnailUpdate = Extract<HistoryCalls['history:update-by-id']['argument'], OfOrganization>;

export interface TeamHistoryOptions {
  openUser?: typeof getUserScopedDataContext;
  session?: Pick<typeof authSessionProvider, 'isAccountScopeCurrent'>;
}

/**
 * All three methods begin with `open` and check the account again after each answer, so nothing
 * that was requested for one account is returned after a switch to another.
 */
export function createTeamHistory({
  openUser = getUserScopedDataContext,
  session = authSessionProvider,
}: TeamHistoryOptions = {}) {
  /** Reads one page of entries, each with its recipe and its result. */
  async function readPage({
    organizationId,
    cursor = null,
  }: OfOrganization & { cursor?: TeamHistoryCursor | null }): Promise<TeamHistoryPage<TeamHistoryDetailItem>> {
    const { repository, requireCurrent } = await open();
    // The list only supplies the ids and the fields for paging. The entries themselves come from
    // the second request.
    const page = await repository.listOrganizationHistory({ organizationId, limit: PAGE_ENTRIES, cursor });
    requireCurrent();
    const historyIds = page.items.map(({ historyId }) => historyId);
    // An empty page needs no second request, but keeps its other fields.
    if (!historyIds.length) return { ...page, items: [] };
    const { items } = await repository.readOrganizationHistoryDetails({ organizationId, historyIds });
    requireCurrent();
    // The detailed items replace those of the list, so an entry without details is missing from
    // the page.
    return { ...page, items };
  }

  async function readEntry({
    organizationId,
    historyId,
  }: OfOrganization & { historyId: string }): Promise<TeamHistoryDetailItem | null> {
    const { repository, requireCurrent } = await open();
    // Uses the request for several entries with a single id. An empty answer becomes null.
    const { items } = await repository.readOrganizationHistoryDetails({ organizationId, historyIds: [historyId] });
    requireCurrent();
    return items[0] ?? null;
  }

  async function attachThumbnail(update: ThumbnailUpdate): Promise<TeamThreeDThumbnailReceipt> {
    const { organizationId, historyId, thumbnailAssetId, expectedUserId } = update;
    const { repository, userId, requireCurrent } = await open();
    // The update names the user it was made for. This is compared before the request, because
    // another account may have signed in since then.
    if (userId !== expectedUserId) throw codedError('auth_required');
    const receipt = await repository.attachThreeDHistoryThumbnail({ organizationId, historyId, thumbnailAssetId });
    // At this point the server has already answered, so an error withholds the receipt but does
    // not undo the change.
    requireCurrent();
    return receipt;
  }

  // Called anew for each operation, so that no client of an earlier account is reused.
  async function open(): Promise<{ repository: TeamHistoryRepository; userId: string; requireCurrent: () => void }> {
    const context = await openUser();
    if (context.error) throw codedError(context.error);
    const { client, userId, expectedAccountScope } = context;
    // Tied to the scope from the time of opening, so it keeps failing after a switch even though
    // another user is signed in.
    const requireCurrent = () => {
      if (!session.isAccountScopeCurrent(expectedAccountScope)) throw codedError('auth_required');
    };
    // Opening the context takes time as well, so the account can already have changed before the
    // first request.
    requireCurrent();
    return { repository: createTeamHistoryRepository(client), userId, requireCurrent };
  }

  return Object.freeze({ readPage, readEntry, attachThumbnail });
}

export const teamHistory = createTeamHistory();
