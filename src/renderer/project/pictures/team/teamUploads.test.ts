/*
 * Drives `createTeamUploadClient` against fake `invoke` functions that answer by channel name, so
 * no real main process or server is needed. Most tests use `createMain`, which keeps its
 * operations in a map: a call on the client changes their states, and the test then compares the
 * errors and the states left behind. The last test has its own `invoke`, because it must hold back
 * a running upload and then let it fail.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createTeamUploadClient } from './teamUploads.ts';

vi.mock('../../../bridge/index.ts', () => ({ isFlagOn: () => true }));
beforeEach(() => vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const PLACE = { expectedUserId: 'user', boardId: 'board', authorityKind: 'team_member' } as const;
/**
 * The transfer id has to be `image_transfer_` plus the operation id, as `list` builds it, because
 * a test compares this object with a listed record.
 */
const UPLOAD = { operationId: 'first', transferId: 'image_transfer_first' };
const EXPIRED = { outcome: 'abandoned', reasonCode: 'expired' };

interface Operation {
  operationId: string;
  state: string;
  /**
   * Set by the first retry, even one that fails. From then on, only this id is accepted for the
   * new operation.
   */
  successorId?: string;
}

/** A main process with one image whose upload has expired on the server. It enforces the same rules as the real one. */
function createMain() {
  const first: Operation = { operationId: 'first', state: 'terminal_pending_renderer_ack' };
  const operations = new Map([['first', first]]);
  let retryError: string | null = null;
  const answerOf = ({ operationId, state }: Operation) => {
    const ids = { operationId, uploadId: `upload of ${operationId}`, finalizeRequestId: 'request', assetId: 'asset' };
    // Every other state is answered as abandoned and retryable, also after the acknowledgement.
    if (state === 'verified_pending_snapshot') return { ...ids, state, terminal: null, retryableAsNewOperation: null };
    return { ...ids, state: 'abandoned', terminal: EXPIRED, retryableAsNewOperation: true };
  };

  const invoke = (async (channel: string, request: { operationId: string; priorOperationId: string }) => {
    // A retry names two operations: the old one, which must exist, and the new one, which doesn't
    // yet. So the old id is looked up first.
    const operation = operations.get(request.priorOperationId ?? request.operationId);
    if (channel === 'asset:team-upload-v2-recovery-list') {
      // `each` is spread last, so the list shows the stored state, such as `renderer_acked`, where
      // a status answer says `abandoned`.
      return { records: [...operations.values()].map((each) => ({ ...answerOf(each), nodeId: 'node', ...each })) };
    }
    if (!operation) throw new Error('team_asset_upload_v2_store_missing');
    if (channel === 'asset:team-upload-v2-renderer-ack' || channel === 'asset:team-upload-v2-cancel') {
      operation.state = 'renderer_acked';
      return { ok: true };
    }
    if (channel === 'asset:team-upload-v2-retry-new-operation') {
      // An expired upload must be acknowledged or cancelled before it can be sent again.
      if (operation.state !== 'renderer_acked') throw new Error('team_asset_upload_v2_store_retry_invalid');
      // The id is stored before `retryError` is thrown. If a retry with id A fails, the next one
      // must use A again, since B would end in a collision.
      operation.successorId ??= request.operationId;
      if (operation.successorId !== request.operationId) throw new Error('team_asset_upload_v2_store_retry_collision');
      if (retryError) throw new Error(retryError);
      const { operationId } = request;
      operations.set(operationId, { operationId, state: 'verified_pending_snapshot' });
      return answerOf({ operationId, state: 'verified_pending_snapshot' });
    }
    return answerOf(operation);
  }) as unknown as InvokeMain;

  return {
    invoke,
    // The error applies to each retry until null is passed.
    failRetries: (code: string | null) => {
      retryError = code;
    },
    states: () => [...operations.values()].map(({ state }) => state),
  };
}

it('resends an image after its upload has expired, also if the first attempt fails', async () => {
  const main = createMain();
  const client = createTeamUploadClient(main.invoke, PLACE);
  await client.list();
  main.failRetries('team_asset_upload_v2_operation_failed');
  // The code ends in `_failed`, which `PERMANENT` doesn't match, so the client reports an
  // uncertain connection instead.
  await expect(client.resume(UPLOAD)).rejects.toThrow('asset_local_first_remote_uncertain');
  main.failRetries(null);
  await client.retry(UPLOAD);
  expect(main.states()).toEqual(['renderer_acked', 'verified_pending_snapshot']);
});

it('fails if the storage of the team is full, instead of waiting for a connection', async () => {
  const main = createMain();
  const client = createTeamUploadClient(main.invoke, PLACE);
  await client.list();
  main.failRetries('team_storage_quota_exceeded');
  await expect(client.resume(UPLOAD)).rejects.toThrow('team_storage_quota_exceeded');
});

it('resends an image if the program was closed before it could', async () => {
  const main = createMain();
  // Leaves the state between the acknowledgement and the retry. The client is created afterwards,
  // so it can learn of the upload only from the main process.
  await main.invoke('asset:team-upload-v2-renderer-ack', { operationId: 'first' } as never);
  const client = createTeamUploadClient(main.invoke, PLACE);
  expect((await client.list()).records).toMatchObject([{ ...UPLOAD, isAbandoned: true }]);
  await client.resume(UPLOAD);
  expect(main.states()).toEqual(['renderer_acked', 'verified_pending_snapshot']);
});

it('ends the upload of a deleted image while offline, and sends it again only if the deletion is undone', async () => {
  const main = createMain();
  const client = createTeamUploadClient(main.invoke, PLACE);
  await client.list();
  main.failRetries('team_asset_upload_v2_operation_failed');
  await client.remove(UPLOAD);
  // Retries work again from here, so a resend by the next call would show up as a second state.
  main.failRetries(null);
  await expect(client.acknowledgeLocalFirstUpload(UPLOAD)).rejects.toThrow('team_asset_upload_cancelled');
  expect(main.states()).toEqual(['renderer_acked']);
  await client.resume(UPLOAD);
  expect(main.states()).toEqual(['renderer_acked', 'verified_pending_snapshot']);
});

it('continues an upload that failed after the server had accepted it', async () => {
  const sending = Promise.withResolvers<void>();
  let record: Record<string, unknown> | null = null;
  const invoke = (async (channel: string, { operationId, uploadId }: Record<string, unknown>) => {
    // Returns a copy, so that the client can't see later changes of `record` without asking.
    if (channel === 'asset:team-upload-v2-recovery-list') return { records: record ? [{ ...record }] : [] };
    if (channel === 'asset:team-upload-v2-start') {
      record = { operationId, uploadId: null, nodeId: 'node', assetId: 'asset', state: 'prepared' };
      await sending.promise;
      Object.assign(record, { uploadId: 'upload', state: 'remote_prepared' });
      throw new Error('team_asset_desktop_put_failed');
    }
    // A request that still has the null from before the upload id was assigned fails here, and
    // `_drift` counts as permanent.
    if (uploadId !== record?.uploadId) throw new Error('team_asset_upload_v2_status_identity_drift');
    return { ...record, state: 'verified_pending_snapshot' };
  }) as unknown as InvokeMain;
  const client = createTeamUploadClient(invoke, PLACE);
  // `sniffImageKind` must recognize these bytes. Otherwise the client would request a conversion,
  // which this `invoke` can't answer.
  const image = new Blob([Uint8Array.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])]);
  const node = { id: 'node', x: 0, y: 0, width: 100, height: 100 };
  const upload = { ...UPLOAD, ...(await client.start('transfer', image, node)) };
  // `retry` is called before the failure arrives, so it must wait for the running upload first.
  sending.resolve();
  await expect(client.retry(upload)).resolves.toBeDefined();
});
