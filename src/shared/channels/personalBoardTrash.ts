import type { Call } from './form.ts';

export interface PersonalBoardTrashCalls {
  'personal-board-trash:list': Call<unknown, unknown>;
  'personal-board-trash:context': Call<unknown, unknown>;
  'personal-board-trash:trash': Call<unknown, unknown>;
  'personal-board-trash:restore': Call<unknown, unknown>;
  'personal-board-trash:empty': Call<unknown, unknown>;
}
