/** The second upload protocol: the main process stores the image and uploads it, and the page polls the status. */
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type {
  TeamAssetUploadV2RecoveryRecord,
  TeamAssetUploadV2Response,
} from '../../../../shared/teamAssets/uploadV2ChannelMessages.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import type { TeamPlace, TeamUpload, TeamUploadProtocol, TeamUploadStage } from './protocol.ts';

type Operation = Pick<
  TeamAssetUploadV2RecoveryRecord,
  'nodeId' | 'operationId' | 'finalizeRequestId' | 'uploadId' | 'assetId' | 'terminal' | 'retryableAsNewOperation'
>;

const LOOK_AGAIN_MS = 250;

export function createSecondProtocol(
  invoke: InvokeMain,
  { authorityKind: expectedAuthorityKind, ...place }: TeamPlace,
  wait: (ms: number) => Promise<void>,
): TeamUploadProtocol {
  /** The key is the first operation id of the upload. Resending an image changes its operation, but not this key. */
  const operations = new Map<string, Operation>();
  /** The next operation id of each abandoned operation. The server accepts only one, so retries must reuse it. */
  const successorIds = new Map<string, string>();
  /** Images that wait at the same time share one request, because the main process reads all uploads to answer it. */
  const polls = createSingleFlight<readonly TeamAssetUploadV2RecoveryRecord[]>();

  async function readRecords(): Promise<readonly TeamAssetUploadV2RecoveryRecord[]> {
    const { records } = await invoke('asset:team-upload-v2-recovery-list', { ...place, expectedAuthorityKind });
    return records;
  }

  function find(operationId: string): Operation {
    const operation = operations.get(operationId);
    if (!operation) throw codedError('team_asset_upload_v2_store_missing');
    return operation;
  }

  function take(operationId: string, nodeId: string, answer: TeamAssetUploadV2Response): TeamUploadStage {
    operations.set(operationId, { ...answer, nodeId });
    return answer.state === 'verified_pending_snapshot' ? 'uploaded' : answer.state;
  }

  async function askStatus(operationId: string): Promise<TeamUploadStage> {
    const known = find(operationId);
    if (!known.uploadId) {
      // A request that failed half-way may have received the upload id, which all further requests must contain.
      const record = (await readRecords()).find((one) => one.operationId === known.operationId);
      if (record) operations.set(operationId, record);
    }
    const { nodeId, finalizeRequestId, uploadId, assetId, ...operation } = find(operationId);
    const ids = { nodeId, operationId: operation.operationId, finalizeRequestId, uploadId, assetId };
    const answer = await invoke('asset:team-upload-v2-status', { ...place, ...ids, expectedAuthorityKind });
    return take(operationId, nodeId, answer);
  }

  async function sendAgain(operationId: string): Promise<TeamUploadStage> {
    const prior = find(operationId);
    const { nodeId, operationId: priorOperationId } = prior;
    // The main process only resends an image after the abandoned upload was acknowledged.
    await acknowledge(prior);
    const successorId = successorIds.get(priorOperationId) ?? crypto.randomUUID();
    successorIds.set(priorOperationId, successorId);
    const answer = await invoke('asset:team-upload-v2-retry-new-operation', {
      ...place,
      nodeId,
      expectedAuthorityKind,
      priorOperationId,
      operationId: successorId,
    });
    return take(operationId, nodeId, answer);
  }

  async function acknowledge({ terminal, uploadId, ...operation }: Operation): Promise<void> {
    if (!terminal || !uploadId) throw codedError('team_asset_upload_v2_not_final');
    const { nodeId, operationId, finalizeRequestId, assetId } = operation;
    await invoke('asset:team-upload-v2-renderer-ack', {
      ...place,
      nodeId,
      operationId,
      finalizeRequestId,
      uploadId,
      assetId,
      terminal,
      wireProtocolVersion: 2,
      rendererResult: terminal.outcome === 'finalized' ? 'finalized_node_committed' : 'abandoned_pending_removed',
    });
  }

  return {
    async start(image, { nodeId, geometry }) {
      const operationId = crypto.randomUUID();
      const upload = { ...place, ...image, nodeId, geometry, operationId, expectedAuthorityKind };
      let isSettled = false;
      const sending = invoke('asset:team-upload-v2-start', upload)
        .then((answer) => {
          take(operationId, nodeId, answer);
        })
        .finally(() => {
          isSettled = true;
        });
      sending.catch(() => {}); // `sending` reports the error to the caller.
      // Return when the image is stored locally: waiting for the upload would delay its node on a slow connection.
      for (;;) {
        // Check this first: a list that was requested earlier may lack the upload.
        const wasSettled = isSettled;
        const records = await (wasSettled ? readRecords() : polls.run('', readRecords));
        const record = records.find((one) => one.operationId === operationId);
        if (record) {
          if (!operations.has(operationId)) operations.set(operationId, record);
          return { upload: uploadOf(record), sending };
        }
        if (wasSettled) {
          await sending;
          throw codedError('team_asset_upload_v2_store_missing');
        }
        await wait(LOOK_AGAIN_MS);
      }
    },
    async list() {
      const records = await readRecords();
      for (const record of records) if (!operations.has(record.operationId)) operations.set(record.operationId, record);
      return records.map(uploadOf);
    },
    async advance(operationId) {
      const stage = await askStatus(operationId);
      const mayRetry = find(operationId).retryableAsNewOperation === true;
      return stage === 'abandoned' && mayRetry ? sendAgain(operationId) : stage;
    },
    async end(operationId) {
      await acknowledge(find(operationId));
      operations.delete(operationId);
    },
    async cancel(operationId) {
      const { nodeId, operationId: current } = find(operationId);
      await invoke('asset:team-upload-v2-cancel', { ...place, nodeId, operationId: current });
    },
  };
}

function uploadOf({ operationId, nodeId, assetId, mimeType, geometry, state }: TeamAssetUploadV2RecoveryRecord) {
  const isUploaded = state === 'verified_pending_snapshot' || state === 'terminal_pending_renderer_ack';
  const isAbandoned = state === 'renderer_acked';
  return { operationId, nodeId, assetId, mimeType, geometry, isUploaded, isAbandoned } satisfies TeamUpload;
}
