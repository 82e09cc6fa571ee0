/**
 * Uploads everything that the server needs for one publication. It first asks which files the server already has, and
 * then uploads the others one after another. After an interruption, it continues where the server says that it stopped.
 */
import type { VrPublishProgress } from '../../../../shared/channels/vrBuilder.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { retryWhenUncertain } from '../../../../shared/errors/uncertainFailure.ts';
import { CONFIG_PATH } from '../../../../shared/vr/publishing/publishShapes.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { VrPublishPackageSource } from './publishSources.ts';
import {
  createVrIncrementalPublishDirectPutClient,
  type VrIncrementalPublishDirectPutClient,
} from './vrIncrementalPublishDirectPutClient.ts';
import type {
  IncrementalPublishRequestRecord,
  VrIncrementalPublishRecoveryJournal,
} from './vrIncrementalPublishRecoveryJournal.ts';
import type {
  IncrementalAttempt,
  VrIncrementalPublishPrepared,
  VrIncrementalPublishServerClient,
} from './vrIncrementalPublishServerClient.ts';
import type { VrPublishContentPlan } from './vrPublishContentPlan.ts';

export type VrUploadPlan = Pick<VrPublishContentPlan, 'configBuffer' | 'manifest' | 'manifestFingerprint' | 'sources'>;

export interface VrIncrementalCoordinatorInput {
  record: IncrementalPublishRequestRecord;
  contentPlan: VrUploadPlan;
  releaseCapability: string;
  expectedAccountScope: AccountScope;
  signal: AbortSignal;
}

export interface CoordinatorParts {
  /** Throws when another account has signed in. */
  assertCurrent: (scope: AccountScope) => void;
  journal: VrIncrementalPublishRecoveryJournal;
  serverClient: VrIncrementalPublishServerClient;
  directPutClient?: VrIncrementalPublishDirectPutClient;
}

export function createVrIncrementalPublishCoordinator({
  assertCurrent,
  journal,
  serverClient,
  directPutClient = createVrIncrementalPublishDirectPutClient(),
}: CoordinatorParts) {
  async function prepare(input: VrIncrementalCoordinatorInput): Promise<VrIncrementalPublishPrepared> {
    const { record, contentPlan, releaseCapability, expectedAccountScope } = input;
    const { clientRequestId, slug, months, projectId, teamSource } = record;
    const attempt: IncrementalAttempt = {
      clientRequestId,
      slug,
      expectedAccountScope,
      ...(teamSource && { teamSource }),
      contentManifest: contentPlan.manifest,
      contentManifestFingerprint: contentPlan.manifestFingerprint,
    };
    const known = await serverClient.status(attempt);
    if (!known && record.state === 'prepared') throw codedError('vr_incremental_coordinator_server_lineage_missing');
    throwIfCancelled(input);
    if (known) return known;
    const request = { ...attempt, months, projectId, releaseCapability };
    const checkScope = () => assertCurrent(expectedAccountScope);
    return retryWhenUncertain(() => serverClient.prepare(request), { checkScope });
  }

  return Object.freeze({
    /** Returns the operation when all its files are in the store, with the number of files that were sent. */
    async run(
      input: VrIncrementalCoordinatorInput,
      report: (progress: VrPublishProgress) => void,
    ): Promise<{ operationId: string; targetCount: number }> {
      const { record, contentPlan, releaseCapability, expectedAccountScope, signal } = input;
      throwIfCancelled(input);
      const prepared = await prepare(input);
      const { operationId, resolvedMapFingerprint, uploadTargetCount: total } = prepared;
      // Throws if the journal already has another operation for this request.
      await journal.markPrepared({ ...record, operationId, resolvedMapFingerprint });
      report({ stage: 'uploading', completed: 0, total, percent: 15 });
      const named = new Set<string>();
      for (let ordinal = 0; ordinal < total; ordinal += 1) {
        throwIfCancelled(input);
        const right = { releaseCapability, expectedAccountScope };
        const sign = () => serverClient.presign(prepared, ordinal, right);
        const checkScope = () => assertCurrent(expectedAccountScope);
        const { putObject, logicalPath } = await retryWhenUncertain(sign, { checkScope });
        if (named.has(putObject.key)) throw codedError('vr_incremental_coordinator_presign_invalid');
        named.add(putObject.key);
        const source = sourceOf(logicalPath, contentPlan, prepared);
        await directPutClient.upload({ authority: putObject, source, signal });
        const completed = ordinal + 1;
        const percent = Math.min(90, 15 + Math.round((completed / total) * 75));
        report({ stage: 'uploading', completed, total, percent });
      }
      throwIfCancelled(input);
      return { operationId, targetCount: total };
    },
  });
}

export function throwIfCancelled({ signal }: { signal: AbortSignal }): void {
  if (signal.aborted) throw codedError('vr_publish_cancelled');
}

function sourceOf(
  logicalPath: string | null,
  { sources, configBuffer }: VrUploadPlan,
  { resolvedAssetMap }: VrIncrementalPublishPrepared,
): VrPublishPackageSource {
  if (logicalPath === null) return bufferSource(Buffer.from(JSON.stringify(resolvedAssetMap)));
  if (logicalPath === CONFIG_PATH) return bufferSource(configBuffer);
  const source = sources.get(logicalPath);
  if (!source) throw codedError('vr_incremental_coordinator_source_unavailable');
  return source;
}

function bufferSource(buffer: Uint8Array): VrPublishPackageSource {
  return { kind: 'buffer', buffer, size: buffer.length };
}
