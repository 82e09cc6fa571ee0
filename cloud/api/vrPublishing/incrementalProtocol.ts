/**
 * Publishes only the changed files of a tour. Each file is stored once per owner under the checksum of its content, and
 * every generation of a page lists the files that it shows.
 */
import { createHash, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { MAX_TOUR_TITLE_LENGTH } from '../../../src/shared/limits.ts';
import { sha256Hex, wholeNumber } from '../../../src/shared/records/shapes.ts';
import {
  normalizeContentManifest,
  type VrPublishContentManifest,
} from '../../../src/shared/vr/publishing/contentManifest.ts';
import {
  generationKey,
  MAX_UPLOAD_TARGETS,
  sharedAssetKey,
  targetKindOf,
} from '../../../src/shared/vr/publishing/publishedObjects.ts';
import {
  CONFIG_MIME,
  CONFIG_PATH,
  pageSlug,
  publishProjectId,
  vrTeamSource,
} from '../../../src/shared/vr/publishing/publishShapes.ts';
import { VR_PUBLISH_ALLOWED_MONTHS } from '../../../src/shared/vr/publishing/vrPublishLifecyclePolicy.ts';
import { RESERVED_SLUGS } from '../../../src/shared/vr/publishing/vrPublishSlugPolicy.ts';
import { limitText } from '../../../src/shared/vr/values.ts';
import type { ApiAnswer, Cloud, CloudUser, Database, RouteHandler } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import type { WriteLease } from '../writeLease/leases.ts';
import {
  complete,
  createOperation,
  findOperation,
  type OperationRow,
  publishLease,
  requireMembership,
} from './operations.ts';
import { ownerOf, ownerScope, requireTeamSource } from './owners.ts';

type Sql = Pick<Database, 'sql'>;

/**
 * The position in the list of targets has a meaning: 0 is the config, 1 is the asset map, and the
 * files that the store lacks follow. `titleOf`, `prepared` and `completed` read the first two by
 * index, and clients name a target by its ordinal, so the order must not change once an operation
 * exists.
 */
interface Target {
  key: string;
  size: number;
  mime: string;
  sha256: string;
}
/**
 * Saved with the operation at prepare. Later requests work from this copy and don't compute it
 * again, so ordinals and keys stay the same even if other publications store some of the files in
 * the meantime.
 */
interface Uploads {
  map: ResolvedMap;
  targets: Target[];
}
type ResolvedMap = Awaited<ReturnType<typeof resolve>>;

const payload = 'vr_publish_incremental_payload_invalid';
const client = { clientRequestId: z.uuid() };
/**
 * `contentManifest` is left unknown here because `readManifest` checks it, together with its
 * fingerprint.
 */
const prepareBody = z.strictObject({
  ...client,
  contentManifest: z.unknown(),
  contentManifestFingerprint: sha256Hex,
  months: z.literal([...VR_PUBLISH_ALLOWED_MONTHS]),
  projectId: publishProjectId,
  teamSource: vrTeamSource.optional(),
  releaseCapability: z.string(),
  slug: pageSlug.refine((slug) => !RESERVED_SLUGS.includes(slug)),
});
const statusBody = z.strictObject({
  teamSource: vrTeamSource.optional(),
  ...client,
  contentManifestFingerprint: sha256Hex,
});
const presignBody = z.strictObject({
  ...client,
  operationId: z.uuid(),
  releaseCapability: z.string(),
  targetOrdinal: wholeNumber(0, MAX_UPLOAD_TARGETS - 1),
});
/**
 * A config may hold any other fields. A title that is missing or isn't a string becomes an empty
 * string instead of failing the publication.
 */
const titled = z.looseObject({ title: z.string().catch('') });
const completeBody = z.strictObject({
  ...client,
  operationId: z.uuid(),
  verificationRequestId: z.uuid(),
  finalizeRequestId: z.uuid(),
  releaseCapability: z.string(),
});

/**
 * A client calls prepare once, presign for each target, and complete after the uploads. The
 * `clientRequestId` ties these calls together and makes them repeatable: a repeated prepare
 * returns the saved operation, and a repeated complete returns the finished one.
 */
export const incrementalRoutes: Record<string, RouteHandler> = {
  async 'POST /api/vr/publish/incremental/prepare'({ user, body }, cloud) {
    const request = requireBody(prepareBody, body, payload);
    const { clientRequestId: requestId, contentManifestFingerprint: fingerprint } = request;
    const { slug, months, projectId, teamSource } = request;
    const manifest = readManifest(request.contentManifest, fingerprint);
    return cloud.database.transaction(async (database) => {
      // Looked up before the lease is checked, so a client that lost the first answer gets the
      // same operation again, even if its lease has ended since. The same id with another manifest
      // is refused in `requireSame`.
      const known = await findOperation<Uploads>(database, user, { requestId, incremental: true, now: cloud.now() });
      if (known) return prepared(requireSame(known, fingerprint));
      const lease = await liveLease(cloud, user, request.releaseCapability, database);
      const owner = await ownerOf(database, user, teamSource?.organizationId).catch(refuseWithKnownCode);
      if (teamSource) await requireTeamSource(database, teamSource).catch(refuseWithKnownCode);
      // Part of the keys of the config and the asset map, so a new generation never writes over
      // those of an earlier one.
      const generationId = randomUUID();
      const map = await resolve(manifest, fingerprint, { slug, generationId, ownerScope: ownerScope(owner) });
      const targets = await targetsOf(cloud, database, map, { slug, generationId });
      const [config, assetMap] = targets;
      // Lists every file that the page shows, including those already stored. `targets` holds only
      // what must be uploaded.
      const files = map.objects.map(({ logicalPath: path, objectKey: key, size, sha256 }) => ({
        path,
        key,
        size,
        sha256,
      }));
      // The title stays empty until complete, when the config can be read. The asset map joins the
      // files under its own path because the manifest doesn't contain it.
      const operation = await createOperation<Uploads>(
        database,
        user,
        {
          owner,
          projectId,
          slug,
          months,
          requestId,
          fingerprint,
          lease,
          generationId,
          title: '',
          incremental: true,
          uploads: { map, targets },
          files: config && assetMap ? [...files, { ...assetMap, path: 'asset-map.json' }] : files,
        },
        cloud.now(),
      ).catch(refuseWithKnownCode);
      return prepared(operation);
    });
  },

  async 'POST /api/vr/publish/incremental/status'({ user, body }, cloud) {
    const { clientRequestId: requestId, ...request } = requireBody(statusBody, body, payload);
    const found = await findOperation<Uploads>(cloud.database, user, {
      requestId,
      incremental: true,
      now: cloud.now(),
    });
    if (!found) throw new Refusal(404, 'vr_incremental_publish_not_found');
    return prepared(requireSame(found, request.contentManifestFingerprint));
  },

  async 'POST /api/vr/publish/incremental/presign'({ user, body }, cloud) {
    const request = requireBody(presignBody, body, payload);
    // The operation must match both the request id and the operation id, and must belong to the
    // user.
    const operation = await requireOperation(cloud, cloud.database, user, request);
    if (operation.state !== 'prepared') {
      throw new Refusal(409, 'vr_incremental_publish_presign_operation_unavailable');
    }
    await liveLease(cloud, user, request.releaseCapability, cloud.database);
    const { targetOrdinal } = request;
    // The body check limits the ordinal only by the general maximum. With 4 targets, ordinals 0 to
    // 3 exist, and 4 passes that check but ends in this 404.
    const target = operation.uploads.targets[targetOrdinal];
    if (!target) throw new Refusal(404, 'vr_incremental_publish_presign_target_not_found');
    return { body: signed(cloud, operation.id, target, targetOrdinal) };
  },

  async 'POST /api/vr/publish/incremental/complete'({ user, body }, cloud) {
    const request = requireBody(completeBody, body, payload);
    // Read before the transaction begins, so the transaction doesn't stay open while the object
    // store answers.
    const title = await titleOf(cloud, await requireOperation(cloud, cloud.database, user, request));
    return cloud.database.transaction(async (database) => {
      // Loaded a second time because the state may have changed while the config was read.
      // Decisions below rely on this row, not on the earlier one.
      const operation = { ...(await requireOperation(cloud, database, user, request)), title };
      // Comes before the checks of membership and lease, so repeating a successful request still
      // gets its result after the lease has ended.
      if (operation.state === 'completed') return completed(operation, true);
      if (operation.state === 'abandoned') throw new Refusal(410, 'vr_incremental_publish_expired');
      await requireMembership(database, user, operation).catch(refuseWithKnownCode);
      const lease = await liveLease(cloud, user, request.releaseCapability, database);
      // Made in advance and handed to `complete`, so that the handler below can recognize this
      // very object and let its code through unchanged.
      const missing = new Refusal(409, 'vr_incremental_publish_asset_busy');
      const finished = await complete(cloud, { database, user, lease }, operation, missing).catch((refusal) => {
        // Programs repeat the publication after this code, and the files may have arrived by then.
        if (refusal === missing) throw refusal;
        return refuseWithKnownCode(refusal);
      });
      return completed(finished, false);
    });
  },
};

/**
 * The fingerprint covers the JSON of the normalized manifest, not the text that was sent. A client
 * must therefore normalize in the same way before hashing. A malformed manifest and a wrong
 * fingerprint give the same refusal.
 */
function readManifest(value: unknown, fingerprint: string): VrPublishContentManifest {
  try {
    const manifest = normalizeContentManifest(value);
    if (sha256Of(JSON.stringify(manifest)) === fingerprint) return manifest;
  } catch {
    // Invalid: a refusal is thrown below.
  }
  throw new Refusal(400, payload);
}

async function resolve(
  { objectCount, totalBytes, objects }: VrPublishContentManifest,
  contentManifestFingerprint: string,
  { slug, generationId, ownerScope }: { slug: string; generationId: string; ownerScope: string },
) {
  return {
    version: 1,
    contentManifestFingerprint,
    objectCount,
    totalBytes,
    objects: objects.map(({ logicalPath, assetId, variantRole, sha256, size, mime }) => {
      // The config belongs to one generation and gets a key of its own. Any other file gets a key
      // made from the owner, checksum, role and type, so later generations with the same content
      // can point to the same object.
      const objectKey =
        logicalPath === CONFIG_PATH
          ? generationKey(slug, generationId, CONFIG_PATH)
          : sharedAssetKey(ownerScope, { sha256, variantRole, mime });
      if (!objectKey) throw new Refusal(400, payload);
      return { logicalPath, assetId, variantRole, sha256, size, mime, objectKey };
    }),
  };
}

/** Returns the files to upload: the config, the list of files, and each file that the store lacks. */
async function targetsOf(
  cloud: Cloud,
  { sql }: Sql,
  map: ResolvedMap,
  { slug, generationId }: { slug: string; generationId: string },
): Promise<Target[]> {
  // Size and checksum are those of exactly these bytes, and the size counts bytes, not characters:
  // "é" counts as 2. The client has to upload the same serialization, so changing the order of
  // fields in `resolve` changes the checksum as well.
  const bytes = Buffer.from(JSON.stringify(map));
  const assetMap = {
    key: generationKey(slug, generationId, 'asset-map.json'),
    size: bytes.length,
    mime: CONFIG_MIME,
    sha256: sha256Of(bytes),
  };
  // Keyed by object key, so files with identical content, role and type are uploaded once. Take a
  // config and 4 images, two of them identical and another already stored: the map has 4 keys, 2
  // remain after the deletions below, and with the config and asset map there are 4 targets.
  const files = new Map(
    map.objects.map(({ objectKey: key, size, mime, sha256 }) => [key, { key, size, mime, sha256 }] as const),
  );
  const stored = await sql<{ key: string }>('select key from api.objects where bucket = $1 and key = any ($2)', [
    cloud.buckets.vr,
    [...files.keys()],
  ]);
  const config = files.get(generationKey(slug, generationId, CONFIG_PATH));
  if (!config) throw new Refusal(400, payload);
  // The config leaves the map because it is put at the front of the result; otherwise it would
  // appear twice.
  for (const { key } of [config, ...stored]) files.delete(key);
  return [config, assetMap, ...files.values()];
}

/** Requests of this protocol contain no title, so read it from the uploaded config. */
async function titleOf({ objects, buckets }: Cloud, { uploads }: OperationRow<Uploads>): Promise<string> {
  // Target 0 is the config. If nothing has been uploaded under its key, the title is empty.
  const bytes = await objects.read(buckets.vr, uploads.targets[0]?.key ?? '');
  const { title } = titled.parse(bytes ? JSON.parse(Buffer.from(bytes).toString('utf8')) : {});
  return limitText(title, MAX_TOUR_TITLE_LENGTH);
}

function requireSame(operation: OperationRow<Uploads>, fingerprint: string): OperationRow<Uploads> {
  // A conflict is reported before expiry: a reused id with other content gets 409 even if the old
  // operation was abandoned.
  if (operation.fingerprint !== fingerprint) throw new Refusal(409, 'vr_incremental_publish_idempotency_conflict');
  if (operation.state === 'abandoned') throw new Refusal(410, 'vr_incremental_publish_expired');
  return operation;
}

async function requireOperation(
  cloud: Cloud,
  database: Sql,
  user: CloudUser,
  { clientRequestId: requestId, operationId }: { clientRequestId: string; operationId: string },
): Promise<OperationRow<Uploads>> {
  const operation = await findOperation<Uploads>(database, user, { requestId, incremental: true, now: cloud.now() });
  // Also covers an unknown request id, since an undefined id equals no operation id.
  if (operation?.id !== operationId) throw new Refusal(404, 'vr_incremental_publish_not_found');
  return operation;
}

/**
 * Gives each refusal of the lease one code of this protocol. Other errors, such as a failed query,
 * pass through unchanged and don't look like a lost lease.
 */
async function liveLease(cloud: Cloud, user: CloudUser, capability: string, database: Sql): Promise<WriteLease> {
  return publishLease(cloud, user, capability, database).catch((refusal) => {
    throw refusal instanceof Refusal ? new Refusal(409, 'vr_publish_incremental_write_lease_invalid') : refusal;
  });
}

/**
 * Programs expect the error codes of this protocol. They repeat a publication after any other one, and start no new
 * publication before.
 */
function refuseWithKnownCode(refusal: unknown): never {
  throw refusal instanceof Refusal ? new Refusal(409, 'vr_incremental_publish_not_available') : refusal;
}

function prepared({ id, request_id, fingerprint, uploads }: OperationRow<Uploads>): ApiAnswer {
  const { map, targets } = uploads;
  return {
    body: {
      status: 'prepared',
      clientRequestId: request_id,
      contentManifestFingerprint: fingerprint,
      operationId: id,
      resolvedMapFingerprint: targets[1]?.sha256,
      resolvedAssetMap: map,
      uploadTargetCount: targets.length,
    },
  };
}

/**
 * Each call signs the target anew, so a client whose address ran out can ask again with the same
 * ordinal while the operation is still prepared.
 */
function signed(cloud: Cloud, operationId: string, target: Target, targetOrdinal: number) {
  const { key, size, mime, sha256 } = target;
  const put = cloud.objects.presignPut(cloud.buckets.vr, key, { contentType: mime, size, sha256 });
  // Counted from the moment of signing, which is in milliseconds: signed at 12:00:00, `expiresAt`
  // is 12:05:00.
  const expiresInSeconds = 300;
  return {
    status: 'uploading',
    replayed: false,
    operationId,
    targetOrdinal,
    targetKind: targetKindOf(targetOrdinal),
    presignEpoch: String(put.signedAt),
    expiresAt: new Date(put.signedAt + expiresInSeconds * 1000).toISOString(),
    putObject: {
      key,
      contentType: mime,
      contentLength: size,
      checksumSha256: sha256,
      expiresInSeconds,
      signingDate: new Date(put.signedAt).toISOString(),
      url: put.url,
      headers: put.headers,
    },
  };
}

/**
 * Built from the saved row alone, so a replay gives the same values as the first answer, apart
 * from `replayed`. The digest binds the generation to the checksum of its asset map.
 */
function completed(operation: OperationRow<Uploads>, replayed: boolean): ApiAnswer {
  const { id, slug, generation_id: generationId, publish_id: publishId, completed_at: finalizedAt } = operation;
  // Bytes and object count cover the upload targets, so files that were already stored don't
  // count. The reference count covers all files of the page except the config: 5 objects in the
  // map give 4.
  const { map, targets } = operation.uploads;
  return {
    body: {
      status: 'completed',
      replayed,
      operationId: id,
      generationId,
      publishId,
      slug,
      finalizedAt: finalizedAt?.toISOString(),
      sealDigest: sha256Of(`${generationId}:${targets[1]?.sha256}`),
      uploadedBytes: targets.reduce((sum, { size }) => sum + size, 0),
      uploadedObjectCount: targets.length,
      assetReferenceCount: map.objects.length - 1,
    },
  };
}

/**
 * Gives lowercase hex. A string is hashed as UTF-8, so it gives the same result as a buffer made
 * from it.
 */
function sha256Of(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}
