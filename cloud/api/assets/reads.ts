/** Signed URLs to read an asset, for its owner and for people who see a board that shows it. */
import { z } from 'zod';
import type { RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { findOnBoard } from './boards.ts';
import { assetId, boardId, findAsset } from './objects.ts';

/** Clients reject URLs with any other lifetime. */
const READ_SECONDS = 60;

/**
 * Without a board id, the lookup is limited to rows that the caller owns. With one, the asset has
 * to be found on that board.
 */
const presignBody = z.strictObject({ assetId, boardId: boardId.optional() });

export const readRoutes: RouteFamily['routes'] = {
  async 'POST /api/assets/read-presign'({ user, body }, cloud) {
    const request = requireBody(presignBody, body, 'asset_read_request_invalid');
    const asset = request.boardId
      ? await findOnBoard(cloud, user, request.boardId, request.assetId)
      : await findAsset(cloud.database, user.id, request.assetId);
    if (!asset) throw new Refusal(404, 'asset_read_not_found');
    const url = cloud.objects.presignGet(cloud.buckets.assets, asset.object_key, { expiresSeconds: READ_SECONDS });
    const answer = { success: true, url, expiresInSeconds: READ_SECONDS };
    // A lookup without a board matched on the caller's own id, so naming the owner would tell the
    // client nothing new.
    if (!request.boardId) return { body: answer };
    const { owner_user_id: assetOwnerUserId, owner_organization_id: assetOwnerOrganizationId } = asset;
    // An organization id of null spreads to nothing, so that field is left out of the answer. The
    // user id is sent even if it is null.
    const owner = { assetOwnerUserId, ...(assetOwnerOrganizationId && { assetOwnerOrganizationId }) };
    return { body: { ...answer, boardId: request.boardId, ...owner } };
  },
};
