/** For tests: simulates the two lease routes of the server. */
import { randomBytes } from 'node:crypto';
import type { WriteLeaseOperation, WriteLeaseReleaseReason } from '../../../shared/constants/writeLeases.ts';

/**
 * A lease stays in the list after its release or expiry. `releasedAs` is null until the first
 * release and then keeps its reason.
 */
export interface TestLease {
  writeId: string;
  operation: WriteLeaseOperation;
  releaseCapability: string;
  expiresAt: string;
  releasedAs: WriteLeaseReleaseReason | null;
}

export interface TestAnswer {
  status: number;
  body: object;
}

export function createTestLeaseServer({ lifetimeMs = 600_000, now = Date.now } = {}) {
  const leases: TestLease[] = [];
  const refuse = (status: number, error: string): TestAnswer => ({ status, body: { error } });

  // Can be repeated with the same `writeId`: the client gets the same capability and the same
  // expiry time again, so a retry does not extend the lease. Once released, a `writeId` cannot be
  // acquired again.
  function acquire({ writeId, operation }: Pick<TestLease, 'writeId' | 'operation'>): TestAnswer {
    const known = leases.find((lease) => lease.writeId === writeId);
    if (known?.releasedAs) return refuse(409, 'account_write_lease_already_released');
    const lease = known ?? {
      writeId,
      operation,
      releaseCapability: randomBytes(66).toString('base64url'),
      expiresAt: new Date(now() + lifetimeMs).toISOString(),
      releasedAs: null,
    };
    if (!known) leases.push(lease);
    const { releaseCapability, expiresAt } = lease;
    return {
      status: 200,
      body: { success: true, operation, replayed: Boolean(known), releaseCapability, expiresAt },
    };
  }

  // Finds the lease by its capability alone and does not look at the expiry, so recovery can still
  // release an expired lease.
  function release(asked: { releaseCapability: string; releaseReason: WriteLeaseReleaseReason }): TestAnswer {
    const lease = leases.find(({ releaseCapability }) => releaseCapability === asked.releaseCapability);
    if (!lease) return refuse(403, 'account_write_lease_capability_forbidden');
    const replayed = lease.releasedAs !== null;
    // A repeated release must give the same reason: "completed" after "completed" is answered with
    // `replayed: true`, but "failed" after "completed" gets 409.
    if (replayed && lease.releasedAs !== asked.releaseReason)
      return refuse(409, 'account_write_lease_already_released');
    lease.releasedAs = asked.releaseReason;
    return { status: 200, body: { success: true, released: true, replayed, operation: lease.operation } };
  }

  return {
    leases,
    /** Returns null if the path is not a lease route. */
    answer(path: string, body: unknown): TestAnswer | null {
      // Only the end of the path is compared, so any prefix is accepted.
      if (path.endsWith('/write-lease/acquire')) return acquire(body as TestLease);
      if (path.endsWith('/write-lease/release')) return release(body as Parameters<typeof release>[0]);
      return null;
    },
    // A lease that expires exactly now is no longer live, which agrees with `isExpired`. An
    // unknown or missing capability gives false.
    isLive: (capability: unknown) =>
      leases.some(
        (lease) => lease.releaseCapability === capability && !lease.releasedAs && Date.parse(lease.expiresAt) > now(),
      ),
  };
}
