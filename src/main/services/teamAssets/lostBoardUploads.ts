/**
 * Ends uploads that no page has to continue: the saved board already shows the image, or the account can no longer
 * open the board. Each one would keep its image on this computer and count towards the limit of unfinished uploads
 * until its board is opened again.
 */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { DAYS_IN_TRASH } from '../../../shared/limits.ts';
import type { TeamAssetRendererResult } from '../../../shared/teamAssets/uploadV2ChannelMessages.ts';
import { isTerminalAnswer } from '../../../shared/teamAssets/uploadV2HttpContract.ts';
import type { TeamAssetUploadV2Terminal } from '../../../shared/teamAssets/uploadV2Messages.ts';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import { isNetworkFailure } from '../../utils/http.ts';
import { type DriverParts, driveTeamAssetV2Operation, transportInput } from './teamAssetV2Driver.ts';
import type {
  TeamAssetUploadV2OperationRecord as OperationRecord,
  TeamAssetUploadV2OperationStore,
} from './uploadStore/teamAssetUploadV2OperationStore.ts';

interface Parts extends DriverParts {
  store: Pick<TeamAssetUploadV2OperationStore, 'transition' | 'readSource' | 'unfinished' | 'acknowledge'>;
}

/** Newer uploads may still be running. */
const MIN_AGE_MS = 24 * 60 * 60 * 1000;
/** A board in the trash is inaccessible, too, but needs its images if somebody restores it. */
const MIN_AGE_WITHOUT_ACCESS_MS = DAYS_IN_TRASH * MIN_AGE_MS;
/** Each check asks the server about every unfinished upload. */
const ROOM_INTERVAL_MS = 30_000;

export function createLostBoardUploads({ store, client, now = Date.now }: Parts & { now?: () => number }) {
  const checked = new Set<string | null>();
  const roomChecks = new Map<string | null, { startedAt: number; kept: Promise<OperationRecord[]> }>();

  /** Returns null if a page may have to continue the upload. */
  async function outcomeWithoutPage(record: OperationRecord, account: AccountGuard) {
    const upload = { ...transportInput(record), expectedAccountScope: account.scope };
    const { uploadId } = record;
    const answer = uploadId ? await client.statusV2({ ...upload, uploadId }) : await client.beginV2(upload);
    if (!answer.success || !isTerminalAnswer(answer)) return null;
    return resultWithoutPage(answer.terminal) && answer.terminal.outcome;
  }

  async function end(record: OperationRecord, account: AccountGuard): Promise<void> {
    const { accountId, boardId, nodeId, operationId, finalizeRequestId, assetId, uploadId, terminal } =
      await driveTeamAssetV2Operation({ store, client }, record, account);
    if (!uploadId || !terminal) return;
    const rendererResult = resultWithoutPage(terminal);
    if (!rendererResult) return;
    const ids = { accountId, boardId, nodeId, operationId, finalizeRequestId, assetId, uploadId };
    await store.acknowledge({ ...ids, terminal, rendererResult, wireProtocolVersion: 2 });
  }

  /** Returns whether the upload was kept only because its board may be restored. */
  async function endIfWithoutPage(
    record: OperationRecord,
    account: AccountGuard,
    isRestorable: boolean,
  ): Promise<boolean> {
    try {
      const outcome = await outcomeWithoutPage(record, account);
      if (isRestorable && outcome === 'abandoned') return true;
      if (outcome) await end(record, account);
    } catch (error) {
      // Without a network, the others would fail as well. Any other error concerns only this upload.
      if (isNetworkFailure(error)) throw error;
      console.warn('[team-assets] An upload without a page could not be ended:', codeOf(error) ?? messageOf(error));
    }
    return false;
  }

  /**
   * The page of the open board ends its uploads itself. If the queue is full, this also ends those of the open project whose
   * image is on a saved board, because the page doesn't end the uploads of the project's other boards. Returns the uploads
   * that were kept only because their board may be restored, oldest first.
   */
  async function endAll(account: AccountGuard, openBoardId: string, { keepsRecent = false } = {}) {
    const kept: OperationRecord[] = [];
    try {
      for (const record of await store.unfinished(account.scope.userId ?? '')) {
        account.assertCurrent();
        const ageMs = now() - Date.parse(record.updatedAt);
        const isOpen = record.boardId === openBoardId;
        if (keepsRecent && (isOpen || ageMs < MIN_AGE_MS)) continue;
        // The page may be starting it at this moment.
        if (isOpen && !record.uploadId) continue;
        if (await endIfWithoutPage(record, account, isOpen || ageMs < MIN_AGE_WITHOUT_ACCESS_MS)) kept.push(record);
      }
    } catch (error) {
      console.warn('[team-assets] Uploads without a page could not be ended:', messageOf(error));
    }
    return kept.sort((one, other) => Date.parse(one.updatedAt) - Date.parse(other.updatedAt));
  }

  return {
    /** Runs once per account and run of the program. After an error, the next run tries again. */
    async clean(account: AccountGuard, openBoardId: string): Promise<void> {
      const { userId } = account.scope;
      if (checked.has(userId)) return;
      checked.add(userId);
      await endAll(account, openBoardId, { keepsRecent: true });
    },

    /**
     * Call it if an upload is refused because the queue is full. Otherwise, images that were added to other boards right
     * before these were closed would block it. Uploads to boards that may be restored end only if `start` is still refused.
     */
    async makeRoom<Started>(
      account: AccountGuard,
      openBoardId: string,
      start: () => Promise<Started>,
    ): Promise<Started> {
      const { userId } = account.scope;
      let check = roomChecks.get(userId);
      if (!check || now() - check.startedAt >= ROOM_INTERVAL_MS) {
        check = { startedAt: now(), kept: endAll(account, openBoardId) };
        roomChecks.set(userId, check);
      }
      const kept = await check.kept;
      const startOrEndOldest = async (): Promise<Started> => {
        account.assertCurrent();
        try {
          return await start();
        } catch (error) {
          const index = isQueueFull(error) ? kept.findIndex(({ boardId }) => boardId !== openBoardId) : -1;
          const [oldest] = index < 0 ? [] : kept.splice(index, 1);
          if (!oldest) throw error;
          await endIfWithoutPage(oldest, account, false).catch(() => Promise.reject(error));
        }
        return startOrEndOldest();
      };
      return startOrEndOldest();
    },
  };
}

export function isQueueFull(error: unknown): boolean {
  return codeOf(error) === 'team_asset_upload_v2_store_backpressure';
}

/** Returns null if a page may have to send the image again. */
function resultWithoutPage({ outcome, reasonCode }: TeamAssetUploadV2Terminal): TeamAssetRendererResult | null {
  if (outcome === 'finalized') return 'finalized_node_committed';
  return reasonCode === 'access_revoked' ? 'abandoned_pending_removed' : null;
}
