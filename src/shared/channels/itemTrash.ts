import type { Unbuilt } from './form.ts';

export interface ItemTrashCalls {
  'item-trash:list': Unbuilt;
  'item-trash:restore': Unbuilt;
}
