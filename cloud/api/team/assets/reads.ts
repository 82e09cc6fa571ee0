/** Signed URLs to read the files of a team board, for everybody who sees the board. */
import { z } from 'zod';
import { plainText, sha256Hex } from '../../../../src/shared/records/shapes.ts';
import { validateHttpRequest } from '../../../../src/shared/teamAssets/uploadV2HttpContract.ts';
import { isTeamImageMimeType } from '../../../../src/shared/teamAssets/uploadV2Values.ts';
import type { Cloud, RouteFamily } from '../../../contract.ts';
import { findOnBoard } from '../../assets/boards.ts';
import type { AssetObject } from '../../assets/objects.ts';
import { Refusal, requireBody } from '../../refusal.ts';
import { readRights } from './objects.ts';
import { withProtocolErrors } from './secondProtocol.ts';

/** Clients reject URLs with any other lifetime. */
const READ_SECONDS = 60;
const MAX_BATCH = 32;

/**
 * Takes 1 to 32 ids. Repeated ids are accepted, and each gets its own result.
 */
const batchBody = z.strictObject({ boardId: plainText.max(200), assetIds: z.array(sha256Hex).min(1).max(MAX_BATCH) });

export const readRoutes: RouteFamily['routes'] = {
  async 'POST /api/team/assets/read-presign/batch'({ user, body }, cloud) {
    const { boardId, assetIds } = requireBody(batchBody, body, 'team_asset_read_request_invalid');
    const rights = await readRights(cloud, boardId, user);
    // Reading needs only some rights on the board, so `may_edit` isn't checked here.
    if (!rights) throw new Refusal(403, 'team_asset_access_denied');
    // A missing file becomes an entry with its own 404, and the other files still get their URLs.
    // `Promise.all` keeps the order of the requested ids. An error that is thrown, however, fails
    // the whole batch.
    const results = assetIds.map(async (assetId) => {
      const object = await findOnBoard(cloud, user, boardId, assetId);
      if (!object) return { assetId, error: 'team_asset_not_found', status: 404 };
      return { success: true, assetId, url: addressOf(cloud, object), expiresInSeconds: READ_SECONDS };
    });
    return { body: { success: true, results: await Promise.all(results) } };
  },

  'POST /api/team/assets/read-presign/v2': withProtocolErrors(async ({ user, body }, cloud) => {
    const { boardId, assetId, expectedAuthorityKind } = validateHttpRequest.read(body);
    const rights = await readRights(cloud, boardId, user);
    // Without rights, the left side is `undefined` and differs from the expected kind. One
    // comparison thus refuses both missing access and a board of another kind, and `rights` can't
    // be null below.
    if (rights?.authority_kind !== expectedAuthorityKind) throw new Refusal(403, 'team_asset_access_denied');
    const object = await findOnBoard(cloud, user, boardId, assetId);
    // Only images are served by this version. Other files on the board are reported as missing,
    // although the batch route returns URLs for them.
    if (!object || !isTeamImageMimeType(object.mime_type)) throw new Refusal(404, 'team_asset_not_found');
    const { mime_type: mimeType, size_bytes } = object;
    const { authority_kind: authorityKind, organization_id: organizationId } = rights;
    const target = { url: addressOf(cloud, object), headers: {}, expiresInSeconds: READ_SECONDS };
    // Converted so that the size is a number in the JSON answer, whatever form the database
    // returns it in.
    const file = { assetId, mimeType, sizeBytes: Number(size_bytes) };
    return { success: true, protocolVersion: 2, ...file, authorityKind, organizationId, target };
  }),
};

/**
 * Signs with the same lifetime that both routes report to the client, so the two can't drift
 * apart. Access isn't checked here; callers pass only objects that `findOnBoard` returned.
 */
function addressOf(cloud: Cloud, { object_key }: AssetObject): string {
  return cloud.objects.presignGet(cloud.buckets.assets, object_key, { expiresSeconds: READ_SECONDS });
}
