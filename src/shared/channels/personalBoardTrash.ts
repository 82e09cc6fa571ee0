import type { Unbuilt } from './form.ts';

export interface PersonalBoardTrashCalls {
  'personal-board-trash:list': Unbuilt;
  'personal-board-trash:context': Unbuilt;
  'personal-board-trash:trash': Unbuilt;
  'personal-board-trash:restore': Unbuilt;
  'personal-board-trash:empty': Unbuilt;
}
