/**
 * Files of a tour's cloud copy. Programs exchange them directly with the object store; these routes only return signed
 * URLs.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { MAX_TOUR_CLOUD_FILE_BYTES } from '../../../src/shared/limits.ts';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import {
  MAX_SOURCE_ASSETS_PER_READ,
  SOURCE_ASSET_ID,
  SOURCE_FILE_EXTENSION,
} from '../../../src/shared/vr/cloudSources.ts';
import { publishLease } from '../vrPublishing/operations.ts';
import { findSource, requireLease, type SourceCall, target } from './requests.ts';

/**
 * One file of a cloud copy. The row exists from the first prepare on, but the file can be read
 * only when confirm has set ready. The size may arrive as a string, so read converts it to a
 * number.
 */
interface AssetRow {
  asset_id: string;
  checksum_sha256: string;
  file_ext: string;
  size_bytes: string | number;
  upload_id: string;
  ready: boolean;
}

const assetId = z.string().regex(SOURCE_ASSET_ID);
/** Only uploads for personal tours need a write lease of the account. */
const write = { writeId: z.uuid().optional(), releaseCapability: z.string().optional() };
/**
 * Both upload steps name the editing session, while read needs none. The uploadId of confirm must
 * be the one that prepare returned.
 */
const upload = { ...target, ...write, sessionId: z.uuid(), assetId, uploadId: z.uuid() };

export const assetRequest = z.discriminatedUnion('action', [
  z.strictObject({
    action: z.literal('read'),
    ...target,
    assetIds: z.array(assetId).min(1).max(MAX_SOURCE_ASSETS_PER_READ),
  }),
  z.strictObject({
    action: z.literal('prepare'),
    ...upload,
    checksumSha256: sha256Hex,
    fileExt: z.string().regex(SOURCE_FILE_EXTENSION),
    sizeBytes: z.int().min(1).max(MAX_TOUR_CLOUD_FILE_BYTES),
  }),
  z.strictObject({ action: z.literal('confirm'), ...upload }),
]);

type AssetRequest = z.output<typeof assetRequest>;
type Requested<Action extends AssetRequest['action']> = Extract<AssetRequest, { action: Action }>;

/**
 * The keys must equal the action names in assetRequest, because the handler is looked up by the
 * action of the body.
 */
export const ASSET_ACTIONS = { read, prepare, confirm };

async function read(call: SourceCall, { assetIds }: Requested<'read'>): Promise<object> {
  const { objects, buckets, database } = call.cloud;
  const source = await findSource(call, database);
  const rows = await database.sql<AssetRow>(
    'select * from api.vr_source_assets where source_id = $1 and asset_id = any ($2) and ready',
    [source.id, assetIds],
  );
  // An id that is sent twice yields one row, so the set is counted: for a, a, b two rows are
  // expected. A single file that is unknown or not confirmed refuses the whole read.
  if (rows.length !== new Set(assetIds).size) throw call.refuse(404, 'asset_not_found');
  const assets = rows.map((row) => ({
    assetId: row.asset_id,
    fileExt: row.file_ext,
    sizeBytes: Number(row.size_bytes),
    checksumSha256: row.checksum_sha256,
    url: objects.presignGet(buckets.vr, objectPrefix(source.id, call) + row.asset_id),
  }));
  return { assets };
}

async function prepare(call: SourceCall, body: Requested<'prepare'>): Promise<object> {
  const { assetId, checksumSha256, fileExt, sizeBytes } = body;
  const { objects, buckets, database } = call.cloud;
  // Has to come before the insert, so that a session without the lease can't reserve an id.
  const source = await writableSource(call, body);
  // An id always stands for the same content. Replacing it would change saved tours.
  const [row] = await database.sql<AssetRow>(
    `insert into api.vr_source_assets (source_id, asset_id, checksum_sha256, file_ext, size_bytes, upload_id)
       values ($1, $2, $3, $4, $5, $6)
       on conflict (source_id, asset_id) do update set file_ext = vr_source_assets.file_ext returning *`,
    [source.id, assetId, checksumSha256, fileExt, sizeBytes, randomUUID()],
  );
  // The conflict clause sets file_ext to its own value only to make "returning" deliver the
  // existing row; "do nothing" would return no row. The row is thus either new or the one from an
  // earlier prepare, whose values are kept. A different checksum means that the id is already
  // taken by other content.
  if (row?.checksum_sha256 !== checksumSha256) throw call.refuse(409, 'asset_conflict');
  const receipt = { assetId, checksumSha256, sizeBytes };
  // A confirmed file needs no second upload, so the answer has no URL and the program can skip it.
  if (row.ready) return { ...receipt, state: 'ready' };
  const { url, headers } = objects.presignPut(buckets.vr, objectPrefix(source.id, call) + assetId, {
    contentType: 'application/octet-stream',
    size: sizeBytes,
    sha256: checksumSha256,
  });
  // On a repeated prepare this is the stored id of the first one, not the UUID generated above.
  // Both attempts can therefore be confirmed with the same id.
  return { ...receipt, state: 'pending', uploadId: row.upload_id, put: { url, headers } };
}

async function confirm(call: SourceCall, body: Requested<'confirm'>): Promise<object> {
  const { assetId, uploadId } = body;
  const { objects, buckets, database } = call.cloud;
  const source = await writableSource(call, body);
  // Takes the hash from the object store and not from the program. The update below matches only
  // if it equals the checksum that prepare recorded.
  const stored = await objects.head(buckets.vr, objectPrefix(source.id, call) + assetId);
  // The condition doesn't ask whether the row is already ready, so a confirm that is repeated
  // after a lost response succeeds again.
  const [row] = await database.sql<AssetRow>(
    `update api.vr_source_assets set ready = true
       where source_id = $1 and asset_id = $2 and upload_id = $3 and checksum_sha256 = $4 returning *`,
    [source.id, assetId, uploadId, stored?.sha256 ?? ''],
  );
  if (!row) throw call.refuse(409, 'asset_missing');
  return { state: 'ready', assetId, checksumSha256: row.checksum_sha256 };
}

/**
 * Makes the checks that prepare and confirm share. Personal tours first need the write lease of
 * the account; after that, tours of both families need the editing lease of the copy, held by the
 * given session.
 */
async function writableSource(call: SourceCall, { sessionId, releaseCapability }: Requested<'prepare' | 'confirm'>) {
  if (call.family === 'personal') {
    await publishLease(call.cloud, call.user, releaseCapability ?? '');
  }
  const source = await findSource(call, call.cloud.database);
  requireLease(source, sessionId, call);
  return source;
}

/** Returns a path in the owner's folder, so that the files are deleted with the owner. */
export function objectPrefix(sourceId: string, { owner }: SourceCall): string {
  // For a team org_1 and a copy s1 the result is organizations/org_1/vr-sources/s1/. The slash at
  // the end matters when a copy is deleted by this prefix: without it, the files of a copy s10
  // would match too.
  const folder = owner.userId ? `users/${owner.userId}` : `organizations/${owner.organizationId}`;
  return `${folder}/vr-sources/${sourceId}/`;
}
