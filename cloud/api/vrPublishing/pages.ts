/**
 * Published pages. Each publication is a new generation, and the page switches to it in one transaction, so that
 * visitors never see a mixture of both.
 */
import {
  calculatePublishExpiresAt,
  classifyPublishRow,
  VR_PUBLISH_STATUS_ACTIVE,
  VR_PUBLISH_STATUS_EXPIRED,
  type VrPublishClass,
} from '../../../src/shared/vr/publishing/vrPublishLifecyclePolicy.ts';
import type { Cloud, Database } from '../../contract.ts';
import { Refusal } from '../refusal.ts';
import { ownerKey, type PageOwner } from './owners.ts';

type Sql = Pick<Database, 'sql'>;

export interface PageRow {
  id: string;
  organization_id: string | null;
  user_id: string | null;
  project_id: string;
  slug: string;
  title: string;
  published_at: Date;
  expires_at: Date;
  gc_at: Date | null;
  paused: boolean;
  report_code: string | null;
}

export interface StoredFile {
  path: string;
  key: string;
  size: number;
  sha256: string;
}

export interface Publication {
  owner: PageOwner;
  projectId: string;
  slug: string;
  title: string;
  months: number;
  generationId: string;
}

/** Files of the previous generation are kept for visitors who still have it open. */
const REPLACED_GENERATION_MS = 24 * 60 * 60 * 1000;
const EXPIRED_CONTENT_MS = 30 * 24 * 60 * 60 * 1000;
const OPERATION_MEMORY_MS = 30 * 24 * 60 * 60 * 1000;

export async function findPage(database: Sql, slug: string): Promise<PageRow | null> {
  const [page] = await database.sql<PageRow>('select * from api.vr_publications where slug = $1 for update', [slug]);
  return page ?? null;
}

export function statusOf({ expires_at: expiresAt }: PageRow, now: number): string {
  return expiresAt.getTime() > now ? VR_PUBLISH_STATUS_ACTIVE : VR_PUBLISH_STATUS_EXPIRED;
}

export function classify(page: PageRow | null, owner: PageOwner, projectId: string, now: number): VrPublishClass {
  const row = page && {
    id: page.id,
    userId: ownerKey({ organizationId: page.organization_id, userId: page.user_id }),
    projectId: page.project_id,
    status: statusOf(page, now),
    expiresAt: page.expires_at.toISOString(),
    gcAt: page.gc_at?.toISOString(),
  };
  return classifyPublishRow(row, { userId: ownerKey(owner), projectId, now });
}

/** Returns whether the publication replaces an existing page. Throws a refusal if the slug is taken. */
export async function requireSlug(
  database: Sql,
  { slug, owner, projectId }: Pick<Publication, 'slug' | 'owner' | 'projectId'>,
  now: number,
): Promise<boolean> {
  const { mode, code } = classify(await findPage(database, slug), owner, projectId, now);
  if (code) throw new Refusal(409, `vr_publish_${code.replace(/^publish_/, '')}`);
  return mode === 'republish';
}

export async function addGeneration(
  database: Sql,
  { generationId: id, slug }: Pick<Publication, 'generationId' | 'slug'>,
  files: readonly StoredFile[],
): Promise<void> {
  await database.sql('insert into api.vr_generations (id, slug) values ($1, $2)', [id, slug]);
  await database.sql(
    `insert into api.vr_generation_files (generation_id, path, object_key, size, sha256)
       select $1, file->>'path', file->>'key', (file->>'size')::bigint, file->>'sha256' from jsonb_array_elements($2) file`,
    [id, JSON.stringify(files)],
  );
}

/** Throws `missing` if any file is not in the store. The page then stays unchanged. */
export async function requireFiles(cloud: Cloud, database: Sql, generationId: string, missing: Refusal): Promise<void> {
  const [lost] = await database.sql(
    `select 1 from api.vr_generation_files f where generation_id = $1 and not exists (
       select from api.objects o where bucket = $2 and key = f.object_key and o.size = f.size and o.sha256 = f.sha256) limit 1`,
    [generationId, cloud.buckets.vr],
  );
  if (lost) throw missing;
}

/**
 * Makes the new generation visible and returns the id of the page. Must run in the transaction that ends the
 * publication.
 */
export async function showGeneration(database: Sql, publication: Publication, now: number): Promise<string> {
  const { owner, projectId, slug, title, months, generationId } = publication;
  await requireSlug(database, publication, now);
  const publishedAt = new Date(now);
  const [page] = await database.sql<{ id: string }>(
    `insert into api.vr_publications as page (organization_id, user_id, project_id, slug, title, published_at, expires_at)
       values ($1, $2, $3, $4, $5, $6, $7)
       on conflict (slug) do update set title = $5, published_at = $6, expires_at = $7
         where page.organization_id is not distinct from $1 and page.user_id is not distinct from $2 and page.project_id = $3
       returning id`,
    [
      ...[owner.organizationId, owner.userId, projectId, slug, title],
      ...[publishedAt, calculatePublishExpiresAt(publishedAt, months)],
    ],
  );
  // Somebody else has published a tour under this slug at the same moment.
  if (!page) throw new Refusal(409, 'vr_publish_slug_taken');
  const { id } = page;
  await database.sql(
    'update api.vr_generations set replaced_at = $2 where publication_id = $1 and replaced_at is null',
    [id, publishedAt],
  );
  await database.sql('update api.vr_generations set publication_id = $1, replaced_at = null where id = $2', [
    id,
    generationId,
  ]);
  return id;
}

/** Deletes files that no page uses, and contact details of visitors after their retention period. */
export async function sweep({ database, buckets, now }: Cloud): Promise<void> {
  const before = (ms: number) => new Date(now() - ms);
  await database.sql('delete from api.vr_page_leads where expires_at <= $1', [before(0)]);
  await database.sql('delete from api.vr_publish_operations where expires_at <= $1 and state <> $2', [
    before(OPERATION_MEMORY_MS),
    'prepared',
  ]);
  await database.sql(
    `update api.vr_publish_operations set state = 'abandoned', state_version = state_version + 1
       where state = 'prepared' and expires_at <= $1`,
    [before(0)],
  );
  await database.sql(`update api.vr_publications set gc_at = $1 where gc_at is null and expires_at <= $2`, [
    before(0),
    before(EXPIRED_CONTENT_MS),
  ]);
  await database.sql(
    `delete from api.vr_generations g where replaced_at <= $1
       or exists (select from api.vr_publications p where p.id = g.publication_id and p.gc_at is not null)
       or publication_id is null and not exists (
         select from api.vr_publish_operations o where o.generation_id = g.id and o.state = 'prepared')`,
    [before(REPLACED_GENERATION_MS)],
  );
  // Delete uploads that arrived after their publication had ended.
  await database.sql(
    `delete from api.objects o where bucket = $1 and (starts_with(key, 'vr/') or starts_with(key, '_vr-assets/'))
       and stored_at <= $2 and not exists (select from api.vr_generation_files f where f.object_key = o.key)`,
    [buckets.vr, before(REPLACED_GENERATION_MS)],
  );
}
