/**
 * The pictures that came to one open board, until the account's store has them and the server has the board with them.
 * Whatever was dropped is followed up the next time the board is opened, also after a crash.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../../../shared/async/pause.ts';
import { createPermits } from '../../../shared/async/permits.ts';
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
  /** Keeps the board on this computer now; true when it is safe there. */
  saveLocally: () => Promise<boolean>;
  /** Reads what is stored; on a board of somebody else also theirs. */
  stored?: typeof accountAssets;
  placed?: PlacedPictures;
  /** Of a board whose pictures do not belong to the account. */
  uploads?: PictureUploadClient | null;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  wait?: (ms: number) => Promise<void>;
}

/** What of the board's pictures this computer alone has; "arriving" is not even safe here. */
export type PictureProgress = 'none' | 'arriving' | PictureUploadState;

interface Upload {
  transferId: string;
  nodeId: string;
  /** Known once the picture stands on this computer. */
  operationId: string;
  assetId: string;
  state: PictureUploadState | 'stored';
  isPlaced: boolean;
}

const BACKPRESSURE = ['asset_local_first_backpressure', 'asset_local_first_outbox_backpressure'];
const FILE_MISSING = 'asset_local_first_local_file_unavailable';
/** The outbox has let go of it: the server has had the picture for long. */
const FORGOTTEN = 'asset_local_first_operation_not_found';
const FULL_WAIT_MS = 1_000;
/** Each reads its file to see whether it is whole. */
const TAKEN_UP_AT_ONCE = 4;
const LOOK_ELSEWHERE_MS = 5_000;
const STATES_BY_WEIGHT = ['uploading', 'waiting', 'failed'] as const;

export function createBoardPictures(options: BoardPicturesOptions) {
  const { place, board, saving, saveLocally, invoke = invokeMain, onEvent = onMainEvent } = options;
  const { stored = accountAssets, placed = createPlacedPictures(), wait = pause } = options;
  const calls = options.uploads ?? createLocalFirstUploadClient({ invoke, onEvent }, place);
  const uploads = new Map<string, Upload>();
  const store = createStore<ReadonlyMap<string, PictureUploadState>>(() => new Map());
  const progress = createStore<{ state: PictureProgress }>(() => ({ state: 'none' }));
  const arrivals = createArrivals(showProgress);
  const permits = createPermits(TAKEN_UP_AT_ONCE);
  /** Copies of pictures that another board has not uploaded yet. */
  let elsewhere: readonly UploadElsewhere[] = [];
  let lookingElsewhere: ReturnType<typeof setTimeout> | undefined;
  let isClosed = false;
  let isFinishing = false;

  /** One picture may be on its way twice; what is going well is shown. */
  function show(): void {
    const shown = new Map<string, PictureUploadState>();
    const own = [...uploads.values()].filter(({ operationId }) => operationId);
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

  /** Of what can be seen: a deleted picture is no work that waits. */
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
    // Before the call: a result may come sooner than its answer.
    const upload: Upload = {
      transferId,
      nodeId: node.id,
      operationId: '',
      assetId: '',
      state: 'uploading',
      isPlaced: false,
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

  /** The outbox holds so many at a time. With a network places become free; without one, waiting would be endless. */
  async function startWhenFree<Answer>(start: () => Promise<Answer>): Promise<Answer> {
    while (!isClosed) {
      try {
        return await start();
      } catch (error) {
        const isFull = BACKPRESSURE.includes(codeOf(error) ?? messageOf(error));
        const isMoving = [...uploads.values()].some(({ operationId, state }) => operationId && state !== 'waiting');
        if (!isFull || !isMoving) throw error;
        await wait(FULL_WAIT_MS);
      }
    }
    throw codedError('board_closed');
  }

  function takeResult(result: UploadResult): void {
    const upload = uploads.get(result.transferId);
    if (!upload || (upload.operationId && upload.operationId !== result.operationId)) return;
    if (result.status === 'succeeded') takeSuccess(upload, result.assetId);
    else {
      upload.state = failureState(result.errorCode);
      show();
    }
  }

  function takeSuccess(upload: Upload, assetId: string): void {
    upload.state = 'stored';
    show();
    // The same picture twice at once: the second was refused while the first was on its way.
    for (const twin of uploads.values()) {
      if (twin.assetId === assetId && twin.state === 'failed') void goOn(twin, calls.retry);
    }
    void finish();
  }

  /** What this window was told while the board was closed is in the answer alone. */
  function takeAnswer(upload: Upload, { terminal }: UploadAnswer): void {
    if (terminal && upload.state === 'uploading') takeSuccess(upload, upload.assetId);
  }

  /** Lets the outbox go of what the server has, picture and board. */
  async function finish(): Promise<void> {
    if (isFinishing) return;
    isFinishing = true;
    const tried = new Set<Upload>();
    for (let next = nextFinished(tried); next; next = nextFinished(tried)) {
      tried.add(next);
      // With the next save, or when the board is opened again, it is told once more.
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
      (upload) => upload.operationId && upload.state === 'stored' && !tried.has(upload) && isShown(upload),
    );
  }

  /** By its node, or by a copy of it. */
  function isShown({ nodeId, assetId }: Pick<Upload, 'nodeId' | 'assetId'>): boolean {
    const { nodes } = board.store.getState().content;
    return nodes.some(({ id, data }) => id === nodeId || data.assetId === assetId);
  }

  async function notePlaced(): Promise<void> {
    const fresh = [...uploads.values()].filter((upload) => upload.operationId && !upload.isPlaced && isShown(upload));
    if (!fresh.length) return;
    for (const upload of fresh) upload.isPlaced = true;
    if (await saveLocally()) placed.note(fresh.map(({ operationId }) => operationId));
  }

  async function goOn(upload: Upload, call: typeof calls.retry): Promise<void> {
    upload.state = 'uploading';
    show();
    try {
      takeAnswer(upload, await permits.run(() => call(upload)));
    } catch (error) {
      const code = messageOf(error);
      console.warn('[board] a picture could not be uploaded again:', code);
      // The program went on with it by itself, and has told so or will.
      if (code === 'asset_local_first_retry_invalid') {
        const answer = await calls.resume(upload).catch(() => null);
        if (answer) takeAnswer(upload, answer);
        return;
      }
      if (upload.state === 'uploading') upload.state = failureState(code);
      show();
    }
  }

  /** What an earlier window left: put back, followed to its end, or let go of. */
  async function followUp(): Promise<void> {
    const { records, elsewhere } = await calls.list();
    if (isClosed) return;
    takeElsewhere(elsewhere);
    const kept = placed.all();
    const left = records.filter(({ transferId }) => !uploads.has(transferId));
    const isPlaced = ({ operationId }: UploadRecord) => kept.has(operationId);
    const isOnBoard = (record: UploadRecord) => (isPlaced(record) ? isShown(record) : isNodeThere(record.nodeId));
    const following = left.filter(isOnBoard).map(follow);
    const missing = left.filter((record) => !isOnBoard(record));
    following.push(...missing.filter(isPlaced).map((record) => permits.run(() => letGo(record))));
    const lost = missing.filter((record) => !isPlaced(record));
    const areHere = await Promise.all(lost.map((record) => permits.run(() => isStillHere(record))));
    const back = lost.filter((_, index) => areHere[index]);
    if (!isClosed && back.length) {
      const nodes = back.map((record) => buildRecoveredImageNode(record, record));
      if (board.edit([{ type: 'nodes.add', nodes }], 'none').ok) following.push(...back.map(follow));
    }
    await Promise.all(following);
  }

  /** Looks again as long as there is something to see: no result of theirs comes here. */
  function takeElsewhere(others: typeof elsewhere): void {
    const onBoard = shownAssets();
    const own = new Set([...uploads.values()].map(({ operationId }) => operationId));
    elsewhere = others.filter(({ assetId, operationId }) => onBoard.has(assetId) && !own.has(operationId));
    show();
    clearTimeout(lookingElsewhere);
    if (elsewhere.length && !isClosed) lookingElsewhere = setTimeout(lookElsewhere, LOOK_ELSEWHERE_MS);
  }

  async function lookElsewhere(): Promise<void> {
    const listed = await calls.list().catch(() => null); // The next look may be answered.
    if (!isClosed) takeElsewhere(listed?.elsewhere ?? elsewhere);
  }

  /**
   * The picture was deleted, here or elsewhere, in a window whose steps of undo are gone. What is not uploaded yet goes on:
   * a copy may stand on another board.
   */
  async function letGo(record: UploadRecord): Promise<void> {
    const { state, errorCode, operationId } = record;
    const isEnded = state === 'succeeded_unacked' || (state === 'failed' && failureState(errorCode) === 'failed');
    if (!isEnded && !calls.removesUnfinished) return;
    try {
      await calls.remove(record);
      // Not after a failure: the next window would take the picture for a lost one and put it back.
      placed.forget(operationId);
    } catch (error) {
      console.warn('[board] picture not removed:', messageOf(error));
    }
  }

  /** The computer may have died before the picture itself was on its disk, and so before anybody saw it on the board. */
  async function isStillHere(record: UploadRecord): Promise<boolean> {
    try {
      await calls.resume(record);
      return true;
    } catch (error) {
      if (messageOf(error) === FILE_MISSING) await calls.remove(record).catch(() => {});
      return false;
    }
  }

  async function follow({ transferId, operationId, nodeId, assetId, state, errorCode }: UploadRecord) {
    const upload: Upload = { transferId, operationId, nodeId, assetId, state: 'uploading', isPlaced: false };
    uploads.set(transferId, upload);
    upload.state = stateOf({ state, errorCode });
    if (upload.state === 'uploading') return goOn(upload, calls.resume);
    show();
    if (upload.state === 'waiting') await goOn(upload, calls.retry);
  }

  function isNodeThere(nodeId: string): boolean {
    return board.store.getState().content.nodes.some(({ id }) => id === nodeId);
  }

  function retryWaiting(): void {
    for (const upload of uploads.values()) if (upload.state === 'waiting') void goOn(upload, calls.retry);
  }

  /** A pasted picture may be one that its own board has not uploaded yet. */
  async function lookAtCopies(before: BoardContent['nodes']): Promise<void> {
    const [old, own] = [new Set(before), new Set([...uploads.values()].map(({ assetId }) => assetId))];
    const { nodes } = board.store.getState().content;
    const isCopy = (node: BoardNode) => !old.has(node) && node.data.assetId && !own.has(String(node.data.assetId));
    if (nodes.some(isCopy)) await lookElsewhere();
  }

  const releases = [
    calls.onResult(takeResult),
    saving.subscribe(({ status }) => {
      if (status !== 'saved') return;
      // So there is a network again.
      retryWaiting();
      void finish();
    }),
    board.store.subscribe(({ content }, before) => {
      if (content.nodes === before.content.nodes) return;
      void notePlaced();
      showProgress();
      if (content.nodes.length > before.content.nodes.length) void lookAtCopies(before.content.nodes);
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
          if (upload.assetId === assetId && upload.state !== 'uploading' && upload.state !== 'stored') {
            void goOn(upload, calls.retry);
          }
        }
        const copied = elsewhere.filter((record) => record.assetId === assetId && stateOf(record) !== 'uploading');
        void Promise.allSettled(copied.map((record: UploadName) => calls.retry(record))).then(lookElsewhere);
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
    /** Resolves when everything that earlier windows left is in good hands. */
    following,
    /** The program goes on with what is on its way; the next window takes it up again. */
    close(): void {
      isClosed = true;
      clearTimeout(lookingElsewhere);
      for (const release of releases) release();
      globalThis.removeEventListener?.('online', retryWaiting);
    },
  };
}

function stateOf({ state, errorCode }: Pick<UploadRecord, 'state' | 'errorCode'>): PictureUploadState {
  return state === 'failed' ? failureState(errorCode) : 'uploading';
}

/** Without a network the program tries again by itself. */
function failureState(code: string | null): 'waiting' | 'failed' {
  return code === 'asset_local_first_remote_uncertain' ? 'waiting' : 'failed';
}
