/**
 * Tracks which boards use an asset. The references come from the saved board; lists that programs send are only
 * compared with it.
 */
import { z } from 'zod';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import type { CloudUser, Database, RouteFamily } from '../../contract.ts';
import { flushAccountEdits } from '../collaboration/index.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { assetId, boardId, findAsset } from './objects.ts';

const text = z.string().min(1).max(512);
const usageBody = z.strictObject({ assetId, boardId, nodeId: text });
/**
 * The revision and the update time together name the exact saved state of the board that the
 * client's claims describe.
 */
const writerBody = z.strictObject({
  boardId,
  revision: z.int().min(0),
  expectedUpdatedAt: z.iso.datetime({ offset: true }),
  referenceClaims: z
    .array(z.strictObject({ assetId: text, assetObjectId: z.uuid(), nodeId: text, path: text }))
    .max(256),
  idempotencyKey: sha256Hex,
});

export const referenceRoutes: RouteFamily['routes'] = {
  async 'POST /api/assets/reference-usage'({ user, body }, cloud) {
    const request = requireBody(usageBody, body, 'asset_reference_usage_request_invalid');
    // Needs only the caller's row in the table. The object store isn't asked whether the bytes
    // still exist.
    const found = (await findAsset(cloud.database, user.id, request.assetId)) !== undefined;
    await flushAccountEdits(cloud, user.id);
    // Brings stale references up to date before they are counted. "Is distinct from" also selects
    // boards whose synced revision is null, which a plain "<>" would skip.
    await cloud.database.sql(
      `select internal.settle_board_references(id) from public.boards
         where (user_id = $1 or id = $2 and $1 in (select internal.board_people(id))) and deleted_at is null
           and references_synced_revision is distinct from revision`,
      [user.id, request.boardId],
    );
    // "Is not distinct from" gives true or false even if a column is null, so each row lands in
    // exactly one of the two sums. A plain "=" could give null, and both filters would drop the
    // row.
    const [uses] = await cloud.database.sql<{ here: number; elsewhere: number }>(
      `select coalesce(sum(uses) filter (where here), 0)::int as here,
           coalesce(sum(uses) filter (where not here), 0)::int as elsewhere
         from (
           select uses, board_id is not distinct from $3 and node_id is not distinct from $4 as here
           from api.asset_references
           where asset_id = $2 and (user_id = $1 or $1 in (select internal.board_people(board_id)))
         ) as reference`,
      [user.id, request.assetId, request.boardId, request.nodeId],
    );
    // Two uses on this node and none elsewhere give 2 and 0, so the asset may be replaced if the
    // caller owns it. One more use on another node makes the second number 1 and rules that out.
    const { here = 0, elsewhere = 0 } = uses ?? {};
    return {
      body: {
        success: true,
        found,
        canReplaceCurrent: found && here > 0 && elsewhere === 0,
        currentReferenceCount: here,
        otherReferenceCount: elsewhere,
      },
    };
  },

  async 'POST /api/assets/board-reference-writer-v2'({ user, body }, cloud) {
    const request = requireBody(writerBody, body, 'board_reference_writer_v2_payload_invalid');
    const { boardId, revision } = request;
    return cloud.database.transaction(async (database) => {
      // A key that is already known inserts nothing and returns no row, which marks the request as
      // replayed. A replay still passes through the checks and the update below; only the flag in
      // the answer differs.
      const written = await database.sql(
        `insert into api.board_reference_writes (idempotency_key, board_id) values ($1, $2)
           on conflict do nothing returning 1`,
        [request.idempotencyKey, boardId],
      );
      const replayed = written.length === 0;
      // Lock the board until the references are updated. Otherwise a save in between would be marked as done by this
      // request.
      const [board] = await database.sql(
        `select 1 from public.boards
           where id = $1 and user_id = $2 and revision = $3 and updated_at = $4::timestamptz for update`,
        [boardId, user.id, revision, request.expectedUpdatedAt],
      );
      // A board of another owner, a newer revision and a different update time all end here, so
      // the client has to read the board again before it retries.
      if (!board) throw new Refusal(409, 'board_reference_writer_v2_conflict');
      // The claims are only checked. The update that follows gets just the board id, so nothing
      // from the client's list is written as a reference.
      await requireOwnObjects(database, user, request.referenceClaims);
      await database.sql('select internal.settle_board_references($1)', [boardId]);
      const [references] = await database.sql<{ count: number }>(
        'select count(*)::int as count from api.asset_references where board_id = $1',
        [boardId],
      );
      return { body: { success: true, boardId, revision, referenceCount: references?.count ?? 0, replayed } };
    });
  },
};

async function requireOwnObjects(
  database: Pick<Database, 'sql'>,
  user: CloudUser,
  claims: z.infer<typeof writerBody>['referenceClaims'],
): Promise<void> {
  // Searches for one claim that has no matching row, so a single hit rejects the whole list. An
  // empty list produces no rows and passes. The node id and path of a claim aren't compared here.
  const wrong = await database.sql(
    `select 1 from jsonb_to_recordset($2) as claim ("assetId" text, "assetObjectId" uuid)
       where not exists (
         select from api.asset_objects
         where id = "assetObjectId" and asset_id = "assetId" and owner_user_id = $1
       ) limit 1`,
    [user.id, claims],
  );
  if (wrong.length > 0) throw new Refusal(422, 'board_reference_writer_v2_data_rejected');
}
