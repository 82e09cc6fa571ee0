import type { Unbuilt } from './form.ts';

export interface TeamBoardTrashCalls {
  'team-board-trash:list': Unbuilt;
  'team-board-trash:context': Unbuilt;
  'team-board-trash:trash': Unbuilt;
  'team-board-trash:restore': Unbuilt;
  'team-board-trash:empty': Unbuilt;
}
