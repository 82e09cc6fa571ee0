import type { Call } from './form.ts';

export interface SheetsCalls {
  'sheets:create': Call<unknown, unknown>;
  'sheets:get': Call<unknown, unknown>;
  'sheets:save': Call<unknown, unknown>;
  'sheets:rename': Call<unknown, unknown>;
  'sheets:acquire-edit': Call<unknown, unknown>;
  'sheets:renew-edit': Call<unknown, unknown>;
  'sheets:release-edit': Call<unknown, unknown>;
  'sheets:pending-placements': Call<unknown, unknown>;
  'sheets:mark-placed': Call<unknown, unknown>;
  'sheets:list': Call<unknown, unknown>;
  'sheets:states': Call<unknown, unknown>;
  'sheets:card-targets-deleted': Call<unknown, unknown>;
  'sheets:delete': Call<unknown, unknown>;
}
