/**
 * Running publications. A repeated request with the same id continues the same publication, for example after a lost
 * response.
 */
import type { Cloud, CloudUser, Database } from '../../contract.ts';
import { Refusal } from '../refusal.ts';
import {
  endWriteLease,
  extendWriteLease,
  requireLeaseOfCapability,
  requireWriteLease,
  type WriteLease,
} from '../writeLease/leases.ts';
import type { PageOwner } from './owners.ts';
import {
  addGeneration,
  type Publication,
  requireFiles,
  requireSlug,
  type StoredFile,
  showGeneration,
} from './pages.ts';

type Sql = Pick<Database, 'sql'>;

export interface OperationRow<Uploads = unknown> {
  id: string;
  user_id: string;
  organization_id: string | null;
  project_id: string;
  request_id: string;
  incremental: boolean;
  slug: string;
  title: string;
  months: number;
  fingerprint: string;
  generation_id: string;
  uploads: Uploads;
  state: 'prepared' | 'completed' | 'abandoned';
  state_version: number;
  replaces_page: boolean;
  publish_id: string | null;
  completed_at: Date | null;
  expires_at: Date;
}

export interface NewOperation extends Publication {
  requestId: string;
  incremental: boolean;
  fingerprint: string;
  files: readonly StoredFile[];
  uploads: unknown;
  lease: WriteLease;
}

/**
 * Returns null if the account never used this id. An unfinished publication counts as abandoned after its time limit.
 */
export async function findOperation<Uploads>(
  { sql }: Sql,
  user: CloudUser,
  { requestId, incremental, now }: { requestId: string; incremental: boolean; now: number },
): Promise<OperationRow<Uploads> | null> {
  const [operation] = await sql<OperationRow<Uploads>>(
    'select * from api.vr_publish_operations where user_id = $1 and request_id = $2 and incremental = $3 for update',
    [user.id, requestId, incremental],
  );
  if (!operation) return null;
  const isLate = operation.state === 'prepared' && operation.expires_at.getTime() <= now;
  return isLate ? { ...operation, state: 'abandoned' } : operation;
}

/** A new publication of a tour replaces an unfinished one, even if another computer started that one. */
export async function createOperation<Uploads>(
  database: Sql,
  user: CloudUser,
  operation: NewOperation,
  now: number,
): Promise<OperationRow<Uploads>> {
  const { owner, projectId, slug, title, months, generationId, incremental } = operation;
  const replacesPage = await requireSlug(database, operation, now);
  await addGeneration(database, operation, operation.files);
  const unfinished = await database.sql<OperationRow>(
    `select * from api.vr_publish_operations where state = 'prepared' and project_id = $1
       and (organization_id = $2 or $2 is null and organization_id is null and user_id = $3)`,
    [projectId, owner.organizationId, user.id],
  );
  for (const other of unfinished) await abandon(database, other);
  const [created] = await database.sql<OperationRow<Uploads>>(
    `insert into api.vr_publish_operations (user_id, organization_id, project_id, request_id, incremental, slug, title,
       months, fingerprint, generation_id, uploads, replaces_page, expires_at)
       values ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, $13) returning *`,
    [
      ...[user.id, owner.organizationId, projectId, operation.requestId, incremental, slug, title, months],
      ...[operation.fingerprint, generationId, JSON.stringify(operation.uploads), replacesPage],
      operation.lease.expires_at,
    ],
  );
  if (!created) throw new Refusal(409, 'vr_publish_idempotency_conflict');
  return created;
}

export async function abandon({ sql }: Sql, { id, generation_id: generationId }: OperationRow): Promise<void> {
  await sql(
    `update api.vr_publish_operations set state = 'abandoned', state_version = state_version + 1 where id = $1`,
    [id],
  );
  await sql('delete from api.vr_generations where id = $1 and publication_id is null', [generationId]);
}

/** Shows the new page, ends the publication and releases its lease, all in one transaction. */
export async function complete<Uploads>(
  cloud: Cloud,
  { database, user, lease }: { database: Sql; user: CloudUser; lease: WriteLease },
  operation: OperationRow<Uploads>,
  missing: Refusal,
): Promise<OperationRow<Uploads>> {
  const { id, slug, title, months, generation_id: generationId, project_id: projectId } = operation;
  await requireFiles(cloud, database, generationId, missing);
  const publication = { owner: ownerOfOperation(operation), projectId, slug, title, months, generationId };
  const publishId = await showGeneration(database, publication, cloud.now());
  const [completed] = await database.sql<OperationRow<Uploads>>(
    `update api.vr_publish_operations set state = 'completed', state_version = state_version + 1, publish_id = $2,
       completed_at = $3 where id = $1 returning *`,
    [id, publishId, new Date(cloud.now())],
  );
  await endWriteLease(database, user, lease, 'completed');
  return completed ?? operation;
}

/** Throws a refusal if the user has left the team since the publication started. */
export async function requireMembership({ sql }: Sql, user: CloudUser, { organization_id: id }: OperationRow) {
  if (!id) return;
  const [member] = await sql('select 1 from organization_members where organization_id = $1 and user_id = $2', [
    id,
    user.id,
  ]);
  if (!member) throw new Refusal(403, 'vr_publish_organization_forbidden');
}

/**
 * Requires an active lease and extends it, together with its publication. Otherwise, the publication of a large tour
 * would expire while its files are being uploaded, and the next attempt would start again.
 */
export async function publishLease(
  cloud: Cloud,
  user: CloudUser,
  capability: string,
  database: Sql = cloud.database,
): Promise<WriteLease> {
  const lease = await requireWriteLease(cloud, user, capability, 'vr_publish', database);
  const extended = await extendWriteLease(cloud, user, lease, database);
  // Programs use the same id for the lease and for the publication.
  await database.sql(
    `update api.vr_publish_operations set expires_at = $3 where user_id = $1 and request_id = $2 and state = 'prepared'`,
    [user.id, lease.write_id, extended.expires_at],
  );
  return extended;
}

export { endWriteLease, requireLeaseOfCapability };

function ownerOfOperation({ organization_id: organizationId, user_id: userId }: OperationRow): PageOwner {
  return organizationId ? { organizationId, userId: null } : { organizationId: null, userId };
}
