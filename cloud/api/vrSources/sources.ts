/** Reads, locks and saves the project of a tour's cloud copy. */
import { z } from 'zod';
import { MAX_TOUR_TITLE_LENGTH } from '../../../src/shared/limits.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import { resolveVrProjectStartSceneId } from '../../../src/shared/vr/project.ts';
import { cleanNullableString, limitText, objectOf, stringOf } from '../../../src/shared/vr/values.ts';
import type { Database } from '../../contract.ts';
import { objectPrefix } from './assets.ts';
import { findSource, isLeased, requireLease, type SourceCall, type SourceRow, target } from './requests.ts';

/**
 * Each acquire, heartbeat and save starts this time anew. A session that stays silent for two
 * minutes can be replaced by another.
 */
const LEASE_SECONDS = 120;

const session = { ...target, sessionId: z.uuid() };
/**
 * Checks only the id and keeps all other fields. A strict or plain object would refuse or drop
 * them, and the saved tour would lose data.
 */
const project = z.looseObject({ id: z.string() });

export const sourceRequest = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('create'), ...target, project }),
  z.strictObject({ action: z.literal('read'), ...target, sessionId: z.uuid().optional() }),
  z.strictObject({ action: z.literal('acquire'), ...session }),
  z.strictObject({ action: z.literal('heartbeat'), ...session }),
  z.strictObject({ action: z.literal('save'), ...session, expectedRevision: z.int().min(0), project }),
  z.strictObject({ action: z.literal('release'), ...session }),
  z.strictObject({ action: z.literal('delete'), ...session }),
  z.strictObject({
    action: z.literal('list'),
    organizationId: target.organizationId,
    projectId: z.undefined().optional(),
    cursor: z.string().optional(),
  }),
]);

type SourceRequest = z.output<typeof sourceRequest>;
type Requested<Action extends SourceRequest['action']> = Extract<SourceRequest, { action: Action }>;

/**
 * The handler is called remove because "delete" is a reserved word, but its key must match the
 * action name.
 */
export const SOURCE_ACTIONS = { create, read, acquire, heartbeat, save, release, delete: remove, list };

/**
 * If the copy exists already, nothing is written and the answer is the same. A create with a
 * different project therefore doesn't overwrite saved work; that needs save.
 */
async function create(call: SourceCall, { project }: Requested<'create'>): Promise<object> {
  const { cloud, owner, projectId, refuse } = call;
  if (project.id !== projectId) throw refuse(400, 'project_invalid');
  // A request that is repeated after a lost response must not create the copy twice.
  await cloud.database.sql(
    `insert into api.vr_sources (organization_id, user_id, project_id, project, title) values ($1, $2, $3, $4, $5)
       on conflict do nothing`,
    [owner.organizationId, owner.userId, projectId, JSON.stringify(project), titleOf(project)],
  );
  return { projectId };
}

/**
 * Needs no lease, so a tour can be opened for reading while another session edits it.
 */
async function read(call: SourceCall): Promise<object> {
  const { project, revision } = await findSource(call, call.cloud.database);
  const { organizationId } = call.owner;
  // For personal copies organizationId is null and spreads to nothing, so the key is absent from
  // the answer.
  return {
    ...(organizationId && { organizationId }),
    projectId: call.projectId,
    project: JSON.parse(project),
    revision,
  };
}

/** Gives the lease to the session. A session that returns, for example after a crash, gets its lease again. */
async function acquire(call: SourceCall, { sessionId }: Requested<'acquire'>): Promise<object> {
  // The lease is checked and written under the row lock. Of two sessions that ask at once, the
  // second waits and then sees the lease of the first; without the transaction both could get it.
  return call.cloud.database.transaction(async (database) => {
    const source = await findSource(call, database);
    // Suppose session A holds the lease until 12:02:00. Session B is turned away at 12:01:59 and
    // gets the lease at 12:02:00, while A itself passes at any time.
    if (source.session_id !== sessionId && isLeased(source, call.cloud)) {
      // A taken lease is a normal answer and not a refusal. It names the editor, and the tour
      // stays readable.
      return { acquired: false, readOnly: true, expiresAt: null, editor: await editorOf(source, database) };
    }
    return extendLease(call, source, sessionId, database);
  });
}

/**
 * Extends a lease that is still running. After it has expired the session is refused here and must
 * use acquire.
 */
async function heartbeat(call: SourceCall, { sessionId }: Requested<'heartbeat'>): Promise<object> {
  return call.cloud.database.transaction(async (database) => {
    const source = await findSource(call, database);
    requireLease(source, sessionId, call);
    return extendLease(call, source, sessionId, database);
  });
}

async function save(call: SourceCall, body: Requested<'save'>): Promise<object> {
  const { sessionId, expectedRevision, project } = body;
  // This exact text is stored and later compared with a repeated save, so even a different order
  // of keys counts as a change.
  const text = JSON.stringify(project);
  if (project.id !== call.projectId) throw call.refuse(400, 'project_invalid');
  return call.cloud.database.transaction(async (database) => {
    const source = await findSource(call, database);
    requireLease(source, sessionId, call);
    // With expectedRevision 4 the save writes revision 5. If the row is at 5 already, the request
    // passes only when the stored text is identical, and it writes 5 again instead of 6. At 5 with
    // another text, or at any other revision than 4, it is a conflict.
    const revision = expectedRevision + 1;
    // Accept a repeated save: its first response was lost.
    const isReplay = source.revision === revision && source.project === text;
    if (!isReplay && source.revision !== expectedRevision) throw call.refuse(409, 'revision_conflict');
    // The request shape doesn't check scenes. If the field is missing or isn't an object, the
    // count is 0 and the save still succeeds.
    const scenes = Object.keys(z.record(z.string(), z.unknown()).catch({}).parse(project.scenes));
    await database.sql(
      `update api.vr_sources set project = $2, revision = $3, title = $4, scene_count = $5, updated_at = $6 where id = $1`,
      [source.id, text, revision, titleOf(project), scenes.length, new Date(call.cloud.now())],
    );
    // The lease is extended in the same transaction, so a save also serves as a heartbeat.
    return { revision, ...(await extendLease(call, source, sessionId, database)) };
  });
}

/** Releases the lease, unless another session has taken it over. */
async function release(call: SourceCall, { sessionId }: Requested<'release'>): Promise<object> {
  // Only makes sure that the copy exists. Whether the session still holds the lease is decided by
  // the condition of the update, and the answer is the same if no row matches.
  const { id } = await findSource(call, call.cloud.database);
  await call.cloud.database.sql(
    `update api.vr_sources set session_id = null, editor_id = null, lease_expires_at = null
       where id = $1 and session_id = $2`,
    [id, sessionId],
  );
  return { released: true };
}

async function remove(call: SourceCall, { sessionId }: Requested<'delete'>): Promise<object> {
  const { cloud, projectId, refuse } = call;
  await cloud.database.transaction(async (database) => {
    const source = await findSource(call, database);
    // Less strict than save: a session without a lease may delete the copy as long as no other
    // session holds a running one.
    if (source.session_id !== sessionId && isLeased(source, cloud)) throw refuse(409, 'lease_required');
    // The object records and the copy are removed in one transaction, so a failure leaves both in
    // place. With starts_with, characters such as "_" in the prefix are compared literally, which
    // "like" wouldn't do.
    await database.sql('delete from api.objects where bucket = $1 and starts_with(key, $2)', [
      cloud.buckets.vr,
      objectPrefix(source.id, call),
    ]);
    await database.sql('delete from api.vr_sources where id = $1', [source.id]);
  });
  return { deleted: true, projectId };
}

async function list({ cloud, owner }: SourceCall): Promise<object> {
  const rows = await cloud.database.sql<SourceRow & ListedRow>(
    `select * from api.vr_sources where organization_id is not distinct from $1 and user_id is not distinct from $2
       order by updated_at desc`,
    [owner.organizationId, owner.userId],
  );
  // Editors are looked up only for rows with a running lease. An expired lease may still be stored
  // in the row but is listed as null.
  const projects = rows.map(async (row) => ({
    ...(owner.organizationId && { organizationId: owner.organizationId }),
    projectId: row.project_id,
    title: row.title,
    sceneCount: row.scene_count,
    revision: row.revision,
    createdAt: row.created_at.toISOString(),
    updatedAt: row.updated_at.toISOString(),
    thumbnailAssetId: thumbnailOf(JSON.parse(row.project)),
    editor: isLeased(row, cloud) ? await editorOf(row, cloud.database) : null,
  }));
  return { projects: await Promise.all(projects) };
}

/** Returns the thumbnail of the tour's first scene. */
function thumbnailOf(project: unknown): string | null {
  // The stored project may have any form below its id, so each level passes through objectOf
  // before a field of it is read.
  const start = memberOf(objectOf(objectOf(project).scenes), resolveVrProjectStartSceneId(project) ?? '');
  return cleanNullableString(objectOf(objectOf(objectOf(start).image).thumbnail).assetId);
}

/**
 * The title may be missing or have another type, since the request shape lets it through. Create
 * and save both use this function, so the title column follows the project.
 */
function titleOf({ title }: z.output<typeof project>): string {
  return limitText(stringOf(title), MAX_TOUR_TITLE_LENGTH);
}

interface ListedRow {
  title: string;
  scene_count: number;
  created_at: Date;
  updated_at: Date;
}

/**
 * Writes the lease without checking who holds it. Callers must have checked that on the locked
 * row, in the transaction whose database they pass. The time counts from now and isn't added to
 * the rest: a lease with 30 seconds left has 120 again.
 */
async function extendLease({ cloud, user }: SourceCall, { id }: SourceRow, sessionId: string, { sql }: Sql) {
  const expiresAt = new Date(cloud.now() + LEASE_SECONDS * 1000);
  await sql('update api.vr_sources set session_id = $2, editor_id = $3, lease_expires_at = $4 where id = $1', [
    ...[id, sessionId, user.id],
    expiresAt,
  ]);
  return { acquired: true, readOnly: false, expiresAt: expiresAt.toISOString() };
}

/**
 * The left join keeps users without a profile; their displayName is null. The result as a whole is
 * null if no user has the id.
 */
async function editorOf({ editor_id: editorId }: SourceRow, { sql }: Sql): Promise<object | null> {
  const [editor] = await sql(
    `select u.id as "userId", p.display_name as "displayName", u.email from auth.users u
       left join profiles p on p.id = u.id where u.id = $1`,
    [editorId],
  );
  return editor ?? null;
}

/**
 * Lets helpers run either on the cloud's database or inside a transaction.
 */
type Sql = Pick<Database, 'sql'>;
