/** The unfinished uploads of one open board: their states, results and retries. */
import { createStore } from 'zustand/vanilla';
import { createPermits } from '../../../shared/async/permits.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { PictureUploadState } from '../../board/assets/boardAssets.ts';
import type {
  PictureUploadClient,
  UploadAnswer,
  UploadElsewhere,
  UploadName,
  UploadRecord,
  UploadResult,
} from './uploadClient.ts';

export interface Upload {
  transferId: string;
  nodeId: string;
  /** Empty until the image is saved on this computer. */
  operationId: string;
  assetId: string;
  state: PictureUploadState | 'stored';
  /** True if the image has been on the board. */
  isPlaced: boolean;
  /** True if this computer remembers that, see `placedPictures.ts`. */
  isNoted: boolean;
  /** True until the image has been on the board for the first time. */
  isAwaited: boolean;
  /** True if the upload was ended, because its image was deleted. */
  isCancelled: boolean;
}

interface PictureUploadsOptions {
  calls: PictureUploadClient;
  /** The state of an image may have changed. */
  onChange: () => void;
  /** The server has got an image. */
  onStored: () => void;
}

export type PictureUploadList = ReturnType<typeof createPictureUploads>;

/** Each check reads the whole file, so limit how many run at once. */
const CHECKS_AT_ONCE = 4;
const RETRY_DELAYS_MS = [10_000, 30_000, 120_000] as const;
const NEW_UPLOAD = {
  state: 'uploading',
  isPlaced: false,
  isNoted: false,
  isAwaited: true,
  isCancelled: false,
} as const;
export const STATES_BY_WEIGHT = ['uploading', 'waiting', 'teamFull', 'failed'] as const;

export function createPictureUploads({ calls, onChange, onStored }: PictureUploadsOptions) {
  const uploads = new Map<string, Upload>();
  const store = createStore<ReadonlyMap<string, PictureUploadState>>(() => new Map());
  const checks = createPermits(CHECKS_AT_ONCE);
  const retries = createRetries(retryWaiting, RETRY_DELAYS_MS);
  /** Copies of pictures that another board has not uploaded yet. */
  let elsewhere: readonly UploadElsewhere[] = [];
  let isClosed = false;

  /** Publishes one state for each image. If the same image is uploaded twice, the better state counts. */
  function show(): void {
    const shown = new Map<string, PictureUploadState>();
    const own = [...uploads.values()].filter(({ operationId, isCancelled }) => operationId && !isCancelled);
    const all = [...own, ...elsewhere.map(({ assetId, ...record }) => ({ assetId, state: stateOf(record) }))];
    for (const state of STATES_BY_WEIGHT) {
      for (const { assetId } of all.filter((upload) => upload.state === state)) {
        const isStored = all.some((other) => other.assetId === assetId && other.state === 'stored');
        if (!isStored && !shown.has(assetId)) shown.set(assetId, state);
      }
    }
    store.setState(shown, true);
    onChange();
  }

  /** Call it before the upload starts, because its result may arrive before the response. */
  function add(nodeId: string): Upload {
    const transferId = `picture_${crypto.randomUUID()}`;
    const upload: Upload = { transferId, nodeId, operationId: '', assetId: '', ...NEW_UPLOAD };
    uploads.set(transferId, upload);
    return upload;
  }

  /** Continues an upload that this window has not started. */
  async function follow({ transferId, operationId, nodeId, assetId, state, errorCode }: UploadRecord): Promise<void> {
    const upload: Upload = { transferId, operationId, nodeId, assetId, ...NEW_UPLOAD, isAwaited: false };
    uploads.set(transferId, upload);
    upload.state = stateOf({ state, errorCode });
    if (upload.state === 'uploading') return continueUpload(upload, calls.resume);
    show();
    if (upload.state === 'waiting') await continueUpload(upload, calls.retry);
  }

  async function continueUpload(upload: Upload, call: typeof calls.retry): Promise<void> {
    upload.state = 'uploading';
    show();
    try {
      takeAnswer(upload, await checks.run(() => call(upload)));
    } catch (error) {
      const code = messageOf(error);
      console.warn('[board] a picture could not be uploaded again:', code);
      // The main process has already continued this upload and reports its result.
      if (code === 'asset_local_first_retry_invalid') {
        const answer = await calls.resume(upload).catch(() => null);
        if (answer) takeAnswer(upload, answer);
        return;
      }
      if (upload.state === 'uploading') takeFailure(upload, code);
      else show();
    }
  }

  function takeResult(result: UploadResult): void {
    const upload = uploads.get(result.transferId);
    if (!upload || (upload.operationId && upload.operationId !== result.operationId)) return;
    if (result.status === 'succeeded') takeSuccess(upload, result.assetId);
    else takeFailure(upload, result.errorCode);
  }

  /** Uploads that finished while the board was closed send no event, so check the response. */
  function takeAnswer(upload: Upload, { terminal }: UploadAnswer): void {
    if (terminal && upload.state === 'uploading') takeSuccess(upload, upload.assetId);
  }

  function takeSuccess(upload: Upload, assetId: string): void {
    upload.state = 'stored';
    retries.forget();
    show();
    // The same image was added twice. The second upload was rejected while the first was running, so retry it now.
    for (const twin of uploads.values()) {
      if (twin.assetId === assetId && isRefused(twin) && !twin.isCancelled) void continueUpload(twin, calls.retry);
    }
    onStored();
  }

  function takeFailure(upload: Upload, code: string | null): void {
    if (upload.isCancelled) return;
    upload.state = failureState(code);
    show();
    // Only this window continues these uploads, and without other edits, no save would start them again.
    if (upload.state === 'waiting' && calls.removesUnfinished && !isClosed) retries.later();
  }

  function retryWaiting(): void {
    for (const upload of uploads.values()) {
      if (upload.state === 'waiting' && !upload.isCancelled) void continueUpload(upload, calls.retry);
    }
  }

  return {
    store,
    checks,
    all: (): Upload[] => [...uploads.values()],
    has: (transferId: string): boolean => uploads.has(transferId),
    add,
    follow,
    continueUpload,
    takeResult,
    retryWaiting,
    show,
    showElsewhere(others: readonly UploadElsewhere[]): void {
      elsewhere = others;
      show();
    },
    /**
     * Also retries the other refused images: after the user has freed storage, there is room for all of them. Deleted images
     * must not take that room, so `isNeeded` returns false for them. Returns the failed uploads of other boards, which only
     * the caller can retry.
     */
    retry(assetId: string, isNeeded: (upload: Upload) => boolean): readonly UploadName[] {
      for (const upload of uploads.values()) {
        const isChosen = upload.assetId === assetId;
        const isWanted = isRefused(upload) ? isChosen || isNeeded(upload) : isChosen && upload.state === 'waiting';
        if (isWanted && !upload.isCancelled) void continueUpload(upload, calls.retry);
      }
      return elsewhere.filter((record) => record.assetId === assetId && stateOf(record) !== 'uploading');
    },
    remove(upload: Upload): void {
      uploads.delete(upload.transferId);
      show();
    },
    close(): void {
      isClosed = true;
      retries.cancel();
    },
  };
}

function stateOf({ state, errorCode }: Pick<UploadRecord, 'state' | 'errorCode'>): PictureUploadState {
  return state === 'failed' ? failureState(errorCode) : 'uploading';
}

function isRefused({ state }: Pick<Upload, 'state'>): boolean {
  return state === 'failed' || state === 'teamFull';
}

/**
 * These uploads are retried without asking the user: there was no connection, or the user signed out during the upload
 * and is back now.
 */
const RETRIED_CODES: readonly (string | null)[] = [
  'asset_local_first_remote_uncertain',
  'asset_local_first_account_changed',
];

export function failureState(code: string | null): Exclude<PictureUploadState, 'uploading'> {
  if (code === 'team_storage_quota_exceeded') return 'teamFull';
  return RETRIED_CODES.includes(code) ? 'waiting' : 'failed';
}
