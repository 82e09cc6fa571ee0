import type { FolderId, ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type { OfAccountScope, ProjectRefusal } from './projectAnswers.ts';

export type TrashScope = OfAccountScope;

export interface TrashedBoard {
  boardId: ProjectId;
  name: string;
  projectId: FolderId;
  lifecycleVersion: number;
  deletedAt: string;
  purgeAfter: string;
  nodeCount: number;
  thumbnailAssetId: string | null;
  /** The names of people who can open the project as soon as it is restored, and could not before. */
  newPeople?: readonly string[];
}

/** Contains the version of the board that the page knows. */
export interface TrashStep extends TrashScope {
  boardId: ProjectId;
  expectedLifecycleVersion: number;
}

export interface TrashItem {
  boardId: ProjectId;
  expectedLifecycleVersion: number;
}

export interface TrashSuccess<Receipt> {
  success: true;
  receipt: Receipt;
  /** False if the copy on this computer will only be updated with the next list. */
  cacheSynced?: boolean;
}

export type TrashAnswer<Receipt> = TrashSuccess<Receipt> | ProjectRefusal;

export interface TrashList {
  boards: TrashedBoard[];
}

export interface TrashContext {
  boardId: ProjectId;
  lifecycleVersion: number;
  /** Missing or null while the board is not in the trash. */
  deletedAt?: string | null;
}

export interface TrashReceipt {
  boardId: ProjectId;
  projectId: FolderId;
  lifecycleVersion: number;
  deletedAt: string;
  purgeAfter: string;
  alreadyTrashed: boolean;
}

export interface RestoreReceipt {
  boardId: ProjectId;
  lifecycleVersion: number;
  alreadyRestored: boolean;
}

export interface EmptyReceipt {
  organizationId?: string;
  purgedBoardIds: string[];
  skipped: { boardId: ProjectId; reason: string }[];
  /** The number of boards that weren't processed because an earlier request failed. */
  unsent: number;
}

export interface PersonalBoardTrashCalls {
  'personal-board-trash:list': Call<TrashScope, TrashAnswer<TrashList>>;
  'personal-board-trash:context': Call<TrashScope & { boardId: ProjectId }, TrashAnswer<TrashContext>>;
  'personal-board-trash:trash': Call<TrashStep, TrashAnswer<TrashReceipt>>;
  'personal-board-trash:restore': Call<TrashStep, TrashAnswer<RestoreReceipt>>;
  'personal-board-trash:empty': Call<TrashScope & { items: TrashItem[] }, TrashAnswer<EmptyReceipt>>;
}
