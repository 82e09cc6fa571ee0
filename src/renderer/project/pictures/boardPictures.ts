/**
 * Uploads the images that were added to an open board, until the server has both the image and the board with its node.
 * Unfinished uploads continue the next time the board is opened, also after a crash.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../../../shared/async/pause.ts';
import { createPermits } from '../../../shared/async/permits.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { BoardContent, BoardNode } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets, PictureUploadState } from '../../board/assets/boardAssets.ts';
import { buildRecoveredImageNode } from '../../board/nodes/picture/newPicture.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import type { SavingState } from '../saving/privateBody.ts';
import { accountAssets } from './accountAssets.ts';
import { createArrivals } from './arrivals.ts';
import { createLocalFirstUploadClient } from './localFirstUploads.ts';
import { createPlacedPictures, type PlacedPictures } from './placedPictures.ts';
import { prepareImage } from './prepareImage.ts';
import type {
  PictureUploadClient,
  UploadAnswer,
  UploadElsewhere,
  UploadName,
  UploadRecord,
  UploadResult,
} from './uploadClient.ts';

export interface BoardPicturesOptions {
  place: { userId: string; canvasId: string };
  board: OpenBoard;
  saving: StoreApi<SavingState>;
  /** Saves the board on this computer. Returns true if that succeeded. */
  saveLocally: () => Promise<boolean>;
  /** Loads stored images; on a shared board also those of its owner. */
  stored?: typeof accountAssets;
  placed?: PlacedPictures;
  /** For boards whose images belong to a team instead of the account. */
  uploads?: PictureUploadClient | null;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  wait?: (ms: number) => Promise<void>;
}

/** The upload state of all images on the board. "arriving" means that an image is not even saved on this computer. */
export type PictureProgress = 'none' | 'arriving' | PictureUploadState;

interface Upload {
  transferId: string;
  nodeId: string;
  /** Empty until the image is saved on this computer. */
  operationId: string;
  assetId: string;
  state: PictureUploadState | 'stored';
  isPlaced: boolean;
  /** True until the image has been on the board for the first time. */
  isAwaited: boolean;
  /** True if the upload was ended, because its image was deleted. */
  isCancelled: boolean;
}

const BACKPRESSURE = [
  'asset_local_first_backpressure',
  'asset_local_first_outbox_backpressure',
  'team_asset_upload_v2_store_backpressure',
  'team_pending_image_journal_backpressure',
  'team_pending_image_journal_budget_exceeded',
];
const FILE_MISSING = 'asset_local_first_local_file_unavailable';
/** The upload queue no longer has this upload, because the server has had the image for a long time. */
const FORGOTTEN = 'asset_local_first_operation_not_found';
const FULL_WAIT_MS = 1_000;
/** The images of other boards can take all places, and this window doesn't know their progress. */
const MOST_FULL_WAITS = 60;
/** Each check reads the whole file, so limit how many run at once. */
const CHECKS_AT_ONCE = 4;
const POLL_ELSEWHERE_MS = 5_000;
const RETRY_DELAYS_MS = [10_000, 30_000, 120_000] as const;
const NEW_UPLOAD = { state: 'uploading', isPlaced: false, isAwaited: true, isCancelled: false } as const;
const STATES_BY_WEIGHT = ['uploading', 'waiting', 'failed'] as const;

export function createBoardPictures(options: BoardPicturesOptions) {
  const { place, board, saving, saveLocally, invoke = invokeMain, onEvent = onMainEvent } = options;
  const { stored = accountAssets, placed = createPlacedPictures(), wait = pause } = options;
  const calls = options.uploads ?? createLocalFirstUploadClient({ invoke, onEvent }, place);
  const uploads = new Map<string, Upload>();
  const store = createStore<ReadonlyMap<string, PictureUploadState>>(() => new Map());
  const progress = createStore<{ state: PictureProgress }>(() => ({ state: 'none' }));
  const arrivals = createArrivals(showProgress);
  const permits = createPermits(CHECKS_AT_ONCE);
  const follows = createSingleFlight<void>();
  /** Copies of pictures that another board has not uploaded yet. */
  let elsewhere: readonly UploadElsewhere[] = [];
  let elsewhereTimer: ReturnType<typeof setTimeout> | undefined;
  const retries = createRetries(retryWaiting, RETRY_DELAYS_MS);
  let isClosed = false;
  let isFinishing = false;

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
    showProgress();
  }

  /** Counts only images that are on the board: the user need not wait for deleted ones. */
  function showProgress(): void {
    const onBoard = store.getState().size ? shownAssets() : new Set();
    const states = new Set([...store.getState()].flatMap(([assetId, state]) => (onBoard.has(assetId) ? state : [])));
    const state = arrivals.isEmpty() ? (STATES_BY_WEIGHT.find((each) => states.has(each)) ?? 'none') : 'arriving';
    if (state !== progress.getState().state) progress.setState({ state });
  }

  function shownAssets(): ReadonlySet<unknown> {
    return new Set(board.store.getState().content.nodes.map(({ data }) => data.assetId));
  }

  function forget(upload: Upload): void {
    uploads.delete(upload.transferId);
    placed.forget(upload.operationId);
    show();
  }

  const saveImage: BoardAssets['saveImage'] = async (image, node) => {
    const transferId = `picture_${crypto.randomUUID()}`;
    // Register the upload before the call, because its result may arrive before the response.
    const upload: Upload = {
      transferId,
      nodeId: node.id,
      operationId: '',
      assetId: '',
      ...NEW_UPLOAD,
    };
    uploads.set(transferId, upload);
    try {
      const { operationId, assetId, mimeType } = await startWhenFree(() => calls.start(transferId, image, node));
      Object.assign(upload, { operationId, assetId });
      show();
      return { assetId, mimeType };
    } catch (error) {
      uploads.delete(transferId);
      throw error;
    }
  };

  /** Retries while the upload queue is full. Gives up if no upload makes progress, for example offline. */
  async function startWhenFree<Answer>(start: () => Promise<Answer>): Promise<Answer> {
    for (let waits = 0; !isClosed; ) {
      try {
        return await start();
      } catch (error) {
        const isFull = BACKPRESSURE.includes(codeOf(error) ?? messageOf(error));
        waits = [...uploads.values()].some(makesRoom) ? 0 : waits + 1;
        if (!isFull || waits > MOST_FULL_WAITS || navigator.onLine === false) throw error;
        void finish();
        await wait(FULL_WAIT_MS);
      }
    }
    throw codedError('board_closed');
  }

  /** A stored image leaves the queue only after its node was added to the board. */
  function makesRoom(upload: Upload): boolean {
    if (!upload.operationId || upload.isCancelled) return false;
    return upload.state === 'uploading' || (upload.state === 'stored' && isShown(upload));
  }

  function takeResult(result: UploadResult): void {
    const upload = uploads.get(result.transferId);
    if (!upload || (upload.operationId && upload.operationId !== result.operationId)) return;
    if (result.status === 'succeeded') takeSuccess(upload, result.assetId);
    else takeFailure(upload, result.errorCode);
  }

  function takeFailure(upload: Upload, code: string | null): void {
    if (upload.isCancelled) return;
    upload.state = failureState(code);
    show();
    // Only this window continues these uploads, and without other edits, no save would start them again.
    if (upload.state === 'waiting' && calls.removesUnfinished && !isClosed) retries.later();
  }

  function takeSuccess(upload: Upload, assetId: string): void {
    upload.state = 'stored';
    retries.forget();
    show();
    // The same image was added twice. The second upload was rejected while the first was running, so retry it now.
    for (const twin of uploads.values()) {
      if (twin.assetId === assetId && twin.state === 'failed' && !twin.isCancelled)
        void continueUpload(twin, calls.retry);
    }
    followDeletions();
    void finish();
  }

  /** Uploads that finished while the board was closed send no event, so check the response. */
  function takeAnswer(upload: Upload, { terminal }: UploadAnswer): void {
    if (terminal && upload.state === 'uploading') takeSuccess(upload, upload.assetId);
  }

  /** Removes uploads from the queue when the server has both the image and the board. */
  async function finish(): Promise<void> {
    if (isFinishing) return;
    isFinishing = true;
    const tried = new Set<Upload>();
    for (let next = nextFinished(tried); next; next = nextFinished(tried)) {
      tried.add(next);
      // If it fails, it is repeated after the next save, or when the board is opened again.
      await calls
        .acknowledgeLocalFirstUpload(next)
        .catch((error) => {
          if (messageOf(error) !== FORGOTTEN) throw error;
        })
        .then(() => next && forget(next))
        .catch((error) => console.warn('[board] a stored picture is confirmed later:', messageOf(error)));
    }
    isFinishing = false;
  }

  function nextFinished(tried: ReadonlySet<Upload>): Upload | undefined {
    if (isClosed || saving.getState().status !== 'saved') return undefined;
    return [...uploads.values()].find(
      (upload) =>
        upload.operationId &&
        upload.state === 'stored' &&
        !upload.isCancelled &&
        !tried.has(upload) &&
        isShown(upload) &&
        (!calls.removesUnfinished || isNeeded(upload)),
    );
  }

  /**
   * Returns false if the server would never confirm the upload: its node was deleted or got another image. A copy of the
   * node needs the image only until the server has it.
   */
  function isNeeded(upload: Upload): boolean {
    const { nodes } = board.store.getState().content;
    const node = nodes.find(({ id }) => id === upload.nodeId);
    // Crops, masks and previews are stored in other fields of the node.
    const isInNode = node !== undefined && JSON.stringify(node.data).includes(upload.assetId);
    if (isInNode) upload.isAwaited = false;
    if (isInNode || upload.isAwaited) return true;
    return upload.state !== 'stored' && nodes.some(({ data }) => data.assetId === upload.assetId);
  }

  /** Ends the uploads of deleted images, and sends them again if the deletion is undone. */
  function followDeletions(): void {
    if (!calls.removesUnfinished) return;
    for (const upload of uploads.values()) {
      // Check immediately: an image can be deleted before the next task runs.
      const hasChanged = upload.operationId !== '' && isNeeded(upload) === upload.isCancelled;
      if (hasChanged) void follows.run(upload.transferId, () => followNode(upload));
    }
  }

  async function followNode(upload: Upload): Promise<void> {
    try {
      while (uploads.has(upload.transferId) && !isClosed && isNeeded(upload) === upload.isCancelled) {
        await (upload.isCancelled ? sendAgain(upload) : cancel(upload));
      }
    } catch (error) {
      // The next change of the board tries again, or else the next window.
      console.warn('[board] the upload of a deleted picture is still open:', messageOf(error));
    }
  }

  async function cancel(upload: Upload): Promise<void> {
    // After a crash, the board must not have the node without its upload.
    if (!(await saveLocally())) throw codedError('board_not_saved');
    if (isNeeded(upload)) return;
    upload.isCancelled = true;
    show();
    try {
      await calls.remove(upload);
    } catch (error) {
      upload.isCancelled = false;
      throw error;
    }
    placed.forget(upload.operationId);
  }

  async function sendAgain(upload: Upload): Promise<void> {
    Object.assign(upload, { isCancelled: false, isPlaced: false });
    void notePlaced();
    await continueUpload(upload, calls.resume);
  }

  /** Returns true if the board has the node, or another one with the same image. */
  function isShown({ nodeId, assetId }: Pick<Upload, 'nodeId' | 'assetId'>): boolean {
    const { nodes } = board.store.getState().content;
    return nodes.some(({ id, data }) => id === nodeId || data.assetId === assetId);
  }

  async function notePlaced(): Promise<void> {
    const fresh = [...uploads.values()].filter((upload) => upload.operationId && !upload.isPlaced && isShown(upload));
    if (!fresh.length) return;
    for (const upload of fresh) upload.isPlaced = true;
    const placedIds = fresh.map(({ operationId }) => operationId);
    if (await saveLocally()) placed.note(placedIds, place.canvasId);
    followDeletions();
  }

  async function continueUpload(upload: Upload, call: typeof calls.retry): Promise<void> {
    upload.state = 'uploading';
    show();
    try {
      takeAnswer(upload, await permits.run(() => call(upload)));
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

  /** Handles the uploads of earlier windows: continues them, restores lost nodes, and removes deleted images. */
  async function followUp(): Promise<void> {
    const { records, elsewhere } = await calls.list();
    if (isClosed) return;
    showElsewhere(elsewhere);
    const kept = placed.all();
    // The uploads of a team are listed by project, so some of them can belong to its other boards.
    const isOfOtherBoard = (operationId: string) =>
      calls.removesUnfinished === true && kept.has(operationId) && kept.get(operationId) !== place.canvasId;
    const left = records.filter(
      ({ transferId, operationId, isAbandoned, nodeId }) =>
        !uploads.has(transferId) && !isOfOtherBoard(operationId) && (!isAbandoned || isNodeThere(nodeId)),
    );
    const isPlaced = ({ operationId }: UploadRecord) => kept.has(operationId);
    const isOnBoard = (record: UploadRecord) => (isPlaced(record) ? isShown(record) : isNodeThere(record.nodeId));
    const following = left.filter(isOnBoard).map(follow);
    const missing = left.filter((record) => !isOnBoard(record));
    following.push(...missing.filter(isPlaced).map((record) => permits.run(() => removeDeletedImage(record))));
    const lost = missing.filter((record) => !isPlaced(record));
    const areHere = await Promise.all(lost.map((record) => permits.run(() => hasLocalFile(record))));
    const back = lost.filter((_, index) => areHere[index]);
    if (!isClosed && back.length) {
      const nodes = back.map((record) => buildRecoveredImageNode(record, record));
      if (board.edit([{ type: 'nodes.add', nodes }], 'none').ok) following.push(...back.map(follow));
    }
    await Promise.all(following);
  }

  /** Polls while the board shows such images, because their results are only sent to the other board. */
  function showElsewhere(others: typeof elsewhere): void {
    const onBoard = shownAssets();
    const own = new Set([...uploads.values()].map(({ operationId }) => operationId));
    elsewhere = others.filter(({ assetId, operationId }) => onBoard.has(assetId) && !own.has(operationId));
    show();
    clearTimeout(elsewhereTimer);
    if (elsewhere.length && !isClosed) elsewhereTimer = setTimeout(pollElsewhere, POLL_ELSEWHERE_MS);
  }

  async function pollElsewhere(): Promise<void> {
    const listed = await calls.list().catch(() => null); // If it fails, the next poll may succeed.
    if (!isClosed) showElsewhere(listed?.elsewhere ?? elsewhere);
  }

  /**
   * Removes the upload of an image that was deleted in an earlier window. Unfinished uploads of personal boards continue,
   * because another board may have a copy.
   */
  async function removeDeletedImage(record: UploadRecord): Promise<void> {
    const { state, errorCode, operationId } = record;
    const isEnded = state === 'succeeded_unacked' || (state === 'failed' && failureState(errorCode) === 'failed');
    if (!isEnded && !calls.removesUnfinished) return;
    try {
      await calls.remove(record);
      // Not after a failure. Otherwise, the next window would consider the image lost and restore it.
      placed.forget(operationId);
    } catch (error) {
      console.warn('[board] picture not removed:', messageOf(error));
    }
  }

  /**
   * Returns false if the image file is missing: the computer crashed before it was written, so nobody has seen the
   * image.
   */
  async function hasLocalFile(record: UploadRecord): Promise<boolean> {
    try {
      await calls.resume(record);
      return true;
    } catch (error) {
      if (messageOf(error) === FILE_MISSING) await calls.remove(record).catch(() => {});
      return false;
    }
  }

  async function follow({ transferId, operationId, nodeId, assetId, state, errorCode }: UploadRecord) {
    const upload: Upload = { transferId, operationId, nodeId, assetId, ...NEW_UPLOAD, isAwaited: false };
    uploads.set(transferId, upload);
    upload.state = stateOf({ state, errorCode });
    if (upload.state === 'uploading') return continueUpload(upload, calls.resume);
    show();
    if (upload.state === 'waiting') await continueUpload(upload, calls.retry);
  }

  function isNodeThere(nodeId: string): boolean {
    return board.store.getState().content.nodes.some(({ id }) => id === nodeId);
  }

  function retryWaiting(): void {
    for (const upload of uploads.values()) {
      if (upload.state === 'waiting' && !upload.isCancelled) void continueUpload(upload, calls.retry);
    }
  }

  /** A pasted image may still be uploading from the board where it was copied. */
  async function findCopiedUploads(before: BoardContent['nodes']): Promise<void> {
    const [old, own] = [new Set(before), new Set([...uploads.values()].map(({ assetId }) => assetId))];
    const { nodes } = board.store.getState().content;
    const isCopy = (node: BoardNode) => !old.has(node) && node.data.assetId && !own.has(String(node.data.assetId));
    if (nodes.some(isCopy)) await pollElsewhere();
  }

  const releases = [
    calls.onResult(takeResult),
    saving.subscribe(({ status }) => {
      if (status !== 'saved') return;
      // A successful save means that the connection is back.
      retryWaiting();
      void finish();
    }),
    board.store.subscribe(({ content }, before) => {
      if (content.nodes === before.content.nodes) return;
      void notePlaced();
      followDeletions();
      showProgress();
      if (content.nodes.length > before.content.nodes.length) void findCopiedUploads(before.content.nodes);
    }),
  ];
  globalThis.addEventListener?.('online', retryWaiting);
  const following = followUp()
    .then(notePlaced)
    .then(finish)
    .catch((error) => console.warn('[board] pictures of earlier windows wait:', messageOf(error)));

  const assets: BoardAssets = {
    ...stored,
    saveImage,
    uploads: {
      store,
      retry(assetId) {
        for (const upload of uploads.values()) {
          if (upload.assetId === assetId && !upload.isCancelled && ['waiting', 'failed'].includes(upload.state)) {
            void continueUpload(upload, calls.retry);
          }
        }
        const copied = elsewhere.filter((record) => record.assetId === assetId && stateOf(record) !== 'uploading');
        void Promise.allSettled(copied.map((record: UploadName) => calls.retry(record))).then(pollElsewhere);
      },
    },
    bringIn: arrivals.bringIn,
    prepareImage: (image, mode) => prepareImage(image, mode, invoke),
    async fetchImage(url) {
      const { assetId } = await invoke('asset:copy-external-image', { expectedUserId: place.userId, url });
      const loaded = await invoke('asset:load', { assetId });
      if (!('dataUrl' in loaded)) throw codedError('remote_unavailable');
      return (await fetch(loaded.dataUrl)).blob();
    },
  };

  return {
    assets,
    progress,
    isArriving: () => !arrivals.isEmpty(),
    arrived: arrivals.arrived,
    /** Resolves when the uploads of earlier windows have been checked. */
    following,
    /** The main process continues the running uploads, and the next window follows them again. */
    close(): void {
      isClosed = true;
      clearTimeout(elsewhereTimer);
      retries.cancel();
      for (const release of releases) release();
      globalThis.removeEventListener?.('online', retryWaiting);
    },
  };
}

function stateOf({ state, errorCode }: Pick<UploadRecord, 'state' | 'errorCode'>): PictureUploadState {
  return state === 'failed' ? failureState(errorCode) : 'uploading';
}

/** Without a connection, the main process retries by itself. */
function failureState(code: string | null): 'waiting' | 'failed' {
  return code === 'asset_local_first_remote_uncertain' ? 'waiting' : 'failed';
}
