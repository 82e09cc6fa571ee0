/** Copies assets of a board to the caller's account. The object store copies them, so clients upload nothing. */
import { z } from 'zod';
import type { Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { flushBoardEdits } from '../collaboration/index.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { copyIntoTeam, readRights } from '../team/assets/objects.ts';
import { requireWriteLease } from '../writeLease/leases.ts';
import { findOnBoard } from './boards.ts';
import {
  ASSET_EXTENSIONS,
  type AssetObject,
  assetId,
  boardId,
  findStoredAsset,
  personalKey,
  upsertAsset,
} from './objects.ts';

const documentDescriptor = z.strictObject({
  assetId,
  operationKey: z.string().regex(/^[A-Za-z0-9][\w-]{15,127}$/),
});
const materializeBody = z.strictObject({
  operationId: z.uuid(),
  sourceBoardId: boardId,
  targetBoardId: boardId,
  assetIds: z.array(assetId).min(1).max(50),
  releaseCapability: z.string(),
  documentDescriptors: z.array(documentDescriptor).min(1).max(50).optional(),
  sourceOrigin: z.enum(['local', 'shared']).optional(),
});
const copySetBody = z.strictObject({
  releaseCapability: z.string(),
  sourceBoardId: boardId,
  canvasId: z.string().nullish(),
  // True if a canvas is copied to another project, which also copies its pages and slides.
  boardRefs: z.boolean().optional(),
});

export const copyRoutes: RouteFamily['routes'] = {
  /** The copies belong to the caller, or to the team if the target is a team board. */
  async 'POST /api/assets/board-materialize'({ user, body }, cloud) {
    const request = requireBody(materializeBody, body, 'board_asset_materialize_request_invalid');
    const { operationId, sourceBoardId, targetBoardId, documentDescriptors } = request;
    await requireWriteLease(cloud, user, request.releaseCapability, 'asset_upload');
    // Otherwise, images that a colleague has just added would be missing.
    await flushBoardEdits(cloud, user.id, sourceBoardId);
    const team = await readRights(cloud, targetBoardId, user);
    const owned = new Map<string, AssetObject>();
    const assets = [];
    for (const id of request.assetIds) {
      const own = team?.may_edit
        ? await teamAsset(cloud, user, sourceBoardId, id, {
            organization: team.organization_id,
            boardId: targetBoardId,
          })
        : await ownAsset(cloud, user, sourceBoardId, id);
      if (!own) throw new Refusal(409, 'board_asset_source_missing');
      const { asset, created } = own;
      owned.set(id, asset);
      assets.push({
        assetId: id,
        assetObjectId: asset.id,
        createdRemoteAsset: created,
        mimeType: asset.mime_type,
        fileExt: asset.file_ext,
        sizeBytes: asset.size_bytes,
      });
    }
    const answer = { success: true, operationId, sourceBoardId, targetBoardId, assets };
    if (!documentDescriptors) return { body: answer };

    const documentAdmissions = [];
    for (const descriptor of documentDescriptors) {
      const asset = owned.get(descriptor.assetId);
      if (!asset) throw new Refusal(400, 'board_asset_materialize_request_invalid');
      const key = documentKey(user.id, asset, descriptor.operationKey);
      await cloud.objects.copy(cloud.buckets.assets, asset.object_key, key);
      documentAdmissions.push({ ...descriptor, assetObjectId: asset.id, state: 'finalized' });
    }
    return { body: { ...answer, documentAdmissions } };
  },

  /** Called before a board is copied. Copies the pictures that other people added to it. */
  async 'POST /api/assets/upload-session/copy-set'({ user, body }, cloud) {
    const request = requireBody(copySetBody, body, 'asset_copy_set_request_invalid');
    await requireWriteLease(cloud, user, request.releaseCapability, 'asset_upload');
    await flushBoardEdits(cloud, user.id, request.sourceBoardId);
    const wanted = await cloud.database.sql<{ id: string }>(
      `select id from internal.pictures_of_copy($1, $2, $4) as id where $3 in (select internal.board_people($1))`,
      [request.sourceBoardId, request.canvasId ?? null, user.id, request.boardRefs ?? false],
    );
    const counts = { wanted: wanted.length, copied: 0, reused: 0, failed: 0, lost: 0 };
    for (const { id } of wanted) {
      let own = await ownAsset(cloud, user, request.sourceBoardId, id);
      const isLost = !own && (await removeLostObjects(cloud, user, request.sourceBoardId, id));
      // If only some of the files were lost, the picture can now be copied from another person.
      if (!isLost) own ??= await ownAsset(cloud, user, request.sourceBoardId, id);
      if (own) counts[own.created ? 'copied' : 'reused'] += 1;
      else counts[isLost ? 'lost' : 'failed'] += 1;
    }
    return { body: { success: true, ...counts } };
  },
};

/** Returns null if the board doesn't show the asset, or if its bytes are missing. */
async function ownAsset(cloud: Cloud, user: CloudUser, boardId: string, assetId: string) {
  const own = await findStoredAsset(cloud, user.id, assetId);
  if (own) return { asset: own, created: false };
  const source = await findOnBoard(cloud, user, boardId, assetId);
  const extension = ASSET_EXTENSIONS.find((known) => known === source?.file_ext);
  const key =
    source && (extension ? personalKey(user.id, assetId, extension) : documentKey(user.id, source, source.id));
  const stored = key && (await cloud.objects.copy(cloud.buckets.assets, source.object_key, key));
  if (!stored) return null;
  return { asset: await upsertAsset(cloud.database, user.id, assetId, source.file_ext, stored), created: true };
}

/**
 * Deletes the rows of a picture whose files no longer exist, because the board could otherwise never be copied. Anybody who
 * still has the picture on their computer can upload it again. Returns true if nobody on the board has its file any more.
 */
async function removeLostObjects(
  { database, objects, buckets }: Cloud,
  user: CloudUser,
  boardId: string,
  assetId: string,
): Promise<boolean> {
  const rows = await database.sql<AssetObject>(
    `select * from api.asset_objects
     where asset_id = $2 and (owner_user_id = $3 or id in (select id from internal.objects_on_board($1)))`,
    [boardId, assetId, user.id],
  );
  const lostIds: string[] = [];
  for (const { id, object_key: key } of rows) if (!(await objects.head(buckets.assets, key))) lostIds.push(id);
  await database.sql('delete from api.asset_objects where id = any($1)', [lostIds]);
  return lostIds.length === rows.length;
}

async function teamAsset(
  cloud: Cloud,
  user: CloudUser,
  sourceBoardId: string,
  assetId: string,
  target: { organization: string; boardId: string },
) {
  const source =
    (await findStoredAsset(cloud, user.id, assetId)) ?? (await findOnBoard(cloud, user, sourceBoardId, assetId));
  return source ? copyIntoTeam(cloud, source, target) : null;
}

/** Each instance of a document on a board has an object key of its own. */
function documentKey(userId: string, { asset_id, file_ext }: AssetObject, operationKey: string): string {
  return `users/${userId}/documents/${asset_id}/${operationKey}.${file_ext}`;
}
