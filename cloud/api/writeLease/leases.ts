/**
 * Creates and checks write leases. A secret capability proves that a client holds a lease. Other routes check it with
 * `requireWriteLease`.
 */
import { createHmac } from 'node:crypto';
import type { WriteLeaseOperation, WriteLeaseReleaseReason } from '../../../src/shared/constants/writeLeases.ts';
import type { Cloud, CloudUser, Database } from '../../contract.ts';
import { isSameText, uuidBytes, uuidOf } from '../../secrets.ts';
import { Refusal } from '../refusal.ts';

export interface WriteLease {
  write_id: string;
  operation: WriteLeaseOperation;
  expires_at: Date;
  released_reason: string | null;
}

type Sql = Pick<Database, 'sql'>;

const LIFETIME_SECONDS = 10 * 60;
/** Tours consist of hundreds of files. */
const TOUR_LIFETIME_SECONDS = 30 * 60;

/** Returns the existing lease if the write id is already known. */
export async function grantLease(cloud: Cloud, user: CloudUser, writeId: string, operation: WriteLeaseOperation) {
  const expiresAt = new Date(cloud.now() + lifetimeSeconds(cloud, operation) * 1000);
  const granted = await cloud.database.sql<WriteLease>(
    `insert into api.write_leases (user_id, write_id, operation, expires_at) values ($1, $2, $3, $4)
       on conflict do nothing returning *`,
    [user.id, writeId, operation, expiresAt],
  );
  const lease = granted[0] ?? (await findLease(cloud.database, user, writeId));
  if (lease?.operation !== operation) throw new Refusal(409, 'account_write_lease_operation_conflict');
  return { lease, replayed: granted.length === 0 };
}

/** Returns the lease of the capability in any state, even expired. */
export async function requireLeaseOfCapability(
  cloud: Cloud,
  user: CloudUser,
  capability: string,
  database: Sql = cloud.database,
) {
  const writeId = writeIdOf(cloud, user, capability);
  const lease = writeId && (await findLease(database, user, writeId));
  if (!lease) throw new Refusal(403, 'account_write_lease_capability_forbidden');
  return lease;
}

/** Throws a refusal if the lease is not active. Within a transaction, pass the transaction's database. */
export async function requireWriteLease(
  cloud: Cloud,
  user: CloudUser,
  capability: string,
  operation: WriteLeaseOperation,
  database?: Sql,
): Promise<WriteLease> {
  const lease = await requireLeaseOfCapability(cloud, user, capability, database);
  if (lease.operation !== operation) throw new Refusal(403, 'account_write_lease_operation_forbidden');
  if (lease.released_reason) throw new Refusal(409, 'account_write_lease_already_released');
  if (lease.expires_at.getTime() <= cloud.now()) throw new Refusal(409, 'account_write_lease_expired');
  return lease;
}

/** Extends an active lease. Large tours take longer than one lifetime. */
export async function extendWriteLease(
  cloud: Cloud,
  user: CloudUser,
  lease: WriteLease,
  database: Sql = cloud.database,
): Promise<WriteLease> {
  const expiresAt = new Date(cloud.now() + lifetimeSeconds(cloud, lease.operation) * 1000);
  await database.sql('update api.write_leases set expires_at = $3 where user_id = $1 and write_id = $2', [
    user.id,
    lease.write_id,
    expiresAt,
  ]);
  return { ...lease, expires_at: expiresAt };
}

/** Ends the lease together with the last request of a write. */
export async function endWriteLease(
  database: Sql,
  user: CloudUser,
  { write_id: writeId }: Pick<WriteLease, 'write_id'>,
  reason: WriteLeaseReleaseReason,
): Promise<void> {
  await database.sql(
    `update api.write_leases set released_reason = $3 where user_id = $1 and write_id = $2 and released_reason is null`,
    [user.id, writeId, reason],
  );
}

/** Returns a secret of 88 characters, signed for this account and this write. */
export function capabilityOf(cloud: Cloud, user: CloudUser, writeId: string): string {
  const id = uuidBytes(writeId);
  const proof = createHmac('sha512', cloud.secretKey('write lease')).update(user.id).update(id).digest();
  return Buffer.concat([id, proof.subarray(0, 50)]).toString('base64url');
}

function writeIdOf(cloud: Cloud, user: CloudUser, capability: string): string | null {
  const writeId = uuidOf(Buffer.from(capability, 'base64url'));
  return isSameText(capability, capabilityOf(cloud, user, writeId)) ? writeId : null;
}

async function findLease(database: Sql, user: CloudUser, writeId: string): Promise<WriteLease | undefined> {
  const [lease] = await database.sql<WriteLease>(
    'select * from api.write_leases where user_id = $1 and write_id = $2',
    [user.id, writeId],
  );
  return lease;
}

function lifetimeSeconds(cloud: Cloud, operation: WriteLeaseOperation): number {
  const wanted = Number(cloud.settings.TARVEXBRD_WRITE_LEASE_SECONDS);
  return wanted || (operation.startsWith('vr_') ? TOUR_LIFETIME_SECONDS : LIFETIME_SECONDS);
}
