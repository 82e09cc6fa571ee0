/** One board that is open in this window, with everything that keeps its edits safe. */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../../../shared/async/pause.ts';
import { type RowEdits, withRowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { BoardBackEnd, BoardContent } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import type { BoardPeople } from '../../board/people/people.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard, type OpenBoard } from '../../board/store/openBoard.ts';
import type { HeldWork } from '../../platform/closing/index.ts';
import { createBoardDocumentUploads } from '../files/boardDocumentUploads.ts';
import { accountAssets, createAccountAssets, type StoredAssets } from '../pictures/accountAssets.ts';
import { createBoardPictures, type PictureProgress } from '../pictures/boardPictures.ts';
import type { PictureUploadClient } from '../pictures/uploadClient.ts';
import { createPrivateBody, type PrivateBodyOptions, type SavingState } from '../saving/privateBody.ts';
import type { Opening } from './opening.ts';

export interface BoardSession {
  readonly boardId: string;
  readonly canvasId: string;
  /** As it was called last, also when the project has left the lists. */
  projectName(): string;
  /** What the canvas shows and edits. */
  readonly board: OpenBoard;
  /** The pictures on it, and the way for new ones. */
  readonly assets: BoardAssets;
  readonly saving: StoreApi<SavingState>;
  /** A saved board may show pictures that only this computer has yet. */
  readonly pictures: StoreApi<{ state: PictureProgress }>;
  /** Why the board can only be looked at. */
  readonly viewOnly: 'shared' | 'newer-format' | null;
  /** Between the own version and the one that somebody saved meanwhile. */
  resolveConflict(choice: 'mine' | 'theirs'): Promise<void>;
  /** False when this computer could not keep what is not saved yet. */
  saveLocally(): Promise<boolean>;
  /** Tries at once what would be tried later. */
  saveNow(): Promise<void>;
  /** The row was read again: its body may be another one, or may be saved at last. */
  followRow(): Promise<void>;
  readonly work: HeldWork;
  /** The others, for as long as the board is edited together. */
  readonly people: BoardPeople | null;
  /** For the page that shows the board. Call the result when the page closes: hidden boards give up their connection. */
  show(): () => void;
  /** The board goes on with another storage, who is handed what the last one had not stored. Nobody's work is cut off. */
  moveTo(next: BoardStorage): Promise<void>;
  /** Edits that were made on an earlier body of the board. */
  takeEdits(edits: RowEdits): void;
  /** What is not saved by now stays on this computer. */
  end(): void;
}

/** Whatever keeps the body of a board that is worked on. */
export interface WorkBody {
  readonly state: StoreApi<SavingState>;
  saveLocally(): Promise<unknown>;
  /** Nothing would be lost if this computer stopped now. */
  isSavedLocally(): boolean;
  save(): Promise<void>;
  resolveConflict: BoardSession['resolveConflict'];
  followRow(): Promise<void>;
  /** What the server has not taken yet; null when it has everything. */
  unsavedEdits(): RowEdits | null;
  takeEdits(edits: RowEdits): void;
  /** They are kept in another way by now. */
  forgetEdits(): Promise<void>;
  close(): void;
}

/** What stands behind a board that is worked on: its row, or a document that several people edit. */
export interface BoardStorage {
  body: WorkBody;
  backEnd: BoardBackEnd;
  stored: StoredAssets;
  people: BoardPeople | null;
  /** The storage of the board's team; without it, new pictures go to that of the account. */
  uploads?: PictureUploadClient | null;
  /** A shared board is only connected while it is shown or has unsaved edits. */
  setShown?(isShown: boolean): void;
  /** Tells now, and again with every change. Answers how to end that. */
  followAccess?(tell: OpenBoard['setAccess']): () => void;
}

/** A line that is down must not hold the window; what is kept here is saved at the next start. */
const CLOSING_TIMEOUT_MS = 5_000;
/** Less than a close waits altogether. */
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
  const { place, opened, kept } = options;
  const body = createPrivateBody({ ...options, onForeignContent: (content) => backEnd.adopt(content) });
  const backEnd = createMemoryBackEnd({ boardId: place.boardId, body: opened.content, keep: body.change });
  if (opened.unsaved) void body.save();
  return {
    body: {
      ...body,
      takeEdits(edits) {
        backEnd.adopt(withRowEdits(backEnd.content, edits));
        body.change(backEnd.content);
      },
      async forgetEdits() {
        if (body.unsavedEdits()) await kept.drop(place);
      },
    },
    backEnd,
    stored: accountAssets,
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
  let isShown = false;
  storage.setShown?.(isShown);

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
    // No wait until the board stands on the next one: an edit in between would belong to neither.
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

  async function drain(): Promise<void> {
    if (!(await pictures.arrived(ARRIVAL_TIMEOUT_MS))) throw codedError('close_image_preparation_pending');
    await saveLocally();
    await Promise.race([storage.body.save(), pause(CLOSING_TIMEOUT_MS)]);
    if (!storage.body.isSavedLocally()) throw codedError('close_local_write_failed');
  }

  const stored: StoredAssets = {
    loadAsset: (assetId, size) => storage.stored.loadAsset(assetId, size),
    isArriving: (assetId) => storage.stored.isArriving?.(assetId) === true,
    readFile: (assetId) => storage.stored.readFile(assetId),
    discardPreview: (assetId) => storage.stored.discardPreview?.(assetId),
  };
  const pictures = createBoardPictures({ place, board, saving, saveLocally, stored, uploads: storage.uploads });
  const { saveImage } = pictures.assets;
  const { readFile } = stored;
  const arrivals = createBoardDocumentUploads({ place, board, saveLocally, saveImage, readFile });
  arrivals.followUp();
  let isHeld = false;
  const work: HeldWork = {
    /** Pictures that somebody has just dropped still find their place. */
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
    saveLocally,
    saveNow: () => storage.body.save(),
    async followRow() {
      const { body } = storage;
      await (body.state.getState().status === 'waiting' ? body.save() : body.followRow());
    },
    work,
    get people() {
      return storage.people;
    },
    show() {
      const set = (next: boolean) => {
        isShown = next;
        storage.setShown?.(next);
      };
      set(true);
      return () => set(false);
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

/** Boards of a newer program, and those of others that the account was not let into. */
function createViewSession(
  { place: { boardId, canvasId }, row }: Pick<PrivateBodyOptions, 'place' | 'row'>,
  { content, reason }: { content: BoardContent; reason: 'shared' | 'newer-format' },
): BoardSession {
  const backEnd = createMemoryBackEnd({ boardId, body: content });
  const board = createOpenBoard({ boardId, backEnd, readOnly: true });
  const nothing = async () => {};
  const stored = reason === 'shared' ? createAccountAssets({ sharedBoardId: boardId }) : accountAssets;
  return {
    boardId,
    canvasId,
    projectName: () => row().name,
    board,
    assets: { ...stored, saveImage: () => Promise.reject(codedError('board_read_only')) },
    saving: createStore<SavingState>(() => ({ status: 'saved' })),
    pictures: createStore<{ state: PictureProgress }>(() => ({ state: 'none' })),
    viewOnly: reason,
    resolveConflict: nothing,
    saveLocally: async () => true,
    saveNow: nothing,
    followRow: nothing,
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
