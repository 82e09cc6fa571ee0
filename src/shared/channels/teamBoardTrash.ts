import type { Call } from './form.ts';
import type {
  EmptyReceipt,
  RestoreReceipt,
  TrashAnswer,
  TrashedBoard,
  TrashItem,
  TrashReceipt,
  TrashScope,
  TrashStep,
} from './personalBoardTrash.ts';

export interface TeamBoardTrashCalls {
  'team-board-trash:list': Call<TrashScope & { organizationId: string }, TrashAnswer<{ boards: TrashedBoard[] }>>;
  'team-board-trash:context': Call<
    TrashScope & { boardId: string },
    TrashAnswer<{ boardId: string; lifecycleVersion: number }>
  >;
  'team-board-trash:trash': Call<TrashStep, TrashAnswer<TrashReceipt>>;
  'team-board-trash:restore': Call<TrashStep, TrashAnswer<RestoreReceipt>>;
  'team-board-trash:empty': Call<
    TrashScope & { organizationId: string; items: TrashItem[] },
    TrashAnswer<EmptyReceipt>
  >;
}
