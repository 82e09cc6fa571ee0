import type { Call } from './form.ts';
import type { OfKnownAccount, ProjectRefusal } from './projectAnswers.ts';

/** The account as the page holds it: the main process counts its generations separately. */
export interface TrashScope extends OfKnownAccount {
  expectedAccountScope: { userId: string | null; generation: number };
}

export interface TrashedBoard {
  boardId: string;
  name: string;
  projectId: string;
  lifecycleVersion: number;
  deletedAt: string;
  purgeAfter: string;
  nodeCount: number;
  thumbnailAssetId: string | null;
}

/** Names the version of the board's life that the page last saw. */
export interface TrashStep extends TrashScope {
  boardId: string;
  expectedLifecycleVersion: number;
}

export interface TrashItem {
  boardId: string;
  expectedLifecycleVersion: number;
}

export type TrashAnswer<Receipt> = { success: true; receipt: Receipt } | ProjectRefusal;

/** `cacheSynced` is false when the board's copy on this computer lags until the next list. */
export type PersonalTrashAnswer<Receipt> = { success: true; receipt: Receipt; cacheSynced?: boolean } | ProjectRefusal;

export interface TrashReceipt {
  boardId: string;
  projectId: string;
  lifecycleVersion: number;
  deletedAt: string;
  purgeAfter: string;
  alreadyTrashed: boolean;
}

export interface RestoreReceipt {
  boardId: string;
  lifecycleVersion: number;
  alreadyRestored: boolean;
}

export interface EmptyReceipt {
  organizationId?: string;
  purgedBoardIds: string[];
  skipped: { boardId: string; reason: string }[];
  /** Boards that were never asked for, because an earlier request failed. */
  unsent: number;
}

export interface PersonalBoardTrashCalls {
  'personal-board-trash:list': Call<TrashScope, PersonalTrashAnswer<{ boards: TrashedBoard[] }>>;
  'personal-board-trash:context': Call<
    TrashScope & { boardId: string },
    PersonalTrashAnswer<{ boardId: string; lifecycleVersion: number }>
  >;
  'personal-board-trash:trash': Call<TrashStep, PersonalTrashAnswer<TrashReceipt>>;
  'personal-board-trash:restore': Call<TrashStep, PersonalTrashAnswer<RestoreReceipt>>;
  'personal-board-trash:empty': Call<TrashScope & { items: TrashItem[] }, PersonalTrashAnswer<EmptyReceipt>>;
}
