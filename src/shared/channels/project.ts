import type { Unbuilt } from './form.ts';

export interface ProjectCalls {
  'project:create-catalog': Unbuilt;
  'project:get-all': Unbuilt;
  'project:get-by-id': Unbuilt;
  'project:get-board-detail': Unbuilt;
  'project:create-board-canvas': Unbuilt;
  'project:rename-board-canvas': Unbuilt;
  'project:reorder-board-canvases': Unbuilt;
  'project:trash-board-canvas': Unbuilt;
  'project:read-board-canvas-thumbnails': Unbuilt;
  'project:copy-board-canvas': Unbuilt;
  'project:duplicate': Unbuilt;
  'project:list-deleted-board-ids': Unbuilt;
  'project:delete': Unbuilt;
  'project:delete-board': Unbuilt;
  'project:update-board-metadata': Unbuilt;
  'project:update-project-metadata': Unbuilt;
  'project:update-stats': Unbuilt;
  'project:migrate-from-localstorage': Unbuilt;
  'project:list-summaries': Unbuilt;
}

export interface ProjectEvents {
  'project:request-migration-data': unknown;
  'project:board-reference-sync-replayed': unknown;
}
