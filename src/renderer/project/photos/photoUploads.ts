/**
 * Sends photos and videos from the phone layout to a board. On a private board, photos wait at the server until the
 * board is opened somewhere, because only that window may save it. On a shared board, everything is added at once.
 */

import { createStore } from 'zustand/vanilla';
import { imageTypeOf } from '../../../shared/assets/imageSignatures.ts';
import { createPermits } from '../../../shared/async/permits.ts';
import type { BoardContent, Size } from '../../../shared/board/model.ts';
import { PHOTO_CARD_ID_PREFIX, photoCardSize } from '../../../shared/board/nodes/boardPhotoDrop.ts';
import { primaryBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { cutText } from '../../../shared/records/texts.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import { preparePictures, readPictures } from '../../board/clipboard/importPictures.ts';
import { captureAccountScope, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { commonFailureOf } from '../../platform/errors/commonFailures.ts';
import { prepareImage } from '../pictures/prepareImage.ts';
import type { BoardSession } from '../session/boardSession.ts';
import { addVideoToBoard, isVideoFile, videoFileName } from './phoneVideos.ts';
import { photoDateOf } from './photoDate.ts';
import { photoDropEdits } from './photoDropEdits.ts';
import { type UnsentPhoto, type UnsentPhotos, unsentPhotos } from './unsentPhotos.ts';

export interface PhotoTarget {
  boardId: ProjectId;
  canvasId: BoardId;
}

/** If `canvasId` is null, the photos go to the first board of the project. */
export interface PhotoDestination {
  boardId: ProjectId;
  canvasId: BoardId | null;
}

export interface PhotoUpload extends PhotoDestination {
  id: string;
  fileName: string;
  state: 'uploading' | 'sent' | 'failed';
  /** Why it failed. */
  errorCode?: string;
}

export interface PhotoUploadOptions {
  /** Opens boards whose edits go straight to the server, and returns null for the others. */
  openLiveBoard: (target: PhotoTarget) => Promise<{ session: BoardSession; close: () => Promise<void> } | null>;
  /** This can take long on a slow connection, so the photos are stored on this computer before. */
  findFirstCanvas?: (boardId: ProjectId) => Promise<BoardId>;
  invoke?: InvokeMain;
  unsent?: UnsentPhotos;
}

/** The error codes for a project that is in the trash or was deleted, or to which the user has lost access. */
export const PROJECT_GONE: readonly unknown[] = ['board_not_found', 'photo_board_gone'];
/** A phone photo takes tens of megabytes once it is decoded. */
const UPLOADS_AT_ONCE = 2;
/** The next start sends photos and videos again that failed for one of these reasons. */
const TEMPORARY_FAILURES: readonly string[] = [
  // An earlier upload was interrupted and still has to expire on the server.
  'asset_upload_server_recovery_pending',
  // The main process has crashed.
  'bridge_closed',
  'photo_board_unreachable',
  // After a restart, no other board of the project is open, so a video can then be sent.
  'photo_board_in_use',
];

/**
 * The connection was lost during the upload, or the user signed out and continues later. Each step of an upload has its own
 * codes for that.
 */
const INTERRUPTION = /(_uncertain|account_changed)$/;

function isTemporary(code: string): boolean {
  // A project that is in the trash can be restored.
  if (PROJECT_GONE.includes(code)) return true;
  return TEMPORARY_FAILURES.includes(code) || INTERRUPTION.test(code) || commonFailureOf(code) !== null;
}

export function createPhotoUploads({
  openLiveBoard,
  findFirstCanvas = async (boardId) => primaryBoardCanvasId(boardId),
  invoke = invokeMain,
  unsent = unsentPhotos,
}: PhotoUploadOptions) {
  const store = createStore<{ items: readonly PhotoUpload[] }>(() => ({ items: [] }));
  const permits = createPermits(UPLOADS_AT_ONCE);
  /** Kept until they are sent, so that failed ones can be sent again. */
  const files = new Map<string, File>();
  /** For each photo that is stored on this computer, the function that deletes it. */
  const stored = new Map<string, () => void>();

  function update(id: string, change: Partial<PhotoUpload>): void {
    store.setState(({ items }) => ({ items: items.map((item) => (item.id === id ? { ...item, ...change } : item)) }));
  }

  function noteStored(userId: string, id: string, writing: Promise<unknown>): void {
    const written = writing.catch((error) =>
      console.warn('[photos] an unsent photo was not stored:', messageOf(error)),
    );
    const remove = () => unsent.remove(userId, id);
    // If this fails, the photo is sent again with the same id, and boards add it only once.
    stored.set(id, () => void written.then(remove).catch(() => {}));
  }

  /** Otherwise, photos that the user has chosen again after a failure would be sent twice. */
  function forgetEarlierAttempts(chosen: readonly File[]): void {
    const isChosenAgain = ({ id, state }: PhotoUpload) => {
      const failed = state === 'failed' && files.get(id);
      return failed && chosen.some((file) => isSameFile(file, failed));
    };
    const { items } = store.getState();
    for (const { id } of items.filter(isChosenAgain)) stored.get(id)?.();
    store.setState({ items: items.filter((item) => !isChosenAgain(item)) });
  }

  async function send(destination: PhotoDestination, chosen: readonly File[]): Promise<readonly PhotoUpload[]> {
    const { userId } = captureAccountScope();
    const { boardId, canvasId } = destination;
    forgetEarlierAttempts(chosen);
    const added = chosen.map((file, index): PhotoUpload => {
      const id = crypto.randomUUID();
      files.set(id, file);
      const fileName = isVideoFile(file) ? videoFileName(file.type, index + 1) : file.name;
      if (userId) noteStored(userId, id, unsent.write(userId, { boardId, canvasId, id, fileName, file }));
      return { boardId, canvasId, id, fileName, state: 'uploading' };
    });
    store.setState(({ items }) => ({ items: [...items, ...added] }));
    return upload(destination, added);
  }

  /** Returns the uploads with their final state. */
  async function upload(
    destination: PhotoDestination,
    uploads: readonly PhotoUpload[],
  ): Promise<readonly PhotoUpload[]> {
    const ids = new Set(uploads.map(({ id }) => id));
    const work = sendAll(destination, uploads);
    const release = windowClose.holdWork({ freeze() {}, thaw() {}, drain: () => work });
    await work.finally(release);
    return store.getState().items.filter(({ id }) => ids.has(id));
  }

  async function sendAll({ boardId, canvasId }: PhotoDestination, uploads: readonly PhotoUpload[]): Promise<void> {
    const findCanvas = () => findFirstCanvas(boardId).catch(() => primaryBoardCanvasId(boardId));
    const target: PhotoTarget = { boardId, canvasId: canvasId ?? (await findCanvas()) };
    const live = await openLiveBoard(target).catch((error) => ({ failure: error }));
    const finish = (id: string) => {
      files.delete(id);
      stored.get(id)?.();
      update(id, { state: 'sent', canvasId: target.canvasId });
    };
    const fail = (id: string, errorCode: string) => {
      console.warn('[photos] a photo could not be sent:', errorCode);
      // Other failures would be the same at the next start.
      if (!isTemporary(errorCode)) stored.get(id)?.();
      update(id, { state: 'failed', errorCode });
    };
    /** The images of the photos that were added to an open board, by the id of the photo. */
    const onBoard = new Map<string, string>();
    const sendOne = async ({ id, fileName }: PhotoUpload) => {
      try {
        const file = files.get(id);
        if (live && 'failure' in live) throw live.failure;
        if (!file) throw codedError('photo_file_missing');
        if (isVideoFile(file)) {
          // The server keeps only photos for later.
          if (!live) throw codedError('photo_board_in_use');
          await addVideoToBoard(live.session, { id, file, fileName }, invoke);
        } else {
          const photo = { id, ...(await readPhotoFile(file)) };
          if (live) return void onBoard.set(id, await addToBoard(live.session, photo));
          await storeOnServer(target, photo, invoke);
        }
        finish(id);
      } catch (error) {
        fail(id, codeOf(error) ?? messageOf(error));
      }
    };
    const sendEach = () => Promise.all(uploads.map((item) => permits.run(() => sendOne(item))));
    if (!live || !('close' in live)) return void (await sendEach());
    // Otherwise, closing the window would freeze the board between two photos.
    await finishOnBoard(live.session, sendEach);
    // A board with unsaved images stays open and saves them later.
    await live.close().catch((error) => console.warn('[photos] the board was not closed:', messageOf(error)));
    const left = live.session.assets.uploads?.store.getState();
    for (const [id, assetId] of onBoard) {
      const state = left?.get(assetId);
      // The photo is on the board, but nobody else sees it.
      if (state === 'teamFull') fail(id, 'team_storage_quota_exceeded');
      else if (state === 'failed') fail(id, 'photo_upload_refused');
      else finish(id);
    }
  }

  return {
    store,
    send,
    /**
     * Returns the photos that earlier runs of the program could not send. They count as failed until they are retried.
     * Leaves out those whose project takes none now, because every start would report them as failed. They stay on this
     * computer: a project that is in the trash can be restored.
     */
    async findUnsent(isSendable: (photo: UnsentPhoto) => boolean): Promise<readonly PhotoUpload[]> {
      const { userId } = captureAccountScope();
      const left = userId ? (await unsent.list(userId)).filter(({ id }) => !stored.has(id)) : [];
      const sendable = left.filter(isSendable);
      const found = sendable.map(({ file, ...photo }): PhotoUpload => {
        files.set(photo.id, file);
        noteStored(userId ?? '', photo.id, Promise.resolve());
        return { ...photo, state: 'failed' };
      });
      store.setState(({ items }) => ({ items: [...items, ...found] }));
      return found;
    },
    async retry(ids: readonly string[]): Promise<readonly PhotoUpload[]> {
      const failed = store.getState().items.filter(({ id, state }) => ids.includes(id) && state === 'failed');
      for (const { id } of failed) update(id, { state: 'uploading' });
      const [first] = failed;
      return first ? upload(first, failed) : [];
    },
  };
}

const isSameFile = (one: File, other: File) =>
  one.name === other.name && one.size === other.size && one.lastModified === other.lastModified;

interface ReadPhoto {
  image: Blob;
  natural: Size;
  fileName: string;
  photoDate: string;
}

type NamedPhoto = ReadPhoto & { id: string };

/** Makes photos that are too large smaller, and converts those that boards cannot show. */
async function readPhotoFile(file: File): Promise<ReadPhoto> {
  const assets: Pick<BoardAssets, 'prepareImage'> = { prepareImage };
  const [photoDate, read] = await Promise.all([photoDateOf(file), readPictures([file])]);
  const picture = read.pictures[0] ?? (await preparePictures(assets, read.others)).pictures[0];
  if (!picture || !photoDate) throw codedError('photo_unreadable');
  return { ...picture, photoDate };
}

/** Returns the id of the stored image. */
async function addToBoard(
  session: BoardSession,
  { id, image, natural, fileName, photoDate }: NamedPhoto,
): Promise<string> {
  const place = { id: PHOTO_CARD_ID_PREFIX + id, x: 0, y: 0, ...photoCardSize(natural.width, natural.height) };
  const saved = await session.assets.saveImage(image, place);
  const photo = { id, photoDate, fileName, ...natural, ...saved };
  const { nodes }: BoardContent = session.board.store.getState().content;
  const result = session.board.edit(photoDropEdits(nodes, [photo]), 'none');
  if (!result.ok) throw codedError(result.reason);
  return saved.assetId;
}

async function storeOnServer(
  { boardId, canvasId }: PhotoTarget,
  { id, image, natural, fileName, photoDate }: NamedPhoto,
  invoke: InvokeMain,
): Promise<void> {
  const expectedUserId = captureAccountScope().userId ?? '';
  const bytes = new Uint8Array(await image.arrayBuffer());
  const { assetId, mimeType } = await invoke('asset:save', {
    expectedUserId,
    base64Data: bytes.toBase64(),
    mimeType: imageTypeOf(bytes, image.type),
    storageFormatRole: 'import',
    includeRemoteMetadata: true,
  });
  const photo = { id, assetId, mimeType, ...natural, fileName: cutText(fileName, 200), photoDate };
  const answer = await invoke('pages:mobile-photo-send', { boardId, canvasId, expectedUserId, photo });
  if (!answer.success) throw codedError(answer.error);
}
