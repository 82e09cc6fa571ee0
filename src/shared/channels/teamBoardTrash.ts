import type { Call } from './form.ts';

export interface TeamBoardTrashCalls {
  'team-board-trash:list': Call<unknown, unknown>;
  'team-board-trash:context': Call<unknown, unknown>;
  'team-board-trash:trash': Call<unknown, unknown>;
  'team-board-trash:restore': Call<unknown, unknown>;
  'team-board-trash:empty': Call<unknown, unknown>;
}
