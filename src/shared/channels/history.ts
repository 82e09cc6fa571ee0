import type { Call } from './form.ts';

export interface HistoryCalls {
  'history:save': Call<unknown, unknown>;
  'history:update': Call<unknown, unknown>;
  'history:update-by-id': Call<unknown, unknown>;
  'history:migrate-legacy-labels': Call<unknown, unknown>;
  'history:get-by-id': Call<unknown, unknown>;
  'history:get-display-by-id': Call<unknown, unknown>;
  'history:get-own-recipes': Call<unknown, unknown>;
  'history:query': Call<unknown, unknown>;
  'history:stats': Call<unknown, unknown>;
  'history:delete': Call<unknown, unknown>;
  'history:delete-bulk': Call<unknown, unknown>;
  'history:list-months': Call<unknown, unknown>;
  'history:resolve-by-job': Call<unknown, unknown>;
}
