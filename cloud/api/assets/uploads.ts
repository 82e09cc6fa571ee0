/**
 * Uploads of personal assets: they start with a write lease, go to the object store, and are finalized once the object
 * exists.
 */
import { z } from 'zod';
import { MAX_ASSET_BYTES } from '../../../src/shared/limits.ts';
import type { RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { requireWriteLease } from '../writeLease/leases.ts';
import { ASSET_EXTENSIONS, assetId, findStoredAsset, personalKey, upsertAsset } from './objects.ts';

/**
 * A row holds what the client announced when it began. The asset_object_id is null until the
 * upload is finalized, and then marks it as done.
 */
interface UploadRow {
  id: string;
  asset_id: string;
  size_bytes: number;
  mime_type: string;
  file_ext: string;
  asset_object_id: string | null;
}

/** Clients reject URLs with any other lifetime. */
const UPLOAD_SECONDS = 300;

const beginBody = z.strictObject({
  requestId: z.uuid(),
  checksumSha256: assetId,
  sizeBytes: z.int().min(1).max(MAX_ASSET_BYTES),
  mimeType: z
    .string()
    .regex(/^[\w.+-]+\/[\w.+-]+$/)
    .max(128),
  fileExt: z.enum(ASSET_EXTENSIONS),
  releaseCapability: z.string(),
});
const finalizeBody = z.strictObject({ uploadId: z.uuid(), requestId: z.uuid(), releaseCapability: z.string() });

export const uploadRoutes: RouteFamily['routes'] = {
  // Registers the upload under the client's request id, then either reports that the content is
  // already stored or returns a signed URL to send it to.
  async 'POST /api/assets/upload-session/begin'({ user, body }, cloud) {
    const request = requireBody(beginBody, body, 'asset_upload_request_invalid');
    const { requestId, checksumSha256, sizeBytes, mimeType, fileExt } = request;
    await requireWriteLease(cloud, user, request.releaseCapability, 'asset_upload');
    // Setting request_id to its own value changes nothing, but makes "returning" deliver the
    // existing row. With "do nothing", a repeated request would get no row back. The other columns
    // keep the values of the first call.
    const [upload] = await cloud.database.sql<UploadRow>(
      `insert into api.asset_uploads (user_id, request_id, asset_id, size_bytes, mime_type, file_ext)
         values ($1, $2, $3, $4, $5, $6)
         on conflict (user_id, request_id) do update set request_id = excluded.request_id returning *`,
      [user.id, requestId, checksumSha256, sizeBytes, mimeType, fileExt],
    );
    // Compares the request with the row of the first call. If a request id was first used for a
    // png and comes back with jpg, the row still says png and the request is refused.
    if (upload?.asset_id !== checksumSha256 || upload.file_ext !== fileExt || upload.mime_type !== mimeType) {
      throw new Refusal(409, 'asset_upload_request_conflict');
    }
    const answer = { success: true, uploadId: upload.id, assetId: checksumSha256 };
    // The same bytes have the same id, so content that the caller already stored needs no second
    // transfer, whatever request brought it.
    const existing = await findStoredAsset(cloud, user.id, checksumSha256);
    if (existing) return { body: { ...answer, existingAsset: true, assetObjectId: existing.id } };

    // The key is built from the user, the checksum and the extension. Finalize builds it again
    // from the saved row, so the client never has to name a key.
    const key = personalKey(user.id, checksumSha256, fileExt);
    const put = cloud.objects.presignPut(cloud.buckets.assets, key, {
      contentType: mimeType,
      size: sizeBytes,
      sha256: checksumSha256,
      expiresSeconds: UPLOAD_SECONDS,
    });
    // The length is signed, too, but clients set this header themselves and reject a response that contains it.
    const { 'content-length': _length, ...headers } = put.headers;
    return { body: { ...answer, existingAsset: false, expiresInSeconds: UPLOAD_SECONDS, url: put.url, headers } };
  },

  // Turns a sent file into an asset: it reads the saved row, checks the object in the store, and
  // enters the asset.
  async 'POST /api/assets/upload-session/finalize'({ user, body }, cloud) {
    const { uploadId, releaseCapability } = requireBody(finalizeBody, body, 'asset_upload_request_invalid');
    await requireWriteLease(cloud, user, releaseCapability, 'asset_upload');
    const [upload] = await cloud.database.sql<UploadRow>(
      'select * from api.asset_uploads where id = $1 and user_id = $2',
      [uploadId, user.id],
    );
    if (!upload) throw new Refusal(404, 'asset_upload_not_found');
    const answer = { success: true, assetId: upload.asset_id };
    // A client that lost the first answer may ask again. It gets the same object id from the row,
    // without another look at the store.
    if (upload.asset_object_id) {
      return { body: { ...answer, idempotent: true, assetObjectId: upload.asset_object_id } };
    }
    const key = personalKey(user.id, upload.asset_id, upload.file_ext);
    const stored = await cloud.objects.head(cloud.buckets.assets, key);
    // An object that doesn't exist has no checksum, so it fails this comparison just like one with
    // different content.
    if (stored?.sha256 !== upload.asset_id) throw new Refusal(409, 'asset_upload_object_missing');
    // The asset and its link to the upload are saved together, so that no upload points to an
    // asset that wasn't entered.
    const assetObjectId = await cloud.database.transaction(async (database) => {
      const asset = await upsertAsset(database, user.id, upload.asset_id, upload.file_ext, stored);
      await database.sql('update api.asset_uploads set asset_object_id = $2 where id = $1', [upload.id, asset.id]);
      return asset.id;
    });
    return { body: { ...answer, idempotent: false, assetObjectId } };
  },

  async 'POST /api/assets/exists'({ user, body }, cloud) {
    const request = requireBody(z.strictObject({ assetId }), body, 'asset_exists_request_invalid');
    // A row whose file is gone counts as not existing, which tells the client to upload the
    // content again.
    const exists = (await findStoredAsset(cloud, user.id, request.assetId)) !== undefined;
    return { body: { success: true, exists } };
  },
};
