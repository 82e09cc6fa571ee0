/** The lease calls with one retry after an uncertain error. A release counts only when the server has confirmed it. */
import { codeOf } from '../../../shared/errors/codedError.ts';
import { isUncertain, retryWhenUncertain } from '../../../shared/errors/uncertainFailure.ts';
import type { AccountWriteLeaseClient, WriteLeaseGrant } from './accountWriteLeaseClient.ts';
import type { PreparedRecord, ReleasingRecord } from './accountWriteLeaseRecoveryJournal.ts';
import { type LeaseScope, leaseError } from './writeLeaseRecords.ts';

export type WriteLeaseRemote = ReturnType<typeof createWriteLeaseRemote>;

export function createWriteLeaseRemote(
  client: Pick<AccountWriteLeaseClient, 'acquireWriteLease' | 'releaseWriteLease'>,
  assertScopeCurrent: (scope: LeaseScope) => void,
) {
  /** A repeated call with the same write id returns the lease that the server may already have granted. */
  function acquire({ operation, writeId }: PreparedRecord, scope: LeaseScope): Promise<WriteLeaseGrant> {
    return retryWhenUncertain(
      () => client.acquireWriteLease({ operation, writeId, expectedAccountScope: scope }),
      repetition('acquire', scope),
    );
  }

  async function release(record: ReleasingRecord, scope: LeaseScope): Promise<void> {
    const { operation, releaseCapability, releaseReason } = record;
    const call = { operation, releaseCapability, releaseReason, expectedAccountScope: scope };
    try {
      const result = await retryWhenUncertain(() => client.releaseWriteLease(call), repetition('release', scope));
      if (!result.released || result.operation !== operation) {
        throw leaseError('account_write_lease_release_unconfirmed');
      }
    } catch (error) {
      // The lease is closed, even if the server recorded another reason.
      if (!isAlreadyReleased(error)) throw error;
    }
  }

  function repetition(call: 'acquire' | 'release', scope: LeaseScope) {
    return {
      checkScope: () => assertScopeCurrent(scope),
      applies: (error: unknown) => isUncertain(error) && Reflect.get(error, 'recoveryOperation') === call,
    };
  }

  return { acquire, release };
}

export function isAlreadyReleased(error: unknown): boolean {
  return isRefusal(error, 409, 'account_write_lease_already_released');
}

/** The server no longer accepts the capability, for example after a key change. Repeating the release can't succeed. */
export function isCapabilityForbidden(error: unknown): boolean {
  return isRefusal(error, 403, 'account_write_lease_capability_forbidden');
}

function isRefusal(error: unknown, status: number, code: string): boolean {
  return codeOf(error) === code && Reflect.get(error as object, 'status') === status && !isUncertain(error);
}
