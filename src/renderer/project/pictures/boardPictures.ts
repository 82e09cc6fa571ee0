/**
 * The pictures that came to one open board, until the account's store has them and the server has the board with them.
 * Whatever was dropped is followed up the next time the board is opened, also after a crash.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type {
  AssetLocalFirstResult,
  AssetLocalFirstStartResult,
  LocalFirstRecord,
} from '../../../shared/channels/assetLocalFirst.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets, PictureUploadState } from '../../board/assets/boardAssets.ts';
import { newPicture } from '../../board/nodes/picture/newPicture.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import type { SavingState } from '../saving/privateBody.ts';
import { accountAssets } from './accountAssets.ts';
import { createLocalFirstUploads } from './localFirstUploads.ts';
import { createPlacedPictures, type PlacedPictures } from './placedPictures.ts';

export interface BoardPicturesOptions {
  place: { userId: string; canvasId: string };
  board: OpenBoard;
  saving: StoreApi<SavingState>;
  /** Keeps the board on this computer now; true when it is safe there. */
  keepHere: () => Promise<boolean>;
  placed?: PlacedPictures;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  wait?: (ms: number) => Promise<void>;
}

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
const FULL_WAIT_MS = 1_000;
const STATES_BY_WEIGHT = ['uploading', 'waiting', 'failed'] as const;

export type BoardPictures = ReturnType<typeof createBoardPictures>;

export function createBoardPictures(options: BoardPicturesOptions) {
  const { place, board, saving, keepHere, invoke = invokeMain, onEvent = onMainEvent } = options;
  const { placed = createPlacedPictures(), wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms)) } = options;
  const calls = createLocalFirstUploads(invoke, place);
  const uploads = new Map<string, Upload>();
  const store = createStore<ReadonlyMap<string, PictureUploadState>>(() => new Map());
  let isClosed = false;
  let isFinishing = false;

  /** One picture may be on its way twice; what is going well is shown. */
  function show(): void {
    const shown = new Map<string, PictureUploadState>();
    const all = [...uploads.values()].filter(({ operationId }) => operationId);
    for (const state of STATES_BY_WEIGHT) {
      for (const { assetId } of all.filter((upload) => upload.state === state)) {
        const isStored = all.some((other) => other.assetId === assetId && other.state === 'stored');
        if (!isStored && !shown.has(assetId)) shown.set(assetId, state);
      }
    }
    store.setState(shown, true);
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
      ...{ transferId, nodeId: node.id, operationId: '', assetId: '', state: 'uploading', isPlaced: false },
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

  function takeResult(result: AssetLocalFirstResult): void {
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
  function takeAnswer(upload: Upload, { terminal }: AssetLocalFirstStartResult): void {
    if (terminal && upload.state === 'uploading') takeSuccess(upload, terminal.assetId);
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
        .commit(next)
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
    if (await keepHere()) placed.note(fresh.map(({ operationId }) => operationId));
  }

  async function goOn(upload: Upload, call: typeof calls.retry): Promise<void> {
    upload.state = 'uploading';
    show();
    try {
      takeAnswer(upload, await call(upload));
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
    const back: LocalFirstRecord[] = [];
    for (const record of await calls.list()) {
      if (isClosed) return;
      if (uploads.has(record.transferId)) continue;
      const isPlaced = placed.has(record.operationId);
      if (isPlaced ? isShown(record) : isNodeThere(record.nodeId)) await follow(record);
      else if (isPlaced) await letGo(record);
      else if (await isStillHere(record)) back.push(record);
    }
    if (isClosed || !back.length) return;
    const nodes = back.map(({ nodeId: id, geometry, assetId, mimeType }) =>
      newPicture({ id, rect: geometry, saved: { assetId, mimeType }, natural: geometry }),
    );
    if (board.edit([{ type: 'nodes.add', nodes }], 'none').ok) for (const record of back) await follow(record);
  }

  /**
   * The picture was deleted, here or elsewhere, in a window whose steps of undo are gone. What is not uploaded yet goes on:
   * a copy may stand on another board.
   */
  async function letGo(record: LocalFirstRecord): Promise<void> {
    const { state, errorCode, operationId } = record;
    const isEnded = state === 'succeeded_unacked' || (state === 'failed' && failureState(errorCode) === 'failed');
    if (!isEnded) return;
    await calls.remove(record).catch((error) => console.warn('[board] picture not removed:', messageOf(error)));
    placed.forget(operationId);
  }

  /** The computer may have died before the picture itself was on its disk, and so before anybody saw it on the board. */
  async function isStillHere(record: LocalFirstRecord): Promise<boolean> {
    try {
      await calls.resume(record);
      return true;
    } catch (error) {
      if (messageOf(error) === FILE_MISSING) await calls.remove(record).catch(() => {});
      return false;
    }
  }

  async function follow({ transferId, operationId, nodeId, assetId, state, errorCode }: LocalFirstRecord) {
    const upload: Upload = { transferId, operationId, nodeId, assetId, state: 'uploading', isPlaced: false };
    uploads.set(transferId, upload);
    if (state !== 'failed') return goOn(upload, calls.resume);
    upload.state = failureState(errorCode);
    show();
    if (upload.state === 'waiting') await goOn(upload, calls.retry);
  }

  function isNodeThere(nodeId: string): boolean {
    return board.store.getState().content.nodes.some(({ id }) => id === nodeId);
  }

  function retryWaiting(): void {
    for (const upload of uploads.values()) if (upload.state === 'waiting') void goOn(upload, calls.retry);
  }

  const releases = [
    onEvent('asset:local-first-result', (_event, result) => takeResult(result)),
    saving.subscribe(({ status }) => {
      if (status !== 'saved') return;
      // So there is a network again.
      retryWaiting();
      void finish();
    }),
    board.store.subscribe(({ content }, before) => {
      if (content.nodes !== before.content.nodes) void notePlaced();
    }),
  ];
  globalThis.addEventListener?.('online', retryWaiting);
  const following = followUp()
    .then(notePlaced)
    .then(finish)
    .catch((error) => console.warn('[board] pictures of earlier windows wait:', messageOf(error)));

  const assets: BoardAssets = {
    ...accountAssets,
    saveImage,
    uploads: {
      store,
      retry(assetId) {
        for (const upload of uploads.values()) {
          if (upload.assetId === assetId && upload.state !== 'uploading' && upload.state !== 'stored') {
            void goOn(upload, calls.retry);
          }
        }
      },
    },
    async prepareImage(image, mode) {
      const answer = await invoke('asset:prepare-import-image', { bytes: await image.arrayBuffer(), mode });
      return answer.ok ? new Blob([Uint8Array.from(answer.bytes)], { type: answer.mimeType }) : null;
    },
    async fetchImage(url) {
      const { assetId } = await invoke('asset:copy-external-image', { expectedUserId: place.userId, url });
      const loaded = await invoke('asset:load', { assetId });
      if (!('dataUrl' in loaded)) throw codedError('remote_unavailable');
      return (await fetch(loaded.dataUrl)).blob();
    },
  };

  return {
    assets,
    /** Resolves when everything that earlier windows left is in good hands. */
    following,
    /** The program goes on with what is on its way; the next window takes it up again. */
    close(): void {
      isClosed = true;
      for (const release of releases) release();
      globalThis.removeEventListener?.('online', retryWaiting);
    },
  };
}

/** Without a network the program tries again by itself. */
function failureState(code: string | null): 'waiting' | 'failed' {
  return code === 'asset_local_first_remote_uncertain' ? 'waiting' : 'failed';
}
