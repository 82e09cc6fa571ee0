import type { Call } from './form.ts';

export interface ProjectCalls {
  'project:create-catalog': Call<unknown, unknown>;
  'project:get-all': Call<unknown, unknown>;
  'project:get-by-id': Call<unknown, unknown>;
  'project:get-board-detail': Call<unknown, unknown>;
  'project:create-board-canvas': Call<unknown, unknown>;
  'project:rename-board-canvas': Call<unknown, unknown>;
  'project:reorder-board-canvases': Call<unknown, unknown>;
  'project:trash-board-canvas': Call<unknown, unknown>;
  'project:read-board-canvas-thumbnails': Call<unknown, unknown>;
  'project:copy-board-canvas': Call<unknown, unknown>;
  'project:duplicate': Call<unknown, unknown>;
  'project:list-deleted-board-ids': Call<unknown, unknown>;
  'project:delete': Call<unknown, unknown>;
  'project:delete-board': Call<unknown, unknown>;
  'project:update-board-metadata': Call<unknown, unknown>;
  'project:update-project-metadata': Call<unknown, unknown>;
  'project:update-stats': Call<unknown, unknown>;
  'project:migrate-from-localstorage': Call<unknown, unknown>;
  'project:list-summaries': Call<unknown, unknown>;
}

export interface ProjectEvents {
  'project:request-migration-data': unknown;
  'project:board-reference-sync-replayed': unknown;
}
