/** For tests: records of local-first uploads, and a server that accepts images, loses answers and forgets leases. */
import { createHash, randomUUID } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ServerSettlement, ServerUpload } from '../assets/upload/assetServerUpload.ts';
import type { AssetUploadRemoteResult, AssetUploadSettlement } from '../assets/upload/assetUploadContract.ts';

export const USER = '11111111-1111-4111-8111-111111111111';
export const CREATED_AT = '2026-03-04T05:06:07.000Z';

export const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

/**
 * Builds a consistent record for the bytes of 'picture': assetId is their hash and sizeBytes their
 * length, 7. The changes are spread last and replace any default, so a test that changes one of
 * these values must change the others to match.
 */
export function outboxRecord(assetRoot: string, changes: object = {}) {
  const assetId = sha256(Buffer.from('picture'));
  return {
    version: 1,
    revision: 1,
    state: 'prepared',
    originProcessInstanceId: randomUUID(),
    userId: USER,
    accountGeneration: 1,
    boardId: 'board-1',
    nodeId: 'node-1',
    transferId: 'transfer-1',
    operationId: randomUUID(),
    assetId,
    localPath: `${assetRoot}/${assetId}.png`,
    mimeType: 'image/png',
    fileExt: 'png',
    sizeBytes: 7,
    writeId: randomUUID(),
    beginRequestId: randomUUID(),
    finalizeRequestId: randomUUID(),
    geometry: { x: 0, y: 0, width: 48, height: 48 },
    admission: null,
    terminal: null,
    serverReleaseState: 'none',
    promotionState: 'none',
    errorCode: null,
    createdAt: CREATED_AT,
    updatedAt: CREATED_AT,
    ...changes,
  };
}

export function createTestServer() {
  // Stored objects: asset hash to object id.
  const objects = new Map<string, string>();
  // Uploads whose lease is still open, by writeId. An entry stays after a lost answer, so that
  // settleRemote can finish it.
  const open = new Map<string, ServerUpload>();
  const uploads: ServerUpload[] = [];
  /** Faults for the next uploads, in order. "kept" means that the object is stored but the answer is lost. */
  const faults: ('refused' | 'lost' | 'kept' | 'release' | null)[] = [];
  let hold: Promise<void> = Promise.resolve();

  function result(assetId: string, existingAsset: boolean): AssetUploadRemoteResult {
    const assetObjectId = objects.get(assetId) ?? '';
    return {
      ok: true,
      existingAsset,
      r2Key: '',
      assetObjectId,
      assetObject: { id: assetObjectId, asset_id: assetId },
      upload: { ok: true, serverSession: true, idempotent: existingAsset },
      timingsMs: { queueAdmission: 1, executeRelease: 0, leaseSession: 1, r2Put: 1, finalize: 1 },
    };
  }
  // Both flags make errorCodeOf report 'asset_local_first_remote_uncertain'.
  const uncertain = () =>
    codedError('asset_upload_server_lost', { mutationUncertain: true, retryWithSameRequestId: true });

  return {
    objects,
    uploads,
    faults,
    /** Uploads stop after their admission until the returned function is called. */
    pause() {
      const { promise, resolve } = Promise.withResolvers<void>();
      hold = promise;
      return resolve;
    },
    /** Simulates a restart of the program while the server keeps its state. */
    forgetClients() {
      // Objects, open leases and remaining faults are kept. An upload that is already paused still
      // waits for its old promise.
      hold = Promise.resolve();
      uploads.length = 0;
    },
    async uploadRemote(upload: ServerUpload): Promise<AssetUploadRemoteResult> {
      const { hash, recoveryIdentity, onProgress } = upload;
      uploads.push(upload);
      // Each upload takes one fault. A null entry lets an upload succeed, so that a later one can
      // fail.
      const fault = faults.shift();
      if (fault === 'refused') throw codedError('asset_upload_refused', { status: 403 });
      // Comes after 'refused' and before 'lost': a refused upload leaves no lease, while a lost
      // one can still be settled.
      open.set(recoveryIdentity?.writeId ?? '', upload);
      if (fault === 'lost') throw uncertain();
      const existingAsset = objects.has(hash);
      const assetObjectId = objects.get(hash) ?? null;
      await onProgress?.({ phase: 'admitted', existingAsset, uploadId: randomUUID(), assetObjectId });
      await hold;
      if (!existingAsset) objects.set(hash, randomUUID());
      if (fault === 'kept') throw uncertain();
      const remote = result(hash, existingAsset);
      await onProgress?.({ phase: 'terminal', result: remote });
      // The terminal phase has been reported, but the lease stays open, so the client has a stored
      // success with a pending release.
      if (fault === 'release') throw uncertain();
      open.delete(recoveryIdentity?.writeId ?? '');
      return remote;
    },
    async settleRemote({ hash, recoveryIdentity }: ServerSettlement): Promise<AssetUploadSettlement> {
      // Looks at the first fault without taking it, so repeated settlement attempts keep failing
      // while 'lost' is at the front.
      if (faults[0] === 'lost') throw uncertain();
      const isOpen = open.delete(recoveryIdentity.writeId);
      // An unknown or closed lease gives no result, which settleRelease accepts as already
      // settled.
      if (!isOpen) return { settled: true, alreadyReleased: true, result: null };
      // Settling an open lease completes its upload. After 'lost' there is no object yet, so one
      // is created and existingAsset is false; after 'kept' the object is found and existingAsset
      // is true.
      const existingAsset = objects.has(hash);
      if (!existingAsset) objects.set(hash, randomUUID());
      return { settled: true, alreadyReleased: false, result: result(hash, existingAsset) };
    },
  };
}
