/**
 * Protects pictures that were prepared for a request from deletion, until the client releases them or the time limit
 * ends.
 */
import { z } from 'zod';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import type { RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { readRights } from '../team/assets/objects.ts';

/** Limit for clients that crash or sign out before they release the pictures. */
const KEPT_HOURS = 24;

/**
 * Unknown fields are rejected, but an empty list of candidates is valid and changes nothing.
 */
const shape = z.strictObject({
  action: z.enum(['mark', 'release']),
  marker: z.string().min(1).max(200),
  feature: z.string().min(1).max(100),
  /** Set for team boards, where the pictures belong to the team. */
  ownerScope: z.literal('organization').optional(),
  boardId: z.string().max(200).optional(),
  candidates: z.array(z.strictObject({ assetId: sha256Hex, assetObjectId: z.uuid() })).max(200),
});

export const preparedReferenceRoutes: RouteFamily['routes'] = {
  async 'POST /api/ai/gemini-image/prepared-references'({ user, body }, cloud) {
    const request = requireBody(shape, body, 'prepared_references_request_invalid');
    const { action, marker, feature, candidates } = request;
    // Null stands for a personal request. A board id without `ownerScope` is ignored.
    const rights = request.ownerScope ? await readRights(cloud, request.boardId ?? '', user) : null;
    if (request.ownerScope && !rights?.may_edit) throw new Refusal(403, 'team_asset_access_denied');
    const now = cloud.now();
    const expiresAt = new Date(now + KEPT_HOURS * 60 * 60 * 1000);
    // A release finds a mark only with the same user, feature and marker. Marks of other requests
    // on the same picture therefore stay.
    const refId = (assetObjectId: string) => `${user.id}:${feature}:${marker}:${assetObjectId}`;
    const count = await cloud.database.transaction(async ({ sql }) => {
      // Each call also removes expired references, whoever they belong to. Rows without an expiry
      // time don't match the comparison and stay.
      await sql('delete from api.asset_references where expires_at < $1', [new Date(now)]);
      let changed = 0;
      for (const { assetId, assetObjectId } of candidates) {
        // Marking inserts a row only if the object has both ids and the expected owner; otherwise
        // the select is empty and nothing is counted. Marking again extends the time limit and
        // still returns a row.
        const rows =
          action === 'mark'
            ? await sql(
                `insert into api.asset_references (ref_type, ref_id, asset_id, user_id, expires_at)
                   select 'pre_submit_prepared_reference', $1, asset_id, owner_user_id, $5 from api.asset_objects
                   where id = $2 and asset_id = $3 and $4 in (owner_user_id::text, owner_organization_id)
                   on conflict (ref_type, ref_id, asset_id) do update set expires_at = excluded.expires_at returning 1`,
                [refId(assetObjectId), assetObjectId, assetId, rights?.organization_id ?? user.id, expiresAt],
              )
            : await sql(
                `delete from api.asset_references
                   where ref_type = 'pre_submit_prepared_reference' and ref_id = $1 and asset_id = $2 returning 1`,
                [refId(assetObjectId), assetId],
              );
        changed += rows.length;
      }
      return changed;
    });
    // Candidates without a changed row count as failed: 5 candidates and 3 rows give 2.
    const answer = { candidateCount: candidates.length, count, failed: candidates.length - count };
    // Releasing a picture that has no mark is no failure, because the mark may have expired. The
    // later `failed: 0` replaces the calculated number.
    if (action === 'release') return { body: { ok: true, ...answer, scheduled: count, skippedActive: 0, failed: 0 } };
    if (answer.failed === 0) return { body: { ok: true, ...answer, marked: count } };
    // The transaction has already been committed, so the marks that succeeded remain although `ok`
    // is false.
    return { body: { ok: false, reason: 'prepared_reference_not_found', ...answer, marked: count } };
  },
};
