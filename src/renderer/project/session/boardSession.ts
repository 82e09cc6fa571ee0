/** One board that is open in this window, with everything that keeps its edits safe. */

import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../../../shared/async/pause.ts';
import { type RowEdits, withRowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { withWrittenTexts } from '../../../shared/board/collaboration/editedDeletions.ts';
import type { BoardBackEnd, BoardContent } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import type { BoardPeople } from '../../board/people/people.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard, type OpenBoard } from '../../board/store/openBoard.ts';
import type { HeldWork } from '../../platform/closing/index.ts';
import { createBoardDocumentUploads } from '../files/boardDocumentUploads.ts';
import { createBoardAssets, type StoredAssets } from '../pictures/accountAssets.ts';
import { createBoardPictures, type PictureProgress } from '../pictures/boardPictures.ts';
import { createRecentPictures } from '../pictures/recentPictures.ts';
import type { PictureUploadClient } from '../pictures/uploadClient.ts';
import { createPrivateBody, type PrivateBodyOptions, type SavingState } from '../saving/privateBody.ts';
import type { Opening } from './opening.ts';

export interface BoardSession {
  readonly boardId: ProjectId;
  readonly canvasId: BoardId;
  /** The last known name, also if the project is no longer in the list. */
  projectName(): string;
  /** What the canvas shows and edits. */
  readonly board: OpenBoard;
  /** Loads the board's pictures and saves new ones. */
  readonly assets: BoardAssets;
  readonly saving: StoreApi<SavingState>;
  /** The board can be saved while its pictures are still being uploaded. */
  readonly pictures: StoreApi<{ state: PictureProgress }>;
  /** Why the board is read-only. */
  readonly viewOnly: 'shared' | 'newer-format' | null;
  /** Chooses between this window's version and the one that somebody else saved. */
  resolveConflict(choice: 'mine' | 'theirs'): Promise<void>;
  /** Returns null if the server has all edits. */
  unsyncedEdits(): RowEdits | null;
  /** Returns false if the unsynced edits could not be saved on this computer. */
  saveLocally(): Promise<boolean>;
  /** Saves now instead of waiting for the next attempt. */
  saveNow(): Promise<void>;
  /** Call it when the row has changed on the server. Shows the new content, or retries a save. */
  followRow(): Promise<void>;
  /** Call it before an edit that the user didn't make on the board: based on an old version, it would cause a conflict. */
  loadLatest(): Promise<void>;
  readonly work: HeldWork;
  /** The other people on a shared board. */
  readonly people: BoardPeople | null;
  /**
   * Call it when a page shows the board or needs the latest edits of others, and the returned function when that ends: boards
   * that nobody needs disconnect.
   */
  show(): () => void;
  /** Replaces the storage of the open board and passes on unsynced edits. Users can go on editing. */
  moveTo(next: BoardStorage): Promise<void>;
  /** Merges edits that are based on an earlier version of the board. */
  takeEdits(edits: RowEdits): void;
  /** Closes without saving. Unsynced edits stay on this computer. */
  end(): void;
}

/** Saves the content of an open board. */
export interface WorkBody {
  readonly state: StoreApi<SavingState>;
  saveLocally(): Promise<unknown>;
  /** True if a crash would lose nothing. */
  isSavedLocally(): boolean;
  save(): Promise<void>;
  resolveConflict: BoardSession['resolveConflict'];
  followRow(): Promise<void>;
  loadLatest(): Promise<void>;
  /** Returns null if the server has all edits. */
  unsavedEdits(): RowEdits | null;
  takeEdits(edits: RowEdits): void;
  /** Deletes the local copy of edits that the new storage has taken over. */
  forgetEdits(): Promise<void>;
  close(): void;
}

/** Where an open board is stored: in its database row, or in a document that several people edit. */
export interface BoardStorage {
  body: WorkBody;
  backEnd: BoardBackEnd;
  stored: StoredAssets;
  people: BoardPeople | null;
  /** Uploads to the team that owns the board. Without it, new pictures are uploaded to the account. */
  uploads?: PictureUploadClient | null;
  /** A shared board is only connected while it is shown or has unsaved edits. */
  setShown?(isShown: boolean): void;
  /** Calls `tell` now and after every change. Returns the function that unsubscribes. */
  followAccess?(tell: OpenBoard['setAccess']): () => void;
}

/** A dead connection must not keep the window open. Unsynced edits are sent at the next start. */
const CLOSING_TIMEOUT_MS = 5_000;
/** Must be shorter than the time that a closing window has in all. */
const ARRIVAL_TIMEOUT_MS = 15_000;

export function createBoardSession(
  opening: Exclude<Opening, { kind: 'closed' }>,
  saving: Omit<PrivateBodyOptions, 'opened' | 'onForeignContent'>,
): BoardSession {
  return opening.kind === 'view'
    ? createViewSession(saving, opening)
    : createWorkSession(saving, createRowStorage({ ...saving, opened: opening.body }));
}

export function createRowStorage(options: Omit<PrivateBodyOptions, 'onForeignContent'>): BoardStorage {
  const { place, opened, localBodies } = options;
  const recent = createRecentPictures(opened.content, opened.savedAt);
  const body = createPrivateBody({
    ...options,
    onForeignContent(content) {
      recent.follow(content);
      backEnd.adopt(content);
    },
  });
  const backEnd = createMemoryBackEnd({ boardId: place.boardId, body: opened.content, persist: body.change });
  if (opened.unsaved) void body.save();
  return {
    body: {
      ...body,
      takeEdits(edits) {
        backEnd.adopt(withWrittenTexts(withRowEdits(backEnd.content, edits), edits));
        body.change(backEnd.content);
      },
      async forgetEdits() {
        if (body.unsavedEdits()) await localBodies.remove(place);
      },
    },
    backEnd,
    stored: { ...createBoardAssets(place.boardId), isArriving: recent.has },
    people: null,
  };
}

export function closeStorage({ body, backEnd }: BoardStorage): void {
  body.close();
  backEnd.dispose();
}

export function createWorkSession(
  { place, row }: Pick<PrivateBodyOptions, 'place' | 'row'>,
  storage: BoardStorage,
): BoardSession {
  const { boardId, canvasId } = place;
  const board = createOpenBoard({ boardId, backEnd: storage.backEnd });
  const saving = createStore<SavingState>(storage.body.state.getState);
  let unfollow = followStorage();
  const viewers = new Set<object>();
  let isShown = false;
  storage.setShown?.(isShown);

  function followViewers(): void {
    const next = viewers.size > 0;
    if (next === isShown) return;
    isShown = next;
    storage.setShown?.(next);
  }

  function followStorage(): () => void {
    const { state } = storage.body;
    saving.setState(state.getState(), true);
    const releases = [state.subscribe((next) => saving.setState(next, true)), storage.followAccess?.(board.setAccess)];
    return () => {
      for (const release of releases) release?.();
    };
  }

  async function moveTo(next: BoardStorage): Promise<void> {
    const last = storage;
    // No `await` before `setBackEnd`: an edit in between would be lost.
    const edits = last.body.unsavedEdits();
    try {
      if (edits) next.body.takeEdits(edits);
    } catch (error) {
      closeStorage(next);
      throw error;
    }
    unfollow();
    storage = next;
    storage.setShown?.(isShown);
    board.setBackEnd(next.backEnd);
    board.setAccess('read-write');
    unfollow = followStorage();
    try {
      await last.body.saveLocally();
      if (await saveLocally()) await last.body.forgetEdits();
    } finally {
      closeStorage(last);
    }
  }

  async function saveLocally(): Promise<boolean> {
    const { body } = storage;
    await body.saveLocally();
    return body.isSavedLocally();
  }

  const saveBeforeClosing = () => Promise.race([storage.body.save(), pause(CLOSING_TIMEOUT_MS)]);

  async function drain(): Promise<void> {
    if (!(await pictures.arrived(ARRIVAL_TIMEOUT_MS))) throw codedError('close_image_preparation_pending');
    await saveLocally();
    await saveBeforeClosing();
    if (!storage.body.isSavedLocally()) throw codedError('close_local_write_failed');
  }

  const stored: StoredAssets = {
    loadAsset: (assetId, size) => storage.stored.loadAsset(assetId, size),
    isArriving: (assetId) => storage.stored.isArriving?.(assetId) === true,
    readFile: (assetId) => storage.stored.readFile(assetId),
    convertPresentation: (request) => storage.stored.convertPresentation(request),
    mediaAddress: (assetId) => storage.stored.mediaAddress(assetId),
    discardPreview: (assetId) => storage.stored.discardPreview?.(assetId),
  };
  const pictures = createBoardPictures({ place, board, saving, saveLocally, stored, uploads: storage.uploads });
  const { saveImage } = pictures.assets;
  const { readFile } = stored;
  const arrivals = createBoardDocumentUploads({ place, board, saveLocally, saveBeforeClosing, saveImage, readFile });
  void arrivals.followUp();
  let isHeld = false;
  const work: HeldWork = {
    /** Pictures that were just dropped are still placed before the board freezes. */
    freeze() {
      isHeld = true;
      if (!pictures.isArriving()) board.freeze();
      else void pictures.arrived(ARRIVAL_TIMEOUT_MS).then(() => isHeld && board.freeze());
    },
    thaw() {
      isHeld = false;
      board.thaw();
    },
    drain,
  };

  return {
    boardId,
    canvasId,
    projectName: () => row().name,
    board,
    assets: { ...pictures.assets, documents: arrivals.documents },
    saving,
    pictures: pictures.progress,
    viewOnly: null,
    resolveConflict: (choice) => storage.body.resolveConflict(choice),
    unsyncedEdits: () => storage.body.unsavedEdits(),
    saveLocally,
    saveNow: () => storage.body.save(),
    async followRow() {
      const { body } = storage;
      await (body.state.getState().status === 'waiting' ? body.save() : body.followRow());
    },
    loadLatest: () => storage.body.loadLatest(),
    work,
    get people() {
      return storage.people;
    },
    show() {
      const viewer = {};
      viewers.add(viewer);
      followViewers();
      return () => {
        viewers.delete(viewer);
        followViewers();
      };
    },
    moveTo,
    takeEdits: (edits) => storage.body.takeEdits(edits),
    end() {
      pictures.close();
      arrivals.close();
      unfollow();
      board.close();
      closeStorage(storage);
    },
  };
}

/** Read-only: boards of a newer release, and boards of others to which the account has no access. */
function createViewSession(
  { place: { boardId, canvasId }, row, rows, read }: Pick<PrivateBodyOptions, 'place' | 'row' | 'rows' | 'read'>,
  { content, reason }: { content: BoardContent; reason: 'shared' | 'newer-format' },
): BoardSession {
  const backEnd = createMemoryBackEnd({ boardId, body: content });
  const board = createOpenBoard({ boardId, backEnd, readOnly: true });
  const nothing = async () => {};
  let shownRevision = rows.revisionOf(boardId) ?? 0;

  async function followRow(): Promise<void> {
    // The row of a shared board doesn't contain the edits of its members.
    if (reason === 'shared' || (rows.revisionOf(boardId) ?? 0) <= shownRevision) return;
    const answer = await read();
    if (answer.kind !== 'body') return;
    shownRevision = answer.body.revision;
    backEnd.adopt(answer.body.content);
  }

  return {
    boardId,
    canvasId,
    projectName: () => row().name,
    board,
    assets: { ...createBoardAssets(boardId), saveImage: () => Promise.reject(codedError('board_read_only')) },
    saving: createStore<SavingState>(() => ({ status: 'saved' })),
    pictures: createStore<{ state: PictureProgress }>(() => ({ state: 'none' })),
    viewOnly: reason,
    resolveConflict: nothing,
    unsyncedEdits: () => null,
    saveLocally: async () => true,
    saveNow: nothing,
    followRow,
    loadLatest: nothing,
    work: { freeze: board.freeze, thaw: board.thaw, drain: nothing },
    people: null,
    show: () => () => {},
    moveTo: () => Promise.reject(codedError('board_read_only')),
    takeEdits() {
      throw codedError('board_read_only');
    },
    end() {
      board.close();
      backEnd.dispose();
    },
  };
}
