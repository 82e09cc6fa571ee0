/*
 * Grants and releases write leases of an account. Acquire takes a write id chosen by the program
 * and returns a capability, which release needs to find the lease again. Both steps can be
 * repeated with the same values and then report replayed, but a released lease can't be acquired
 * again.
 */
import { z } from 'zod';
import {
  ACCOUNT_WRITE_LEASE_OPERATIONS,
  ACCOUNT_WRITE_LEASE_RELEASE_REASONS,
} from '../../../src/shared/constants/writeLeases.ts';
import type { RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { capabilityOf, grantLease, requireLeaseOfCapability } from './leases.ts';

const acquireBody = z.strictObject({ operation: z.enum(ACCOUNT_WRITE_LEASE_OPERATIONS), writeId: z.uuid() });
const releaseBody = z.strictObject({
  releaseCapability: z.string(),
  releaseReason: z.enum(ACCOUNT_WRITE_LEASE_RELEASE_REASONS),
});

const alreadyReleased = () => new Refusal(409, 'account_write_lease_already_released');

export const family: RouteFamily = {
  name: 'write lease',
  routes: {
    async 'POST /api/account/write-lease/acquire'({ user, body }, cloud) {
      const { operation, writeId } = requireBody(acquireBody, body, 'account_write_lease_request_invalid');
      const { lease, replayed } = await grantLease(cloud, user, writeId, operation);
      // A repeated acquire finds the old lease. If that has been released, its write is over, and
      // the program needs a new write id.
      if (lease.released_reason) throw alreadyReleased();
      return {
        body: {
          success: true,
          operation,
          replayed,
          releaseCapability: capabilityOf(cloud, user, writeId),
          expiresAt: lease.expires_at.toISOString(),
        },
      };
    },

    async 'POST /api/account/write-lease/release'({ user, body }, cloud) {
      const { releaseCapability, releaseReason } = requireBody(
        releaseBody,
        body,
        'account_write_lease_request_invalid',
      );
      const lease = await requireLeaseOfCapability(cloud, user, releaseCapability);
      // The condition accepts a lease that is not released yet or was released for the same
      // reason. A repeat thus matches, while a different reason finds no row and can't replace the
      // first.
      const released = await cloud.database.sql(
        `update api.write_leases set released_reason = $3
           where user_id = $1 and write_id = $2 and coalesce(released_reason, $3) = $3 returning 1`,
        [user.id, lease.write_id, releaseReason],
      );
      if (released.length === 0) throw alreadyReleased();
      // Uses the lease as it was read before the update, so the first release gives false and a
      // repeat gives true.
      const replayed = lease.released_reason !== null;
      return { body: { success: true, released: true, replayed, operation: lease.operation } };
    },
  },
};
