/**
 * Publishes a whole tour: the program sends a list of its files, uploads each of them, then makes the page visible. It
 * is used for new pages; updates mostly use the incremental protocol.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { MAX_TOUR_TITLE_LENGTH } from '../../../src/shared/limits.ts';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import { packageManifest } from '../../../src/shared/vr/publishing/packageManifest.ts';
import { pageSlug, publishProjectId, vrTeamSource } from '../../../src/shared/vr/publishing/publishShapes.ts';
import { VR_PUBLISH_ALLOWED_MONTHS } from '../../../src/shared/vr/publishing/vrPublishLifecyclePolicy.ts';
import { RESERVED_SLUGS } from '../../../src/shared/vr/publishing/vrPublishSlugPolicy.ts';
import { limitText } from '../../../src/shared/vr/values.ts';
import type { ApiAnswer, Cloud, RouteHandler } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import {
  abandon,
  complete,
  createOperation,
  endWriteLease,
  findOperation,
  type OperationRow,
  publishLease,
  requireLeaseOfCapability,
  requireMembership,
} from './operations.ts';
import { ownerOf, requireTeamSource } from './owners.ts';

/**
 * The path comes from the manifest, and the key is the same path under the target prefix. The mime
 * type is used only when an upload URL is signed; addGeneration does not store it with the files.
 */
interface Upload {
  path: string;
  key: string;
  size: number;
  mime: string;
  sha256: string;
}
/**
 * Kept as JSON in the operation row, so that a repeated prepare signs URLs for the same keys and
 * files uploaded earlier still count.
 */
interface Uploads {
  targetPrefix: string;
  files: Upload[];
}

/**
 * Passed to the signing and also reported to the program. Repeating prepare with the same id while
 * the publication is unfinished gives new URLs.
 */
const UPLOAD_SECONDS = 600;

const prepareBody = z.strictObject({
  idempotencyKey: z.uuid(),
  projectId: publishProjectId,
  slug: pageSlug.refine((slug) => !RESERVED_SLUGS.includes(slug)),
  title: z.string().nullable(),
  months: z.literal([...VR_PUBLISH_ALLOWED_MONTHS]),
  manifest: packageManifest,
  releaseCapability: z.string(),
  teamSource: vrTeamSource.optional(),
});
/**
 * Both ids must belong to the same operation; requireOperation checks them together.
 */
const operationBody = { operationId: z.uuid(), idempotencyKey: z.uuid() };
const finalizeBody = z.strictObject({
  ...operationBody,
  finalizeRequestId: z.uuid(),
  claimId: z.uuid(),
  manifestFingerprint: sha256Hex,
  releaseCapability: z.string(),
});
const statusBody = z.strictObject(operationBody);
const cancelBody = z.strictObject({ ...operationBody, claimId: z.uuid().nullable(), releaseCapability: z.string() });

export const packageRoutes: Record<string, RouteHandler> = {
  async 'POST /api/vr/publish/prepare'({ user, body }, cloud) {
    const request = requireBody(prepareBody, body, 'vr_publish_payload_invalid');
    const { idempotencyKey: requestId, manifest, slug, months, projectId, teamSource } = request;
    // Finalize must send this hash back, so it can only complete the manifest that was prepared.
    const fingerprint = createHash('sha256').update(JSON.stringify(manifest)).digest('hex');
    return cloud.database.transaction(async (database) => {
      // The lookup locks the row until the transaction ends, so a simultaneous finalize or cancel
      // of this operation has to wait.
      const known = await findOperation<Uploads>(database, user, { requestId, incremental: false, now: cloud.now() });
      if (known) {
        const isSame = known.fingerprint === fingerprint && known.slug === slug && known.months === months;
        if (!isSame) throw new Refusal(409, 'vr_publish_idempotency_conflict');
        // This must come before publishLease. A late publication is reported as abandoned while
        // its stored state is still prepared, so publishLease could extend it again. A completed
        // one has already given up its lease and needs only its result.
        if (known.state !== 'prepared') return prepared(cloud, known, true);
        const { expires_at } = await publishLease(cloud, user, request.releaseCapability, database);
        // The row was read before publishLease moved its time limit, so the new limit is copied in
        // for prepareExpiresAt.
        return prepared(cloud, { ...known, expires_at }, true);
      }
      // The lease comes first because its expiry becomes the time limit of the new operation.
      const lease = await publishLease(cloud, user, request.releaseCapability, database);
      const owner = await ownerOf(database, user, teamSource?.organizationId);
      if (teamSource) await requireTeamSource(database, teamSource);
      const uploads = uploadsOf(slug, manifest);
      const title = limitText(request.title ?? '', MAX_TOUR_TITLE_LENGTH);
      // This records the files and abandons other unfinished publications of the tour, but
      // visitors see no change until finalize.
      const operation = await createOperation<Uploads>(
        database,
        user,
        {
          owner,
          projectId,
          slug,
          title,
          months,
          requestId,
          fingerprint,
          lease,
          uploads,
          incremental: false,
          generationId: randomUUID(),
          files: uploads.files,
        },
        cloud.now(),
      );
      return prepared(cloud, operation, false);
    });
  },

  async 'POST /api/vr/publish/finalize'({ user, body }, cloud) {
    const request = requireBody(finalizeBody, body, 'vr_publish_payload_invalid');
    return cloud.database.transaction(async (database) => {
      const operation = await requireOperation(cloud, database, user, request);
      // A finalize repeated after a lost response ends here with the stored result, since the
      // first one has already ended the lease.
      if (operation.state === 'completed') return completed(operation, true);
      if (operation.state === 'abandoned') throw new Refusal(409, 'vr_publish_operation_abandoned');
      if (operation.fingerprint !== request.manifestFingerprint) {
        throw new Refusal(409, 'vr_publish_idempotency_conflict');
      }
      await requireMembership(database, user, operation);
      const lease = await publishLease(cloud, user, request.releaseCapability, database);
      // Thrown by complete before it changes the page if a file is absent or differs in size or
      // hash. The operation stays prepared, so the program can upload the rest and finalize again.
      const missing = new Refusal(409, 'vr_publish_objects_missing');
      return completed(await complete(cloud, { database, user, lease }, operation, missing), false);
    });
  },

  // Needs no lease. A publication past its time limit is shown as abandoned, although its
  // stateVersion rises only when cancel or sweep stores that state.
  async 'POST /api/vr/publish/operation/status'({ user, body }, cloud) {
    const request = requireBody(statusBody, body, 'vr_publish_payload_invalid');
    const operation = await requireOperation(cloud, cloud.database, user, request);
    return {
      body: {
        success: true,
        operationId: operation.id,
        mode: modeOf(operation),
        status: operation.state,
        stateVersion: operation.state_version,
        prepareExpiresAt: operation.expires_at.toISOString(),
        ...(operation.state === 'completed' && {
          completedAt: operation.completed_at?.toISOString(),
          result: resultOf(operation),
        }),
      },
    };
  },

  async 'POST /api/vr/publish/operation/cancel'({ user, body }, cloud) {
    const request = requireBody(cancelBody, body, 'vr_publish_payload_invalid');
    return cloud.database.transaction(async (database) => {
      const operation = await requireOperation(cloud, database, user, request);
      // A completed publication can't be cancelled. The answer carries its result, and the page
      // stays.
      if (operation.state === 'completed') return completed(operation, true);
      // Cancelling must also work with an expired lease.
      const lease = await requireLeaseOfCapability(cloud, user, request.releaseCapability, database);
      await abandon(database, operation);
      await endWriteLease(database, user, lease, 'cancelled');
      // The operation was read before abandon raised the stored version, so one is added here:
      // version 1 is reported as 2. A publication that had merely run out of time also counts as
      // idempotent.
      return {
        body: {
          success: true,
          idempotent: operation.state === 'abandoned',
          operationId: operation.id,
          status: 'abandoned',
          stateVersion: operation.state_version + 1,
          cleanupQueued: false,
        },
      };
    });
  },
};

/**
 * An unknown id, an operation of another account and a mismatched pair of ids all give the same
 * 404.
 */
async function requireOperation(
  cloud: Cloud,
  database: Pick<Cloud['database'], 'sql'>,
  user: { id: string; email: string },
  { operationId, idempotencyKey: requestId }: { operationId: string; idempotencyKey: string },
): Promise<OperationRow<Uploads>> {
  const operation = await findOperation<Uploads>(database, user, { requestId, incremental: false, now: cloud.now() });
  if (operation?.id !== operationId) throw new Refusal(404, 'vr_publish_operation_not_found');
  return operation;
}

function uploadsOf(slug: string, { objects }: z.output<typeof packageManifest>): Uploads {
  // The 32 random bytes become 64 hex digits, so each new operation gets its own folder and can't
  // overwrite files of the generation that visitors are still viewing.
  const targetPrefix = `vr/${slug}/v2-${randomBytes(32).toString('hex')}/`;
  const files = objects.map(({ path, size, mime, sha256 }) => ({ path, key: targetPrefix + path, size, mime, sha256 }));
  // Equal paths would share one key, and one stored object can't match two different hashes. With
  // paths a, b, a the set has 2 entries for 3 objects, so the request is refused.
  if (new Set(objects.map(({ path }) => path)).size !== objects.length) {
    throw new Refusal(400, 'vr_publish_payload_invalid');
  }
  return { targetPrefix, files };
}

/**
 * Answers first and repeated requests alike. Only an unfinished operation gets upload URLs, signed
 * anew on each call; a completed one gets its result.
 */
function prepared(cloud: Cloud, operation: OperationRow<Uploads>, idempotent: boolean): ApiAnswer {
  const { id, state, slug, months, project_id: projectId, fingerprint, uploads } = operation;
  if (state === 'abandoned') throw new Refusal(410, 'vr_publish_operation_abandoned');
  const summary = {
    success: true,
    idempotent,
    operationId: id,
    mode: modeOf(operation),
    status: state,
    stateVersion: operation.state_version,
    projectId,
    slug,
    months,
    prepareExpiresAt: operation.expires_at.toISOString(),
  };
  if (state === 'completed') return { body: { ...summary, result: resultOf(operation) } };
  return {
    body: {
      ...summary,
      targetPrefix: uploads.targetPrefix,
      manifestFingerprint: fingerprint,
      presignExpiresInSeconds: UPLOAD_SECONDS,
      uploads: uploads.files.map(({ path, key, size, mime: contentType, sha256 }) => {
        // Size and hash come from the manifest, the same values that requireFiles compares with
        // the stored object at finalize.
        const options = { contentType, size, sha256, expiresSeconds: UPLOAD_SECONDS };
        const { url, headers } = cloud.objects.presignPut(cloud.buckets.vr, key, options);
        return { path, url, headers };
      }),
    },
  };
}

/**
 * Needs a row in its completed state, either the one returned by complete or one found later,
 * because publish_id is set only on completion.
 */
function completed(operation: OperationRow<Uploads>, idempotent: boolean): ApiAnswer {
  return {
    body: {
      success: true,
      idempotent,
      operationId: operation.id,
      status: 'completed',
      stateVersion: operation.state_version,
      result: resultOf(operation),
    },
  };
}

function resultOf({ id, publish_id: publishId }: OperationRow<Uploads>) {
  return { operationId: id, publishId };
}

/**
 * Uses the value stored at creation, so a new page is still reported as new after finalize has
 * made it exist.
 */
function modeOf({ replaces_page: replacesPage }: OperationRow<Uploads>): 'new' | 'republish' {
  return replacesPage ? 'republish' : 'new';
}
