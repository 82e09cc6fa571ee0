import type { Call } from './form.ts';

export interface ItemTrashCalls {
  'item-trash:list': Call<unknown, unknown>;
  'item-trash:restore': Call<unknown, unknown>;
}
