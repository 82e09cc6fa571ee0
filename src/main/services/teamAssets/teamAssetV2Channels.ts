/** The main window's channels for the second upload protocol. */
import type { AppWindow, ChannelEvent } from '../../../desktop/contract.ts';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { validateIpcRequest, validateIpcResponse } from '../../../shared/teamAssets/uploadV2ChannelContract.ts';
import type {
  TeamAssetUploadV2Channel,
  TeamAssetUploadV2Channels,
  TeamAssetUploadV2StatusRequest,
} from '../../../shared/teamAssets/uploadV2ChannelMessages.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { isFromMainWindow } from '../../bridge/mainWindowSender.ts';
import { type AccountGuard, createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import { prepareAssetLocally } from '../file/assets/save/assetPreparation.ts';
import { captureRequiredAssetIpcAccountScope } from '../file/assets/save/assetWriteAccountGuard.ts';
import { assertV2DesktopEnabled } from './client/transportV2.ts';
import type { TeamAssetDesktopClient } from './clientContract.ts';
import { afterEachSignIn, createInterruptedUploads } from './interruptedTeamUploads.ts';
import { createLostBoardUploads, isQueueFull } from './lostBoardUploads.ts';
import { bytesFromPage } from './teamAssetChannels.ts';
import { driveTeamAssetV2Operation } from './teamAssetV2Driver.ts';
import type {
  TeamAssetUploadV2OperationRecord as OperationRecord,
  TeamAssetUploadV2OperationStore,
} from './uploadStore/teamAssetUploadV2OperationStore.ts';

/**
 * Registers the handlers through which the main window starts, retries, checks, lists,
 * acknowledges and cancels uploads, and reads files. Each handler goes through `run`, which checks
 * the sender, the request and the account, does the work, and checks account and sender again
 * before it validates the answer. Start, retry and status queue by operation id and let the driver
 * continue the stored record, so progress lives in the store and the page gets only a summary.
 * Uploads picked up again after a sign-in use the same driver and queue.
 */
export interface TeamAssetV2ChannelParts {
  client: TeamAssetDesktopClient;
  store: TeamAssetUploadV2OperationStore;
  getMainWindow: () => AppWindow | null;
  env: Record<string, string | undefined>;
}

type Argument<Channel extends TeamAssetUploadV2Channel> = TeamAssetUploadV2Channels[Channel]['argument'];
type Answer<Channel extends TeamAssetUploadV2Channel> = TeamAssetUploadV2Channels[Channel]['answer'];

const { ASSET } = IPC_CHANNELS;
const KNOWN_CODES = ['asset_write_account_changed', 'team_storage_quota_exceeded'];

export function registerTeamAssetV2Channels(channels: AppChannels, parts: TeamAssetV2ChannelParts): void {
  const { client, store, getMainWindow, env } = parts;
  const lostUploads = createLostBoardUploads({ client, store });
  // The handlers and the resumed uploads must share this one queue. With a queue each, a status
  // request and a resumed upload could drive the same record at once, and both would try to move
  // it on from the same state.
  const steps = createKeyedQueue();
  const send = (record: OperationRecord, account: AccountGuard) =>
    driveTeamAssetV2Operation({ store, client }, record, account);
  afterEachSignIn(createInterruptedUploads({ listUnsent: store.unsent, send, steps }));

  function requireMainWindow(event: ChannelEvent): void {
    if (!isFromMainWindow(event, getMainWindow())) throw codedError('team_asset_upload_v2_ipc_sender_invalid');
  }

  /** Results of the operation stay stored, even if the window closes before the answer. */
  async function run<Channel extends TeamAssetUploadV2Channel>(
    channel: Channel,
    { event, input }: { event: ChannelEvent; input: unknown },
    work: (request: Argument<Channel>, account: AccountGuard) => Promise<object>,
  ): Promise<Answer<Channel>> {
    try {
      requireMainWindow(event);
      const request = validateIpcRequest[channel](withBytes(input));
      // Acknowledging a result needs no permission, so it must work whatever access the account has now.
      const authority = 'expectedAuthorityKind' in request ? request.expectedAuthorityKind : null;
      assertV2DesktopEnabled(env, authority);
      // Ties the call to the account that the page named. The account can change during any await,
      // so work that continues after one has to assert the guard again before it stores or sends
      // more.
      const account = createAccountGuard({
        expectedAccountScope: captureRequiredAssetIpcAccountScope(request.expectedUserId),
        accountChanged: () => codedError('team_asset_upload_v2_account_changed'),
      });
      const answer = await work(request, account);
      // The work may have waited long for the network. If the account or the window has changed
      // since, the answer is withheld and the call fails instead.
      account.assertCurrent();
      requireMainWindow(event);
      return validateIpcResponse[channel](answer);
    } catch (error) {
      const code = codeOf(error) ?? '';
      // Only codes that the page may see pass through. For example,
      // `team_asset_upload_v2_account_changed` passes by its prefix and
      // `team_storage_quota_exceeded` by the list, while an error without a code becomes '' and is
      // reported as the general failure. The original error stays attached as the cause.
      const isKnown = KNOWN_CODES.includes(code) || code.startsWith('team_asset_');
      throw codedError(isKnown ? code : 'team_asset_upload_v2_operation_failed', { cause: error });
    }
  }

  // `replayed` only goes into the answer. How the upload continues depends on the stored state
  // alone, so a new record and a repeated one take the same path.
  async function drive(record: OperationRecord, account: AccountGuard, replayed: boolean) {
    account.assertCurrent();
    return mainResponse(await driveTeamAssetV2Operation({ store, client }, record, account), replayed);
  }

  channels.handle(ASSET.TEAM_UPLOAD_V2_START, (input, event) =>
    run(ASSET.TEAM_UPLOAD_V2_START, { event, input }, ({ expectedUserId, ...start }, account) =>
      steps.run(start.operationId, async () => {
        const upload = { ...start, accountId: expectedUserId };
        // Boards read images from the asset folder. The upload store deletes its copy when the upload ends.
        await prepareAssetLocally({
          sourceBytes: start.bytes,
          mimeType: start.mimeType,
          sourceFileExt: start.fileExt,
          expectedUserId,
          expectedAccountScope: account.scope,
        });
        // Nothing has been stored for the upload yet, so a change of account during the
        // preparation ends the call without leaving a record.
        account.assertCurrent();
        // Only a full queue is handled here. `makeRoom` receives the same start as a callback, and
        // every other error goes on to `run`.
        const { record, replayed } = await store.start(upload).catch((error) => {
          if (!isQueueFull(error)) throw error;
          return lostUploads.makeRoom(account, start.boardId, () => store.start(upload));
        });
        return drive(record, account, replayed);
      }),
    ),
  );

  channels.handle(ASSET.TEAM_UPLOAD_V2_RETRY_NEW_OPERATION, (input, event) =>
    run(ASSET.TEAM_UPLOAD_V2_RETRY_NEW_OPERATION, { event, input }, ({ expectedUserId, ...retry }, account) =>
      steps.run(retry.operationId, async () => {
        // Runs under the id in the retry request, and the record that the store returns is driven
        // in the same call, as after a start.
        const { record, replayed } = await store.retry({ ...retry, accountId: expectedUserId });
        return { ...(await drive(record, account, replayed)), sourceReused: true };
      }),
    ),
  );

  channels.handle(ASSET.TEAM_UPLOAD_V2_STATUS, (input, event) =>
    run(ASSET.TEAM_UPLOAD_V2_STATUS, { event, input }, (request, account) =>
      steps.run(request.operationId, async () => {
        const record = await store.load(request.expectedUserId, request.operationId);
        // An unknown operation and one with other ids fail with the same code. The check comes
        // before `drive`, so a request that doesn't match causes no transfer.
        if (!record || !isAskedFor(record, request)) throw codedError('team_asset_upload_v2_status_identity_drift');
        // Asking for the status also moves the upload on, because the driver takes the steps that
        // are left. `replayed` is true since the record existed before this call.
        return drive(record, account, true);
      }),
    ),
  );

  channels.handle(ASSET.TEAM_UPLOAD_V2_RECOVERY_LIST, (input, event) =>
    run(ASSET.TEAM_UPLOAD_V2_RECOVERY_LIST, { event, input }, async ({ expectedUserId, ...board }, account) => {
      const records = await store.list({ ...board, accountId: expectedUserId });
      // Not awaited, so the window gets its list without waiting for the cleaning. The records
      // were read before it began.
      void lostUploads.clean(account, board.boardId);
      return { protocolVersion: 2, records };
    }),
  );

  channels.handle(ASSET.TEAM_UPLOAD_V2_RENDERER_ACK, (input, event) =>
    run(ASSET.TEAM_UPLOAD_V2_RENDERER_ACK, { event, input }, ({ expectedUserId, ...acknowledgement }) =>
      store.acknowledge({ ...acknowledgement, accountId: expectedUserId }),
    ),
  );

  channels.handle(ASSET.TEAM_UPLOAD_V2_CANCEL, (input, event) =>
    run(ASSET.TEAM_UPLOAD_V2_CANCEL, { event, input }, ({ expectedUserId, ...upload }) =>
      store.cancel({ ...upload, accountId: expectedUserId }),
    ),
  );

  channels.handle(ASSET.TEAM_READ_V2, (input, event) =>
    run(ASSET.TEAM_READ_V2, { event, input }, async ({ boardId, assetId, expectedAuthorityKind }, account) => {
      // The scope comes from the guard and not from the page, so the read is bound to the account
      // that `run` has checked.
      const read = { boardId, assetId, expectedAuthorityKind, expectedAccountScope: account.scope };
      const { buffer: bytes, mimeType } = await client.readV2(read);
      return { protocolVersion: 2, assetId, mimeType, bytes };
    }),
  );
}

/**
 * Returns whether the page's request is for exactly this upload. The page may not know the upload id yet, if the upload was
 * continued after a restart. The account may have joined or left the team since the upload started.
 */
function isAskedFor(record: OperationRecord, { uploadId, ...request }: TeamAssetUploadV2StatusRequest): boolean {
  const members = ['boardId', 'nodeId', 'finalizeRequestId', 'assetId'] as const;
  const isSame = members.every((member) => record[member] === request[member]);
  // With null, the four ids above decide alone. Any other value must equal the stored one, so a
  // request that names an upload id is refused while the record has none.
  return isSame && (uploadId === null || uploadId === record.uploadId);
}

function mainResponse(record: OperationRecord, replayed: boolean): object {
  const { uploadId, operationId, finalizeRequestId, assetId, terminal, retryableAsNewOperation } = record;
  // Once there is a result, the page sees its outcome, such as `finalized`, instead of the stored
  // state `terminal_pending_renderer_ack`.
  const state = terminal ? terminal.outcome : record.state;
  return {
    protocolVersion: 2,
    uploadId,
    operationId,
    finalizeRequestId,
    assetId,
    state,
    terminal,
    replayed,
    retryableAsNewOperation,
  };
}

/** The bytes may arrive as an `ArrayBuffer`. */
function withBytes(input: unknown): unknown {
  // Other input passes unchanged, and the validator that runs next decides about it.
  return isRecord(input) && 'bytes' in input ? { ...input, bytes: bytesFromPage(input.bytes) } : input;
}
