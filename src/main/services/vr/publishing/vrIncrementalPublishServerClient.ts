/**
 * The routes of the incremental protocol. Every answer is compared with the manifest that was sent, so that the program
 * uploads only the tour's own files, and only to their own locations.
 */

import { z } from 'zod';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { uncertainFailure } from '../../../../shared/errors/uncertainFailure.ts';
import type { TourId } from '../../../../shared/ids.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { anyValue, canonicalTime, sha256Hex, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import type { VrPublishContentManifest } from '../../../../shared/vr/publishing/contentManifest.ts';
import {
  generationKey,
  MAX_ASSET_MAP_BYTES,
  MAX_UPLOAD_TARGETS,
  MIN_UPLOAD_TARGETS,
  sharedAssetKey,
  targetKindOf,
} from '../../../../shared/vr/publishing/publishedObjects.ts';
import { CONFIG_MIME, CONFIG_PATH, type VrTeamSource } from '../../../../shared/vr/publishing/publishShapes.ts';
import {
  type NormalizedPutAuthority,
  normalizeVrPublishIncrementalPutAuthority,
} from '../../../../shared/vr/publishing/vrPublishIncrementalPutContract.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { objectStoreDomain } from '../../../utils/objectStoreDomain.ts';
import { journalTime } from './journalTime.ts';
import { type IncrementalRequestJson, requestJson as sendJson } from './vrIncrementalPublishTransport.ts';
import { sha256Of } from './vrPublishContentPlan.ts';

/**
 * Prepares a publication on the server, looks up its record, obtains a signed upload for one
 * target at a time and completes the operation. The methods build on one another: presign takes
 * what prepare or status returned, and complete takes the operation's id. readPrepared accepts a
 * record only if its map matches the attempt's manifest file by file, and presign relies on this
 * when it matches an upload to a file. Requests sent through mutate turn an unclear outcome into
 * an uncertain failure, while status uses plain codes. The client keeps no state between calls.
 */
export type VrIncrementalPublishServerClient = ReturnType<typeof createVrIncrementalPublishServerClient>;
export type VrIncrementalPublishPrepared = z.output<typeof preparedAnswer>;
export type VrIncrementalCompleteResult = z.output<typeof completeAnswer>;

export interface IncrementalAttempt {
  clientRequestId: string;
  contentManifest: VrPublishContentManifest;
  contentManifestFingerprint: string;
  slug: string;
  teamSource?: VrTeamSource;
  expectedAccountScope: AccountScope;
}

export interface SignedTarget {
  putObject: NormalizedPutAuthority;
  /** The path of the file in the tour, or null for the list of files. */
  logicalPath: string | null;
}

const ROUTES = '/api/vr/publish/incremental';
const MAX_UPLOADED_BYTES = 2_148_405_248;
/**
 * Captures only the rough shape, 36 hex digits or dashes in any arrangement, so readPrepared still
 * has to check the result as a uuid.
 */
const GENERATION_ID = /^vr\/[^/]+\/([0-9a-f-]{36})\/config\.json$/;
const OWNER_SCOPE = /^_vr-assets\/v1\/([A-Za-z0-9_-]{8,128})\//;

/** With these error codes, the server has changed nothing. */
const KNOWN_SERVER_ERRORS = [
  'not_authenticated',
  'vr_incremental_publish_account_deletion_fenced',
  'vr_incremental_publish_write_lease_expiring',
  'vr_incremental_publish_write_lease_invalid',
  'vr_incremental_publish_write_lease_not_live',
  'vr_publish_incremental_write_lease_invalid',
  'vr_incremental_publish_not_found',
  'vr_incremental_publish_expired',
  'vr_incremental_publish_idempotency_conflict',
  'vr_incremental_publish_project_busy',
  'vr_incremental_publish_asset_busy',
  'vr_incremental_publish_presign_operation_unavailable',
  'vr_incremental_publish_presign_target_not_found',
  'vr_incremental_publish_presign_target_unavailable',
  'vr_incremental_publish_presign_window_inflight',
  'VR_PUBLISH_INCREMENTAL_VERIFICATION_ALREADY_RUNNING',
  'VR_PUBLISH_INCREMENTAL_VERIFICATION_BUSY',
  'vr_incremental_publish_budget_exceeded',
  'vr_incremental_publish_budget_unavailable',
  'vr_incremental_publish_daily_limit',
  'vr_incremental_publish_rolling_limit',
  'vr_incremental_publish_rate_limited',
  'vr_incremental_publish_owner_capacity',
  'vr_incremental_publish_maintenance_unavailable',
  'vr_incremental_publish_not_available',
  'vr_publish_incremental_payload_invalid',
];

/**
 * Validates an object of the map separately, so that the map itself stays unchanged: its fingerprint depends on the order
 * of the fields, which parsing with a schema would change.
 */
const resolvedObject = z.strictObject({
  logicalPath: z.string(),
  assetId: z.string().nullable(),
  variantRole: z.string(),
  sha256: sha256Hex,
  size: wholeNumber(1),
  mime: z.string(),
  objectKey: z.string(),
});
/**
 * An unknown or absent field makes the whole answer unreadable. The entries of `objects` pass
 * through unchecked here, and readPrepared validates them one by one.
 */
const preparedAnswer = z.strictObject({
  status: z.enum(['prepared', 'uploading']),
  clientRequestId: uuid,
  contentManifestFingerprint: sha256Hex,
  operationId: uuid,
  resolvedMapFingerprint: sha256Hex,
  resolvedAssetMap: z.strictObject({
    version: z.literal(1),
    contentManifestFingerprint: sha256Hex,
    objectCount: wholeNumber(1),
    totalBytes: wholeNumber(1),
    objects: z.array(z.unknown()),
  }),
  uploadTargetCount: wholeNumber(MIN_UPLOAD_TARGETS, MAX_UPLOAD_TARGETS),
});
/**
 * presignEpoch stays a string because a Number can't hold such large integers exactly. The pattern
 * admits 19 digits, so 9999999999999999999 passes it, and only the comparison as a BigInt refuses
 * it. readAuthority validates `putObject` later.
 */
const presignAnswer = z.strictObject({
  status: z.literal('uploading'),
  replayed: z.boolean(),
  operationId: uuid,
  targetOrdinal: wholeNumber(),
  targetKind: z.enum(['config', 'asset_map', 'asset']),
  presignEpoch: z
    .string()
    .regex(/^(0|[1-9]\d{0,18})$/)
    .refine((epoch) => BigInt(epoch) <= 9_223_372_036_854_775_807n),
  expiresAt: canonicalTime,
  putObject: anyValue,
});
/**
 * The second test on finalizedAt requires a fraction of exactly three or six digits: a time that
 * ends in `05.123Z` passes it, but `05Z` and `05.1Z` don't.
 */
const completeAnswer = z.strictObject({
  status: z.literal('completed'),
  replayed: z.boolean(),
  operationId: uuid,
  generationId: uuid,
  publishId: uuid,
  slug: z.string(),
  finalizedAt: journalTime.refine((time) => /\.(\d{3}|\d{6})Z$/.test(time)),
  sealDigest: sha256Hex,
  uploadedBytes: wholeNumber(2, MAX_UPLOADED_BYTES),
  uploadedObjectCount: wholeNumber(MIN_UPLOAD_TARGETS, MAX_UPLOAD_TARGETS),
  assetReferenceCount: wholeNumber(0, 255),
});

export function createVrIncrementalPublishServerClient({
  requestJson = sendJson,
}: {
  requestJson?: IncrementalRequestJson;
} = {}) {
  // Sends a request that may change something on the server. After a timeout or a broken
  // connection, nobody can tell whether it took effect, so everything except a known refusal
  // becomes uncertain. The name is both the route and a part of the code: `presign` gives
  // `vr_incremental_presign_uncertain`.
  async function mutate(name: string, body: object, expectedAccountScope: AccountScope): Promise<unknown> {
    return requestJson(`${ROUTES}/${name}`, { body, expectedAccountScope }).catch((cause) => {
      throw isKnownRefusal(cause) ? cause : uncertainFailure(`vr_incremental_${name}_uncertain`, { cause });
    });
  }

  return Object.freeze({
    async prepare(
      attempt: IncrementalAttempt & { months: number; projectId: TourId; releaseCapability: string },
    ): Promise<VrIncrementalPublishPrepared> {
      const { clientRequestId, contentManifest, contentManifestFingerprint, months, teamSource } = attempt;
      const { projectId, releaseCapability, slug } = attempt;
      const body = {
        clientRequestId,
        contentManifest,
        contentManifestFingerprint,
        months,
        projectId: teamSource?.projectId ?? projectId,
        ...(teamSource && { teamSource }),
        releaseCapability,
        slug,
      };
      const answer = await mutate('prepare', body, attempt.expectedAccountScope);
      // The request has already succeeded at this point, so an answer that doesn't fit leaves open
      // what the server has recorded. This is why the failure is uncertain here, unlike the same
      // one in status.
      return readPrepared(answer, attempt, () => uncertainFailure('vr_incremental_prepare_response_uncertain'));
    },

    /** Returns the server's record of the attempt, or null if there is none. */
    async status(attempt: IncrementalAttempt): Promise<VrIncrementalPublishPrepared | null> {
      const { clientRequestId, contentManifestFingerprint, teamSource, expectedAccountScope } = attempt;
      const body = { ...(teamSource && { teamSource }), clientRequestId, contentManifestFingerprint };
      const sent = requestJson(`${ROUTES}/status`, { body, expectedAccountScope });
      const answer = await sent.catch((cause) => {
        // This test must come first. The code is also in KNOWN_SERVER_ERRORS, so isKnownRefusal
        // could let it be thrown again, and the caller wouldn't get null.
        if (codeOf(cause) === 'vr_incremental_publish_not_found') return null;
        throw isKnownRefusal(cause) ? cause : codedError('vr_incremental_status_unavailable', { cause });
      });
      if (answer === null) return null;
      return readPrepared(answer, attempt, () => codedError('vr_incremental_status_response_invalid'));
    },

    // Asks for the upload of one target and works out which file it is for. `prepared` must come
    // from prepare or status, because the entries of its map are used here without another check.
    async presign(
      prepared: VrIncrementalPublishPrepared,
      targetOrdinal: number,
      { releaseCapability, expectedAccountScope }: { releaseCapability: string; expectedAccountScope: AccountScope },
    ): Promise<SignedTarget> {
      const { clientRequestId, operationId, resolvedAssetMap } = prepared;
      const refuse = () => uncertainFailure('vr_incremental_presign_response_uncertain');
      const body = { clientRequestId, operationId, releaseCapability, targetOrdinal };
      const target = readExact(presignAnswer, await mutate('presign', body, expectedAccountScope), refuse);
      // An answer for another operation or ordinal would lead to the wrong object. The kind
      // follows from the ordinal, so an asset can't be signed where the config is due.
      const isAsked =
        target.operationId === operationId &&
        target.targetOrdinal === targetOrdinal &&
        target.targetKind === targetKindOf(targetOrdinal);
      if (!isAsked) throw refuse();
      const putObject = readAuthority(target.putObject, refuse);
      if (putObject.expiresAtMs !== Date.parse(target.expiresAt)) throw refuse();

      const objects = objectsOf(resolvedAssetMap);
      const config = objects.find(({ logicalPath }) => logicalPath === CONFIG_PATH);
      const { key, contentLength, contentType, checksumSha256 } = putObject;
      if (target.targetKind === 'asset_map') {
        // Rebuilds the list of files from the map, which must therefore stay unchanged after
        // prepare or status returned it: one moved field gives another hash. The list lies beside
        // the config, so `vr/my-tour/ID/config.json` leads to `vr/my-tour/ID/asset-map.json`.
        // Without a config entry, the expected key is undefined and the target is refused.
        const bytes = Buffer.from(JSON.stringify(resolvedAssetMap));
        const isMap =
          key === config?.objectKey.replace(/config\.json$/, 'asset-map.json') &&
          contentLength === bytes.length &&
          contentType === CONFIG_MIME &&
          checksumSha256 === sha256Of(bytes);
        if (!isMap) throw refuse();
        return { putObject, logicalPath: null };
      }
      const isConfig = target.targetKind === 'config';
      // Several files can share one key, and then the first of them is returned. The second
      // condition keeps a config target from resolving to an asset, and the reverse.
      const file = objects.find(({ objectKey, logicalPath }) => {
        return objectKey === key && (logicalPath === CONFIG_PATH) === isConfig;
      });
      const isFile = file?.size === contentLength && file.mime === contentType && file.sha256 === checksumSha256;
      if (!file || !isFile) throw refuse();
      return { putObject, logicalPath: file.logicalPath };
    },

    // Takes `slug` out of the body, because it isn't sent but only compared with the one in the
    // answer.
    async complete({
      expectedAccountScope,
      slug,
      ...body
    }: {
      clientRequestId: string;
      operationId: string;
      verificationRequestId: string;
      finalizeRequestId: string;
      releaseCapability: string;
      slug: string;
      expectedAccountScope: AccountScope;
    }): Promise<VrIncrementalCompleteResult> {
      const refuse = () => uncertainFailure('vr_incremental_complete_response_uncertain');
      const result = readExact(completeAnswer, await mutate('complete', body, expectedAccountScope), refuse);
      const { operationId, generationId, publishId } = result;
      if (operationId !== body.operationId || result.slug !== slug || generationId === publishId) throw refuse();
      return result;
    },
  });
}

/**
 * Changes only the type and checks nothing, so use it on a map that readPrepared has accepted.
 */
export function objectsOf({ objects }: VrIncrementalPublishPrepared['resolvedAssetMap']) {
  return objects as readonly z.output<typeof resolvedObject>[];
}

/**
 * Needs both a listed code and a 4xx status. A listed code with status 503, or with no status at
 * all (Number then gives NaN), is not a known refusal, and mutate reports the outcome as
 * uncertain.
 */
function isKnownRefusal(error: unknown): boolean {
  const { status } = (error ?? {}) as { status?: unknown };
  return KNOWN_SERVER_ERRORS.includes(codeOf(error) ?? '') && Number(status) >= 400 && Number(status) < 500;
}

function readAuthority(value: unknown, refuse: () => Error): NormalizedPutAuthority {
  try {
    return normalizeVrPublishIncrementalPutAuthority(value, objectStoreDomain());
  } catch {
    throw refuse();
  }
}

/**
 * Accepts a record only if it describes exactly the files of this attempt. The generation and the
 * owner aren't known beforehand, so they are read from the map's own keys. Each key is then
 * rebuilt from them and compared, so an entry can neither point to another page nor mix owners.
 */
function readPrepared(
  answer: unknown,
  { clientRequestId, contentManifest, contentManifestFingerprint, slug }: IncrementalAttempt,
  refuse: () => Error,
): VrIncrementalPublishPrepared {
  const prepared = readExact(preparedAnswer, answer, refuse);
  const map = prepared.resolvedAssetMap;
  const objects = map.objects.map((object) => readExact(resolvedObject, object, refuse));
  const text = JSON.stringify(map);
  // The config is the entry without an assetId. If it is missing or its key has another form, the
  // id stays empty and the uuid check below refuses the record.
  const generationId = GENERATION_ID.exec(objects.find(({ assetId }) => assetId === null)?.objectKey ?? '')?.[1] ?? '';
  const assets = objects.filter(({ assetId }) => assetId !== null);
  const ownerScope = OWNER_SCOPE.exec(assets[0]?.objectKey ?? '')?.[1] ?? '';
  // The last condition counts distinct keys, because files that share a key need only one upload:
  // three assets of which two share a key allow at most 2 + MIN_UPLOAD_TARGETS targets. The size
  // limit applies to UTF-8 bytes, not to characters.
  const isSound =
    prepared.clientRequestId === clientRequestId &&
    prepared.contentManifestFingerprint === contentManifestFingerprint &&
    map.contentManifestFingerprint === contentManifestFingerprint &&
    map.objectCount === contentManifest.objectCount &&
    map.totalBytes === contentManifest.totalBytes &&
    objects.length === contentManifest.objects.length &&
    uuid.safeParse(generationId).success &&
    // The same files must be in the same order, each at the location that its content determines.
    contentManifest.objects.every((file, index) => {
      const object = objects[index];
      const isSame = (['logicalPath', 'assetId', 'variantRole', 'sha256', 'size', 'mime'] as const).every(
        (key) => object?.[key] === file[key],
      );
      const key =
        file.assetId === null ? generationKey(slug, generationId, CONFIG_PATH) : sharedAssetKey(ownerScope, file);
      return isSame && key !== undefined && object?.objectKey === key;
    }) &&
    Buffer.byteLength(text) <= MAX_ASSET_MAP_BYTES &&
    sha256Of(text) === prepared.resolvedMapFingerprint &&
    prepared.uploadTargetCount <= new Set(assets.map(({ objectKey }) => objectKey)).size + MIN_UPLOAD_TARGETS;
  if (!isSound) throw refuse();
  return prepared;
}
