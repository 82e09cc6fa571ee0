/*
 * Types the calls that move team boards to the trash and back, reusing the request and answer
 * shapes of the personal board trash, so a change to those shapes also changes these channels.
 */
import type { ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type {
  EmptyReceipt,
  RestoreReceipt,
  TrashAnswer,
  TrashContext,
  TrashItem,
  TrashList,
  TrashReceipt,
  TrashScope,
  TrashStep,
} from './personalBoardTrash.ts';

/**
 * Listing and emptying add `organizationId` to the shared scope, while trashing and restoring take
 * `TrashStep` unchanged. Emptying also requires the caller to pass the items explicitly.
 */
export interface TeamBoardTrashCalls {
  'team-board-trash:list': Call<TrashScope & { organizationId: string }, TrashAnswer<TrashList>>;
  'team-board-trash:context': Call<TrashScope & { boardId: ProjectId }, TrashAnswer<TrashContext>>;
  'team-board-trash:trash': Call<TrashStep, TrashAnswer<TrashReceipt>>;
  'team-board-trash:restore': Call<TrashStep, TrashAnswer<RestoreReceipt>>;
  'team-board-trash:empty': Call<
    TrashScope & { organizationId: string; items: TrashItem[] },
    TrashAnswer<EmptyReceipt>
  >;
}
