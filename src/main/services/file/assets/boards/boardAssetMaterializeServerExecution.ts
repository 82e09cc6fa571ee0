/**
 * Sends all batches of one paste with a single write lease, so that a paste of many cards needs only one acquisition
 * and one release.
 */
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { type AuthSessionProvider, authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import {
  type AccountWriteLeaseExecution,
  runAssetWrite as runUnderLease,
} from '../../../account/accountWriteLeaseExecution.ts';
import {
  type BoardAssetMaterializeServerClient,
  type BoardMaterializeBatch,
  createBoardAssetMaterializeServerClient,
  type MaterializedBatch,
} from './boardAssetMaterializeServerClient.ts';

/**
 * Callers can't pass a capability, because the session adds that of its lease. The user id is only
 * for the check before sending and is not passed on to the client.
 */
export type SessionBatch = Omit<BoardMaterializeBatch, 'releaseCapability'> & { expectedUserId: string };

export interface MaterializeSession {
  /** The first batch acquires the lease. */
  materialize(batch: SessionBatch): Promise<MaterializedBatch>;
}

export interface MaterializeExecutionOptions {
  runAssetWrite?: AccountWriteLeaseExecution['runAssetWrite'];
  accounts?: Pick<AuthSessionProvider, 'isCurrentSessionUsable' | 'isAccountScopeCurrent'>;
  client?: BoardAssetMaterializeServerClient;
}

const UNAVAILABLE = 'board_asset_materialize_server_unavailable';
/**
 * Different failures that all mean that the server doesn't offer this route; callers see the
 * single code above.
 */
const UNAVAILABLE_CODES = ['paid_ai_server_not_configured', 'board_asset_materialize_route_not_found', 'http_404'];

export function createBoardAssetMaterializeServerExecution({
  runAssetWrite = runUnderLease,
  accounts = authSessionProvider,
  client = createBoardAssetMaterializeServerClient(),
}: MaterializeExecutionOptions = {}) {
  /** Acquires the lease and returns its capability. The lease is held until `ended` resolves. */
  function takeLease(
    expectedAccountScope: SessionBatch['expectedAccountScope'],
    ended: Promise<{ success: boolean }>,
  ): Promise<string> {
    // The capability is needed while the write is still running, so it leaves the callback through
    // this separate promise.
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    const write = async (lease?: { readonly releaseCapability: string }) => {
      if (!lease) throw codedError(UNAVAILABLE);
      resolve(lease.releaseCapability);
      // The write counts as running until the session ends, which is what keeps the lease.
      return ended;
    };
    // Not awaited, because it can finish only after the session, and the session is waiting for
    // the capability. A rejection after the capability was handed over has no effect, since the
    // promise is already settled.
    runAssetWrite({ expectedAccountScope, write }).catch(reject);
    return promise;
  }

  // Runs for every batch, not just the first, because the account can change between two batches
  // of a paste.
  function requireCurrentScope({ expectedAccountScope, expectedUserId }: SessionBatch): void {
    const isCurrent = accounts.isCurrentSessionUsable() && accounts.isAccountScopeCurrent(expectedAccountScope);
    if (!isCurrent || expectedAccountScope.userId !== expectedUserId) {
      throw codedError('board_asset_materialize_account_changed');
    }
  }

  return Object.freeze({
    /** Returns the result without waiting for the release of the lease. */
    async withLeaseSession<Result>(use: (session: MaterializeSession) => Promise<Result>): Promise<Result> {
      if (typeof use !== 'function') throw codedError('board_asset_materialize_session_invalid');
      const ended = Promise.withResolvers<{ success: boolean }>();
      // Stays null until the first batch, so a session that sends nothing takes no lease.
      let capability: Promise<string> | null = null;
      const materialize = async ({ expectedUserId, ...batch }: SessionBatch) => {
        requireCurrentScope({ expectedUserId, ...batch });
        // Assigned before anything is awaited, so batches started at the same time share one
        // acquisition. A failed acquisition is kept as well: later batches of the session get the
        // same error.
        capability ??= takeLease(batch.expectedAccountScope, ended.promise);
        try {
          // Both awaits must stay inside the `try`, so that a missing lease and a missing route
          // are translated alike.
          return await client.materialize({ ...batch, releaseCapability: await capability });
        } catch (error) {
          throw isUnavailable(error) ? codedError(UNAVAILABLE, { cause: error }) : error;
        }
      };
      let success = false;
      try {
        const result = await use({ materialize });
        success = true;
        return result;
      } finally {
        // Runs even if `use` throws; then `success` is still false. Without this, the write would
        // never end and the lease would stay held.
        ended.resolve({ success });
      }
    },
  });
}

/**
 * Either sign is enough: the status 404 or one of the listed codes. A thrown null or undefined is
 * tolerated and counts as another kind of error.
 */
function isUnavailable(error: unknown): boolean {
  const { status } = (error ?? {}) as { status?: unknown };
  return status === 404 || UNAVAILABLE_CODES.includes(codeOf(error) ?? '');
}
