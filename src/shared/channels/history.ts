import type { Unbuilt } from './form.ts';

export interface HistoryCalls {
  'history:save': Unbuilt;
  'history:update': Unbuilt;
  'history:update-by-id': Unbuilt;
  'history:migrate-legacy-labels': Unbuilt;
  'history:get-by-id': Unbuilt;
  'history:get-display-by-id': Unbuilt;
  'history:get-own-recipes': Unbuilt;
  'history:query': Unbuilt;
  'history:stats': Unbuilt;
  'history:delete': Unbuilt;
  'history:delete-bulk': Unbuilt;
  'history:list-months': Unbuilt;
  'history:resolve-by-job': Unbuilt;
}
