/**
 * The channels for images on team boards: uploads with the first protocol, reads, and the journal of pending images.
 */
import type { AppWindow, ChannelEvent } from '../../../desktop/contract.ts';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { TeamAssetCalls, TeamPendingCheckpoint } from '../../../shared/channels/teamAssets.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../shared/limits.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { isFromMainWindow } from '../../bridge/mainWindowSender.ts';
import { type AccountGuard, createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import { bytesOf } from '../../utils/byteSlices.ts';
import { ensureAssetDir } from '../file/assets/assetFolder.ts';
import { prepareAssetLocally } from '../file/assets/save/assetPreparation.ts';
import { withCodeInMessage } from '../file/assets/save/assetSave.ts';
import { captureRequiredAssetIpcAccountScope } from '../file/assets/save/assetWriteAccountGuard.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { TeamAssetDesktopClient } from './clientContract.ts';
import { afterEachSignIn, createInterruptedUploads } from './interruptedTeamUploads.ts';
import type {
  TeamPendingImageInput,
  TeamPendingImageReplayJournal,
} from './pendingImages/teamPendingImageReplayJournal.ts';

/**
 * The window is fetched through a function at each check, and env is kept as an object rather than
 * copied values, so both are read in their current state.
 */
export interface TeamAssetChannelParts {
  client: TeamAssetDesktopClient;
  journal: TeamPendingImageReplayJournal;
  getMainWindow: () => AppWindow | null;
  env: Record<string, string | undefined>;
}

const { ASSET } = IPC_CHANNELS;
/**
 * The only journal codes that runPending passes on to the page unchanged.
 */
const JOURNAL_FULL = ['team_pending_image_journal_backpressure', 'team_pending_image_journal_budget_exceeded'];
const VERSION_MISMATCH = 'team_asset_protocol_version_mismatch';

export function registerTeamAssetChannels(channels: AppChannels, parts: TeamAssetChannelParts): void {
  const { client, journal, env } = parts;

  /** Checks the setting at every call, so that switching it off closes the channels immediately. */
  function openFor(expectedUserId: string | null | undefined) {
    // Only the exact text "1" opens the channels. A value such as "true" leaves them closed.
    const isEnabled = env.TEAM_PLAN_ENABLED === '1' && env.TEAM_PLAN_ASSET_IMPORT_ENABLED === '1';
    if (!isEnabled) throw codedError('team_asset_import_disabled');
    return captureRequiredAssetIpcAccountScope(expectedUserId);
  }

  // Shared by the page's uploads and the interrupted ones. The page's uploads use the operation id
  // as the key, so two starts of one operation don't run at the same time.
  const steps = createKeyedQueue();
  afterEachSignIn(
    createInterruptedUploads({
      listUnsent: journal.unsent,
      async send(record, { scope }) {
        const { boardId, nodeId, operationId, finalizeRequestId, mimeType, fileExt } = record;
        const file = { bytes: await journal.readImage(record), mimeType, fileExt };
        // The setting is checked after the file has been read, so switching it off during the read
        // still prevents the request.
        const expectedAccountScope = openFor(scope.userId);
        await client.start({ boardId, nodeId, operationId, finalizeRequestId, ...file, expectedAccountScope });
      },
      steps,
    }),
  );

  // The account scope is captured before the upload waits in the queue. A change of user during
  // the wait therefore can't make the upload run under the new account's scope.
  channels.handle(ASSET.TEAM_UPLOAD_START, async (request) => {
    const expectedAccountScope = openFor(request.expectedUserId);
    const { operationId, finalizeRequestId } = request;
    const [boardId, nodeId] = [textOf(request.boardId), textOf(request.nodeId)];
    const file = {
      bytes: bytesFromPage(request.bytes),
      mimeType: textOf(request.mimeType),
      fileExt: textOf(request.fileExt),
    };
    const upload = { boardId, nodeId, operationId, finalizeRequestId, ...file, expectedAccountScope };
    return steps
      .run(operationId, () => client.start(upload))
      .catch((error: unknown) => {
        throw withCodeInMessage(error, 'team_asset_upload_in_progress');
      });
  });

  channels.handle(ASSET.TEAM_UPLOAD_STATUS, (request) => {
    const expectedAccountScope = openFor(request.expectedUserId);
    const { uploadId, operationId, finalizeRequestId, assetId } = request;
    const boardId = textOf(request.boardId);
    return client.status({ boardId, uploadId, operationId, finalizeRequestId, assetId, expectedAccountScope });
  });

  channels.handle(ASSET.TEAM_READ, async (request): Promise<TeamAssetCalls['asset:team-read']['answer']> => {
    // A page that names no user, or an empty one, reads as the account that is signed in now.
    const userId = textOf(request.expectedUserId) || createAccountGuard().scope.userId;
    const expectedAccountScope = openFor(userId);
    const { assetId, authorizeOnly } = request;
    const boardId = textOf(request.boardId);
    try {
      const read = { boardId, assetId, expectedAccountScope };
      // Only the value true asks for permission alone. Any other value, also a truthy one, loads
      // the bytes.
      if (authorizeOnly === true) return await client.read({ ...read, authorizeOnly });
      const { buffer: bytes, mimeType } = await client.read(read);
      return { assetId, mimeType, bytes };
    } catch (error) {
      if (codeOf(error) !== VERSION_MISMATCH) throw error;
      // A version mismatch is returned as an answer with null bytes and a code, while every other
      // error is thrown on. Callers must therefore check failureCode before they use the bytes.
      return { assetId, mimeType: null, bytes: null, failureCode: VERSION_MISMATCH };
    }
  });

  /**
   * The page gets the same code for every internal error. The log contains the reason. If the journal is full, the page
   * gets that code, because it then waits for a free place.
   */
  async function runPending<Answer>(
    { event, userId, failureCode }: { event: ChannelEvent; userId: string; failureCode: string },
    work: (account: AccountGuard) => Promise<Answer>,
  ): Promise<Answer> {
    // Stands outside the try block, so a call from another window gets this code itself and isn't
    // logged as an internal failure.
    if (!isFromMainWindow(event, parts.getMainWindow())) throw codedError('team_pending_image_ipc_sender_invalid');
    try {
      const accountChanged = () => codedError('team_pending_image_account_changed');
      // Opening the account inside the try block means that a disabled setting or a wrong user
      // also reaches the page as the general failure code.
      const account = createAccountGuard({ expectedAccountScope: openFor(userId), accountChanged });
      const answer = await work(account);
      // The account may have changed while the work ran, and its answer must not go to the next
      // user. Changes to the journal aren't undone: a checkpoint may be stored although the page
      // gets an error, and repeating it then returns the stored record.
      account.assertCurrent();
      return answer;
    } catch (error) {
      console.warn('[team-pending-image-ipc-failure]', JSON.stringify({ failureCode, ...reasonOf(error) }));
      const code = codeOf(error) ?? '';
      // For example, an exceeded budget during a checkpoint keeps its own code, but a journal
      // conflict becomes "team_pending_image_checkpoint_failed".
      throw codedError(JOURNAL_FULL.includes(code) ? code : failureCode);
    }
  }

  channels.handle(ASSET.TEAM_PENDING_CHECKPOINT, (request, event) =>
    runPending(
      { event, userId: request.expectedUserId, failureCode: 'team_pending_image_checkpoint_failed' },
      async (account) => {
        // The file must be complete on disk first, because the checkpoint reads it again and
        // compares its size and digest with the record.
        const record = await journal.checkpoint(await storeImage(request, account));
        // Only the fields that the page needs to continue are returned. The local path and the
        // record digests stay in this process.
        const { state, operationId, finalizeRequestId, uploadId, assetId, sourceAssetId } = record;
        return { ok: true, state, operationId, finalizeRequestId, uploadId, assetId, sourceAssetId };
      },
    ),
  );

  channels.handle(ASSET.TEAM_PENDING_LIST, (request, event) =>
    runPending({ event, userId: request.expectedUserId, failureCode: 'team_pending_image_list_failed' }, async () => {
      const images = await journal.list(textOf(request.expectedUserId), textOf(request.boardId));
      const records = images.map(({ record, bytes }) => {
        const { state, boardId, nodeId, transferId, mimeType, geometry, copyTemplate, sizeBytes } = record;
        // These four ids are what the page must send again so that the server sees the same upload
        // and not a new one.
        const { operationId, finalizeRequestId, uploadId, assetId } = record;
        const replay = { operationId, finalizeRequestId, uploadId, assetId };
        const card = { state, boardId, nodeId, transferId, replay, mimeType, geometry, sizeBytes, bytes };
        return { ...card, ...(copyTemplate && { copyTemplate }) };
      });
      return { records };
    }),
  );

  // The ending comes from the page unchecked. The journal validates it together with the identity
  // before it touches any file.
  channels.handle(ASSET.TEAM_PENDING_REMOVE, (request, event) =>
    runPending({ event, userId: request.expectedUserId, failureCode: 'team_pending_image_remove_failed' }, () =>
      journal.remove(identityOf(request), request.terminal),
    ),
  );
}

/** Refuses empty files and files over the limit. */
export function bytesFromPage(value: unknown): Uint8Array {
  // A value that yields no bytes and an empty array are refused alike. A file of exactly
  // MAX_ASSET_BYTES is still accepted.
  const bytes = bytesOf(value);
  if (!bytes?.length || bytes.length > MAX_ASSET_BYTES) throw codedError('asset_local_first_bytes_invalid');
  return bytes;
}

/** Saves the image file before the journal refers to it. */
async function storeImage(request: TeamPendingCheckpoint, account: AccountGuard): Promise<TeamPendingImageInput> {
  // Type, extension, size and digest are taken from the prepared file and not from the request, so
  // the record describes what was really saved.
  const {
    assetId,
    ext: fileExt,
    mimeType,
    sizeBytes,
  } = await prepareAssetLocally({
    sourceBytes: bytesFromPage(request.bytes),
    mimeType: textOf(request.mimeType),
    sourceFileExt: textOf(request.fileExt) || null,
    expectedUserId: account.scope.userId,
    expectedAccountScope: account.scope,
  });
  // Preparing the file takes time. If the user has changed meanwhile, this stops before the
  // journal gets an entry for the earlier account.
  account.assertCurrent();
  const localPath = files.join(await ensureAssetDir(), `${assetId}.${fileExt}`);
  const { geometry, copyTemplate } = request;
  // Here sourceAssetId is the digest of the local file, while the assetId from identityOf is the
  // one confirmed by the server and stays null until then.
  return {
    ...identityOf(request),
    sourceAssetId: assetId,
    localPath,
    mimeType,
    fileExt,
    sizeBytes,
    geometry,
    ...(copyTemplate && { copyTemplate }),
  };
}

/**
 * Missing server ids become null, because the journal compares with null to recognize a prepared
 * image. With undefined, a first checkpoint would be treated as a verified one. The operation ids
 * pass unchanged and are validated by the journal.
 */
function identityOf(request: Omit<TeamAssetCalls['asset:team-pending-remove']['argument'], 'terminal'>) {
  const { operationId, finalizeRequestId, uploadId, assetId } = request;
  return {
    userId: textOf(request.expectedUserId),
    boardId: textOf(request.boardId),
    nodeId: textOf(request.nodeId),
    transferId: textOf(request.transferId),
    operationId,
    finalizeRequestId,
    uploadId: uploadId ?? null,
    assetId: assetId ?? null,
  };
}

/** Returns only the code and status, so that the log contains no names of files or users. */
function reasonOf(error: unknown): { errorCode: string | null; status: number | null } {
  // Anything can be thrown, also null or undefined, so an empty object takes its place. A status
  // counts only as a whole number: 403 is logged, the text "403" becomes null.
  const { status } = (error ?? {}) as { status?: unknown };
  return {
    errorCode: codeOf(error)?.slice(0, 96) ?? null,
    status: Number.isSafeInteger(status) ? Number(status) : null,
  };
}
