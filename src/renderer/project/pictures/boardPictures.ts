/**
 * Uploads the images that were added to an open board, until the server has both the image and the board with its node.
 * Unfinished uploads continue the next time the board is opened, also after a crash.
 */

import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../../../shared/async/pause.ts';
import type { BoardContent, BoardNode } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId } from '../../../shared/ids.ts';
import type { BoardAssets, PictureUploadState } from '../../board/assets/boardAssets.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import { delayCopiesDuring } from '../files/runningImports.ts';
import type { SavingState } from '../saving/privateBody.ts';
import { accountAssets } from './accountAssets.ts';
import { createArrivals } from './arrivals.ts';
import { createDeletedPictures } from './deletedPictures.ts';
import { createEarlierUploads } from './earlierUploads.ts';
import { createLocalFirstUploadClient } from './localFirstUploads.ts';
import { createPictureUploads, STATES_BY_WEIGHT, type Upload } from './pictureUploads.ts';
import { createPlacedPictures, type PlacedPictures } from './placedPictures.ts';
import { prepareImage } from './prepareImage.ts';
import type { PictureUploadClient } from './uploadClient.ts';
import { createUploadNodes } from './uploadNodes.ts';

export interface BoardPicturesOptions {
  place: { userId: string; canvasId: BoardId };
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

const BACKPRESSURE = [
  'asset_local_first_backpressure',
  'asset_local_first_outbox_backpressure',
  'team_asset_upload_v2_store_backpressure',
  'team_pending_image_journal_backpressure',
  'team_pending_image_journal_budget_exceeded',
];
/** The upload queue no longer has this upload, because the server has had the image for a long time. */
const FORGOTTEN = 'asset_local_first_operation_not_found';
const FULL_WAIT_MS = 1_000;
/** The images of other boards can take all places, and this window doesn't know their progress. */
const MOST_FULL_WAITS = 60;

export function createBoardPictures(options: BoardPicturesOptions) {
  const { place, board, saving, saveLocally, invoke = invokeMain, onEvent = onMainEvent } = options;
  const { stored = accountAssets, placed = createPlacedPictures(), wait = pause } = options;
  const calls = options.uploads ?? createLocalFirstUploadClient({ invoke, onEvent }, place);
  const progress = createStore<{ state: PictureProgress }>(() => ({ state: 'none' }));
  const arrivals = createArrivals(showProgress);
  const nodes = createUploadNodes(board);
  let isClosed = false;
  let isFinishing = false;
  const uploads = createPictureUploads({
    calls,
    onChange: showProgress,
    onStored() {
      followDeletions();
      void finish();
    },
  });
  const shared = { board, calls, uploads, nodes, placed, isClosed: () => isClosed };
  const followDeletions = createDeletedPictures({ ...shared, saveLocally, onReturn: () => void notePlaced() });
  const earlier = createEarlierUploads({ ...shared, canvasId: place.canvasId });

  /** Counts only images that are on the board: the user need not wait for deleted ones. */
  function showProgress(): void {
    const all = [...uploads.store.getState()];
    const onBoard = all.length ? nodes.assetIds() : new Set();
    const states = new Set(all.flatMap(([assetId, state]) => (onBoard.has(assetId) ? state : [])));
    const state = arrivals.isEmpty() ? (STATES_BY_WEIGHT.find((each) => states.has(each)) ?? 'none') : 'arriving';
    if (state !== progress.getState().state) progress.setState({ state });
  }

  const saveImage: BoardAssets['saveImage'] = async (image, node) => {
    const upload = uploads.add(node.id);
    try {
      const { operationId, assetId, mimeType } = await startWhenFree(() => calls.start(upload.transferId, image, node));
      Object.assign(upload, { operationId, assetId });
      uploads.show();
      return { assetId, mimeType };
    } catch (error) {
      uploads.remove(upload);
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
        waits = uploads.all().some(makesRoom) ? 0 : waits + 1;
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
    return upload.state === 'uploading' || (upload.state === 'stored' && nodes.isShown(upload));
  }

  /** Removes uploads from the queue when the server has both the image and the board. */
  async function finish(): Promise<void> {
    if (isFinishing) return;
    isFinishing = true;
    const tried = new Set<Upload>();
    for (let next = nextFinished(tried); next; next = nextFinished(tried)) {
      const upload = next;
      tried.add(upload);
      // If it fails, it is repeated after the next save, or when the board is opened again.
      await calls
        .acknowledgeLocalFirstUpload(upload)
        .catch((error) => {
          if (messageOf(error) !== FORGOTTEN) throw error;
        })
        .then(() => {
          uploads.remove(upload);
          placed.forget(upload.operationId);
        })
        .catch((error) => console.warn('[board] a stored picture is confirmed later:', messageOf(error)));
    }
    isFinishing = false;
  }

  function nextFinished(tried: ReadonlySet<Upload>): Upload | undefined {
    if (isClosed || saving.getState().status !== 'saved') return undefined;
    return uploads
      .all()
      .find(
        (upload) =>
          upload.operationId &&
          upload.state === 'stored' &&
          !upload.isCancelled &&
          !tried.has(upload) &&
          nodes.isShown(upload) &&
          (!calls.removesUnfinished || nodes.isNeeded(upload)),
      );
  }

  async function notePlaced(): Promise<void> {
    for (const upload of uploads.all()) upload.isPlaced ||= upload.operationId !== '' && nodes.isShown(upload);
    const fresh = uploads.all().filter((upload) => upload.isPlaced && !upload.isNoted);
    if (!fresh.length) return;
    // While many images arrive, the board often changes during the save. Then the next change tries again, also for images
    // that were deleted in the meantime. Otherwise, they would be restored when the board is opened again.
    if (await saveLocally()) {
      for (const upload of fresh) upload.isNoted = true;
      // Uploads that were confirmed during the save would never be forgotten.
      const unconfirmed = fresh.filter(({ transferId }) => uploads.has(transferId));
      placed.note(
        unconfirmed.map(({ operationId }) => operationId),
        place.canvasId,
      );
    }
    followDeletions();
  }

  /** A new image may still be uploading from the board where it was copied, or its upload has ended with that board. */
  async function findCopiedUploads(before: BoardContent['nodes']): Promise<void> {
    const [old, own] = [new Set(before), new Set(uploads.all().map(({ assetId }) => assetId))];
    const isCopy = (node: BoardNode) => !old.has(node) && node.data.assetId && !own.has(String(node.data.assetId));
    if (board.store.getState().content.nodes.some(isCopy)) await earlier.poll();
  }

  const releases = [
    calls.onResult(uploads.takeResult),
    saving.subscribe(({ status }) => {
      if (status !== 'saved') return;
      // A successful save means that the connection is back.
      uploads.retryWaiting();
      void notePlaced();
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
  globalThis.addEventListener?.('online', uploads.retryWaiting);
  const following = earlier
    .followUp()
    .then(notePlaced)
    .then(finish)
    .catch((error) => console.warn('[board] pictures of earlier windows wait:', messageOf(error)));

  const assets: BoardAssets = {
    ...stored,
    saveImage,
    uploads: {
      store: uploads.store,
      retry(assetId) {
        const failedElsewhere = uploads.retry(assetId, nodes.isNeeded);
        void Promise.allSettled(failedElsewhere.map((upload) => calls.retry(upload))).then(earlier.poll);
      },
    },
    bringIn: (work) => delayCopiesDuring(board.boardId, arrivals.bringIn(work)),
    arrived: arrivals.arrived,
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
      earlier.close();
      uploads.close();
      for (const release of releases) release();
      globalThis.removeEventListener?.('online', uploads.retryWaiting);
    },
  };
}
