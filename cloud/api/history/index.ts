/** Routes that change the generation history. An entry and its asset references are changed in one transaction. */
import { z } from 'zod';
import type { Cloud, CloudUser, Database, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { type HistoryReference, insertRow, removeReferences, replaceReferences } from './entries.ts';
import { readWindow, removeExpired } from './retention.ts';

/**
 * A lowercase version 4 UUID with hyphens after the prefix, which is what `randomUUID` produces.
 */
const DESKTOP_ID = /^hist_[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
/**
 * The same number of hex digits without hyphens. No id matches both patterns, so the form alone
 * tells the two kinds apart.
 */
const SERVER_ID = /^hist_[0-9a-f]{32}$/;

/**
 * Nullable but not optional: an insert must name the column, and an update can clear it with null.
 */
const text = z.string().nullable();
const address = z.string().max(4096).nullable();
/** Columns that may change after the entry was created. */
const changeable = {
  connected_nodes: z.array(z.unknown()).nullable(),
  detail_edit_variant: text,
  display_label: text,
  edges: z.array(z.unknown()).nullable(),
  engine_id: text,
  engine_label: text,
  engine_name: text,
  error: text,
  has_local_history: z.boolean(),
  history_feature: text,
  history_surface: text,
  image_edit_domain: text,
  node_id: text,
  options: z.record(z.string(), z.unknown()).nullable(),
  preview_asset_id: text,
  prompt: text,
  result_asset_id: text,
  result_kind: text,
  result_mime: text,
  source_asset_id: text,
  source_image_url: address,
  status: z.string().min(1),
  thumbnail_url: address,
};
const historyId = z.union([z.string().regex(DESKTOP_ID), z.string().regex(SERVER_ID)]);
const references = z
  .array(
    z.strictObject({
      assetId: z.string().min(1).max(512),
      refType: z.string().regex(/^history_[a-z_]+$/),
      refId: z.string().min(1).max(1024),
      nodeId: text,
    }),
  )
  .max(200);

/**
 * Columns listed only here, such as `board_id` and `created_at`, are fixed once the entry exists.
 * Clients can insert only ids of the hyphenated form.
 */
const insertBody = z.strictObject({
  history: z.strictObject({
    ...changeable,
    id: z.string().regex(DESKTOP_ID),
    board_id: text,
    source_node_id: text,
    type: z.string().min(1),
    created_at: z.iso.datetime({ offset: true }),
  }),
  references,
});
/**
 * The keys of `updates` become column names in the SQL text. The strict object limits them to
 * those of `changeable`, so it must stay strict. Null references mean "leave them alone", while an
 * empty array is still passed to `replaceReferences`.
 */
const updateBody = z.strictObject({
  historyId,
  updates: z.strictObject(changeable).partial(),
  references: references.nullable(),
});
const deleteBody = z.strictObject({ historyIds: z.array(historyId).min(1).max(200), purge: z.boolean() });

export const family: RouteFamily = {
  name: 'history',
  routes: {
    async 'POST /api/history/mutations/insert'({ user, body }, cloud) {
      const { history, references } = requireBody(insertBody, body, 'history_insert_invalid');
      requireOwnReferences(history.id, references);
      const { insertCutoff } = readWindow(cloud);
      // Compared as times, because `created_at` may carry an offset: 2030-01-02T01:00+02:00 sorts
      // after a cutoff of 2030-01-02T00:00Z as text, but is an hour earlier. An entry exactly at
      // the cutoff is accepted.
      if (insertCutoff && Date.parse(history.created_at) < Date.parse(insertCutoff)) {
        throw new Refusal(410, 'history_retention_expired');
      }
      return mutate(cloud, 'insert', async (database) => {
        // A falsy result means that the id already exists. It is then either a repeated request of
        // the same user, answered as a replay, or an id of somebody else, which `requireOwnEntry`
        // refuses.
        if (await insertRow(database, { ...history, user_id: user.id })) {
          const changed = await replaceReferences(database, user.id, history.id, references);
          return { changes: 1, referenceChanges: changed, historyIds: [history.id] };
        }
        await requireOwnEntry(database, user, history.id);
        return { replayed: true, changes: 0, referenceChanges: 0, historyIds: [history.id] };
      });
    },

    async 'POST /api/history/mutations/update'({ user, body }, cloud) {
      const { historyId, updates, references } = requireBody(updateBody, body, 'history_update_invalid');
      if (references) requireOwnReferences(historyId, references);
      const columns = Object.keys(updates);
      // Without a column the assignment list would be empty and the statement below would not
      // parse.
      if (columns.length === 0) throw new Refusal(400, 'history_update_invalid');
      // For entries that the server created, clients know only a part of the options. Merge them instead of replacing
      // them.
      const assignments = columns.map((column) =>
        column === 'options' && SERVER_ID.test(historyId)
          ? `options = coalesce(history.options, '{}') || coalesce(given.options, '{}')`
          : `${column} = given.${column}`,
      );
      return mutate(cloud, 'update', async (database) => {
        // `jsonb_populate_record` converts the JSON values to the column types. Columns missing
        // from `updates` are null in `given`, but only the listed ones are assigned: `{ node_id:
        // 'node' }` yields `node_id = given.node_id` and leaves the rest as it was.
        const changed = await database.sql(
          `update public.history set ${assignments.join(', ')}, updated_at = $4
             from jsonb_populate_record(null::public.history, $3::jsonb) as given
             where history.id = $1 and history.user_id = $2 returning 1`,
          [historyId, user.id, updates, new Date(cloud.now())],
        );
        // Returns before the references are touched, so an id that is unknown or belongs to
        // somebody else changes nothing.
        if (changed.length === 0) return { changes: 0, referenceChanges: 0, historyIds: [] };
        const referenceChanges = references ? await replaceReferences(database, user.id, historyId, references) : 0;
        return { changes: 1, referenceChanges, historyIds: [historyId] };
      });
    },

    /** Hidden entries keep their references, because boards may still show their pictures. */
    async 'POST /api/history/mutations/delete'({ user, body }, cloud) {
      const { historyIds, purge } = requireBody(deleteBody, body, 'history_delete_invalid');
      // One id of the server's form refuses the whole purge. Such entries can only be hidden.
      if (purge && historyIds.some((id) => SERVER_ID.test(id))) throw new Refusal(400, 'history_delete_invalid');
      return mutate(cloud, 'delete', async (database) => {
        // Ids of other users match no row and are silently left out. An id that is listed twice
        // still counts once.
        const found = await database.sql<{ id: string }>(
          purge
            ? 'delete from public.history where user_id = $1 and id = any ($2) returning id'
            : `update public.history set has_local_history = false, updated_at = now()
                 where user_id = $1 and id = any ($2) returning id`,
          [user.id, historyIds],
        );
        const ids = found.map(({ id }) => id);
        let referenceChanges = 0;
        // Uses the ids that were really deleted, not the requested ones.
        if (purge) for (const id of ids) referenceChanges += await removeReferences(database, user.id, id);
        return { changes: ids.length, referenceChanges, historyIds: ids };
      });
    },

    async 'GET /api/history/retention'({ user }, cloud) {
      // Runs first, so that a client that reads the window finds no expired entries afterwards.
      await removeExpired(cloud, user);
      return { body: readWindow(cloud) };
    },

    async 'POST /api/history/video-end-frame-asset'({ user, body }, cloud) {
      const { historyId: id } = requireBody(z.strictObject({ historyId: z.string().min(1).max(160) }), body);
      const [reference] = await cloud.database.sql<{ asset_id: string }>(
        `select asset_id from api.asset_references where user_id = $1 and ref_type = 'history_end' and ref_id = $2`,
        [user.id, `history:${id}:end`],
      );
      // An entry without an end frame is a normal case and gives a null id.
      return { body: { success: true, assetId: reference?.asset_id ?? null } };
    },
  },
};

/**
 * `replayed` is set only by a repeated insert; `mutate` fills in false otherwise.
 */
interface Outcome {
  replayed?: boolean;
  changes: number;
  referenceChanges: number;
  historyIds: string[];
}

/**
 * `change` must use the database it is given, because statements sent through `cloud.database`
 * would not be part of the transaction. The outcome is spread last so that its `replayed` wins
 * over the default.
 */
async function mutate(
  cloud: Cloud,
  operation: 'insert' | 'update' | 'delete',
  change: (database: Pick<Database, 'sql'>) => Promise<Outcome>,
) {
  const outcome = await cloud.database.transaction(change);
  return { body: { success: true, operation, replayed: false, ...outcome } };
}

/** Throws a refusal for references of boards or of other entries, which must not be changed through this entry. */
function requireOwnReferences(id: string, references: readonly HistoryReference[]): void {
  // The colon after the id makes the whole id match, not just its beginning. An empty list passes.
  if (!references.every(({ refId }) => refId.startsWith(`history:${id}:`))) {
    throw new Refusal(400, 'history_references_invalid');
  }
}

async function requireOwnEntry(database: Pick<Database, 'sql'>, user: CloudUser, id: string): Promise<void> {
  const [own] = await database.sql('select 1 from public.history where id = $1 and user_id = $2', [id, user.id]);
  if (!own) throw new Refusal(409, 'history_id_taken');
}
